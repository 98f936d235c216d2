/*
 * Gives the fixed looks of the tabs as one list, made at the first call and shared by all later
 * ones; titles are members of AppLocalizations, so their text is picked only when a language is at
 * hand.
 */
#include "shell/shell_pages.h"

namespace vossik {

const QList<ShellTabLook>& shellTabLooks() {
    static const QList<ShellTabLook> looks{
        {ShellTab::connect, "connect", "Home", &AppLocalizations::connect, Icon::home},
        {ShellTab::subscription, "subscription", "Subscription", &AppLocalizations::store, Icon::store},
        {ShellTab::invite, "invite", "Invite", &AppLocalizations::invite, Icon::gift},
        {ShellTab::announcements, "announcement", "Announcements", &AppLocalizations::announcement,
         Icon::announcement},
        {ShellTab::profile, "profile", "Profile", &AppLocalizations::profile, Icon::user},
        {ShellTab::settings, "settings", "Settings", &AppLocalizations::settings, Icon::settings}};
    return looks;
}

} // namespace vossik
