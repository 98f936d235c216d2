// Who is signed in, with which plan, and the ways to all that belongs to the account.
#pragma once

#include "account/account_overview.h"
#include "foundation/app_runtime_info.h"
#include "foundation/settings_service.h"

#include <QWidget>

namespace vossik {

class LoadedPage;
class PageColumn;
class SectionCard;

struct ProfileServices {
    AccountOverview& overview;
    SettingsService& settings;
    AirportConfig& airport;
    AppRuntimeInfo& versions;
    std::function<std::map<std::int64_t, QString>()> planNames = {}; // as the shop has them
};

// What has no function here is not offered.
struct ProfileActions {
    std::function<void()> openDevices;
    std::function<void()> openOrders;
    // This and `editColors` open what goes with the page.
    std::function<void(const QWidget* page)> changePassword;
    std::function<void()> openNetworkSettings;
    std::function<void()> openSupport;
    // `name` is what the service calls the link: "help_url".
    std::function<void(const QString& name, const QString& link)> openLink;
    std::function<void()> checkForUpdate;
    std::function<void(const QWidget* page)> editColors;
    std::function<void()> logOut;
};

class ProfileContent : public QWidget {
    Q_OBJECT

public:
    // While nothing is known of the account, `loading` stands in the place of its figures.
    ProfileContent(const ProfileServices& services, const ProfileActions& actions, LoadedPage* loading,
                   QWidget* parent = nullptr);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    struct Data {
        std::optional<AccountFigures> figures;
        std::optional<DeviceListResult> devices;
        bool operator==(const Data&) const = default;
    };

    // Whether the window has the client's header, which leads to the settings.
    bool hasHeader() const;
    void refresh();
    void rebuild();
    QWidget* makeAccount();
    QWidget* makeUsage();
    QWidget* usageOrLoading();
    SectionCard* makeAccountActions();
    void addThemeRow(SectionCard* section);
    SectionCard* makeSupportActions();
    QWidget* makeLogOut();

    const ProfileServices m_services;
    const ProfileActions m_actions;
    LoadedPage* const m_loading;
    Data m_data;
    PageColumn* m_page;
    QList<QWidget*> m_sections;
    bool m_isCompact = false;
    bool m_hasHeader = false;
    std::vector<Subscription> m_changes;
    std::vector<Subscription> m_rowChanges; // for what is shown now
};

// "1.5 TB", "1.0 GB", "512 MB".
QString formatTraffic(double gibibytes);

} // namespace vossik
