// The frame around the client's pages: it leads from one to another and shows the one that is open.
//
//   auto* frame = new ShellFrame(allPages(…), {…});
#pragma once

#include "foundation/airport_config.h"
#include "foundation/breadcrumbs.h"
#include "shell/shell_header.h"
#include "ui/common/layout.h"

#include <QPointer>
#include <QVariantAnimation>

class QStackedWidget;

namespace vossik {

class PageCurtain;

// A sub-page lies over a tab: m_tab keeps its value while m_subPage is set, and that is where
// closing leads.
class ShellFrame : public QWidget, public Navigation {
    Q_OBJECT

public:
    // All but fetchImage are references, and what they refer to must outlive the frame.
    struct Services {
        SettingsService& settings;
        AirportConfig& airport;
        BrandingStore& branding;
        FetchImage fetchImage;
        Breadcrumbs& breadcrumbs;
        WindowManager& window;
        Clock& clock;
    };
    ShellFrame(ShellPages pages, Services services, QWidget* parent = nullptr);

    // During the fade this is still the tab that is being left.
    ShellTab tab() const { return m_tab; }
    ShellSubPage subPage() const { return m_subPage; }

    // Tells whether a page exists, not whether it is offered at the moment; openSubPage checks
    // that too.
    bool has(ShellTab tab) const override { return m_pages.contains(tab); }
    bool has(ShellSubPage page) const override { return m_pages.contains(page); }
    void switchTab(ShellTab tab) override;
    void openSubPage(ShellSubPage page) override;
    void closeSubPage() override;
    // The handler returns true if it has dealt with the step back itself. It counts for as long as
    // its owner exists.
    void addBackHandler(const QWidget* owner, std::function<bool()> goBack) override;

Q_SIGNALS:
    // The frame has the window's buttons now, or no longer.
    void takesPlaceOfTitle(bool does);
    // The user went back from it.
    void subPageLeft(ShellSubPage page);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    struct BackHandler {
        // Becomes null by itself when the widget is destroyed, which ends the handler.
        QPointer<const QWidget> owner;
        std::function<bool()> goBack;
    };

    bool isWide() const { return width() >= headerFromWidth; }
    bool isOffered(ShellSubPage page) const;
    void recordNavigation(PagePlace place);
    void goBack();
    void showPage();
    void showNavigation();
    QWidget* tabPage(ShellTab tab);
    QWidget* makeSubPage(ShellSubPage page);

    const ShellPages m_pages;
    const Services m_services;
    ShellTab m_tab = ShellTab::connect;
    ShellSubPage m_subPage = ShellSubPage::none;
    // The sub-page that m_subPageArea was made for. It lags behind m_subPage until showPage has
    // run.
    ShellSubPage m_madeSubPage = ShellSubPage::none;
    std::vector<BackHandler> m_backHandlers;
    // Filled as tabs are first opened; the widgets belong to m_content.
    std::map<ShellTab, QWidget*> m_tabPages;
    QWidget* m_subPageArea = nullptr;

    ShellHeader* m_header;
    QStackedWidget* m_content;
    PageCurtain* m_curtain;
    ShellTabs* m_bottomBar;
    Timer m_switching;
    // Declared last, so it ends before the members that its callback reads.
    Subscription m_airportChange;
};

} // namespace vossik
