// The account's page: shows at once what is known, and asks for the rest each time it is opened.
#pragma once

#include "ui/account/profile_content.h"

namespace vossik {

class LoadedPage;

class ProfilePage : public QWidget {
    Q_OBJECT

public:
    ProfilePage(const ProfileServices& services, const ProfileActions& actions, QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    AccountOverview& m_overview;
    LoadedPage* m_loading;
};

} // namespace vossik
