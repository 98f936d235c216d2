// The client for somebody who is signed in: its pages in their frame, its icon in the tray, and notices of
// what goes on behind them.
#pragma once

#include "shell/shell_frame.h"
#include "shell/shell_work.h"
#include "shell/update_offers.h"
#include "ui/common/localized.h"

namespace vossik {

class RootShell : public Localized<QWidget>, public ConnectionView {
    Q_OBJECT

public:
    struct WindowActions {
        std::function<void()> show;
        std::function<void()> quit;
        std::function<void(bool)> setTitleVisible;
    };
    RootShell(ClientServices& services, ShellWork& work, AuthGate& gate, WindowActions window,
              QWidget* parent = nullptr);
    ~RootShell() override;

    void showNotice(Notice kind, UiText text) override;
    Task<bool> askToConfirm(Question question) override;
    void reloadUserData() override;
    Task<> refreshAccess() override;

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
    ClientServices& m_services;
    ShellWork& m_work;
    UpdateOffers m_updates;
    ShellFrame* m_frame;
    Timer m_savingAgain; // while the disk refuses a setting
    std::vector<Subscription> m_changes;
};

} // namespace vossik
