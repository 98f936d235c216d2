/*
 * Registers the profile page and the device page and ties their actions to the client's services,
 * the navigation and the gate. Each entry holds a function that makes the page, with its own copy
 * of the sources. The callbacks given to the pages refer to the services and the navigation
 * without owning them, so both must outlive the pages.
 */
#include "shell/external_links.h"
#include "shell/pages/subjects.h"
#include "ui/account/change_password_dialog.h"
#include "ui/account/device_management_page.h"
#include "ui/account/profile_page.h"
#include "ui/settings/theme_colours_editor.h"

namespace vossik {

static Task<> changePassword(ClientServices* services, QString current, QString next) {
    const SessionGeneration& session = services->road.session;
    // Holds the session generation in which the change began, so that forgetting the password can
    // be tied to that session: if somebody else has signed in by the time the answer is there, the
    // test gives false.
    const auto isSameAccount = [&session, begun = session.current()] { return session.current() == begun; };
    co_await services->road.api.request(
        QStringLiteral("user.change_pwd"), {{"old_password", current}, {"new_password", next}},
        [services, isSameAccount](const Json&) {
            return services->account.rememberedCredentials.forgetPassword(isSameAccount);
        });
}

// The strings are taken by value and the ExternalLinks object lives in the coroutine, since the
// caller detaches the task and its own arguments may be gone before the link has opened.
static Task<> openLink(ClientServices* services, QString name, QString link) {
    ExternalLinks links(services->plugins.urlLauncher, services->storage.commands, services->log);
    co_await links.open(name, link);
}

static QWidget* makeProfile(PageSources sources, Navigation& navigation) {
    ClientServices& services = sources.services;
    // Gives an empty function for a page that the navigation does not have, so the action is unset
    // instead of leading nowhere. The page is captured by value, the navigation by reference.
    const auto toSubPage = [&navigation](ShellSubPage page) {
        return navigation.has(page)
                   ? std::function<void()>([&navigation, page] { navigation.openSubPage(page); })
                   : nullptr;
    };
    ProfileActions actions{
        .openDevices = toSubPage(ShellSubPage::deviceManagement),
        .openOrders = toSubPage(ShellSubPage::orderHistory),
        .changePassword =
            [&services](const QWidget* page) {
                // The dialog receives a function that returns the task, not a finished result, so
                // the request starts only when the dialog calls it with both passwords.
                openPasswordChange(page, [&services](QString current, QString next) {
                    return changePassword(&services, std::move(current), std::move(next));
                }).detach();
            },
        .openSupport = toSubPage(ShellSubPage::customerService),
        .openLink = [&services](const QString& name,
                                const QString& link) { openLink(&services, name, link).detach(); },
        .checkForUpdate = [sources] { sources.updates.checkForUpdatesManually(); },
        .editColors =
            [&services](const QWidget* page) {
                openThemeColoursEditor(page, services.storage.settings, services.branding).detach();
            },
        .logOut = [sources] { sources.gate.logout().detach(); }};
    // Assigned only where a settings tab exists; otherwise the action keeps its default.
    if (navigation.has(ShellTab::settings))
        actions.openNetworkSettings = [&services, &navigation] {
            services.storage.breadcrumbs.record(QStringLiteral("NetworkSettings"),
                                                QStringLiteral("navigation"));
            navigation.switchTab(ShellTab::settings);
        };
    // The plan names are passed as a function, so each call reads the account shown at that
    // moment.
    return new ProfilePage({services.account.overview, services.storage.settings, services.road.airport,
                            services.core.runtimeInfo,
                            [&account = sources.work.account] { return account.shown().planNames; }},
                           actions);
}

void addAccountPages(ShellPages& pages, PageSources sources) {
    pages[ShellTab::profile] = {
        .name = "Profile",
        .title = &AppLocalizations::profile,
        .make = [sources](Navigation& navigation) { return makeProfile(sources, navigation); },
        .offer = ShellPage::Offer::asTab,
        .key = "profile",
        .icon = Icon::user};
    // Names no offer, key or icon, unlike the profile; the profile's openDevices action leads
    // here.
    pages[ShellSubPage::deviceManagement] = {
        .name = "DeviceManagement",
        .title = &AppLocalizations::deviceManagementTitle,
        .make = [sources](Navigation&) {
            DeviceManager& devices = sources.services.account.devices;
            return new DeviceManagementPage(
                {.fetch = [&devices] { return devices.fetchDeviceListShared(); },
                 .remove = [&devices](QString deviceId) { return devices.removeDevice(std::move(deviceId)); },
                 .clock = sources.services.clock});
        }};
}

} // namespace vossik
