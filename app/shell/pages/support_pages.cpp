/*
 * Registers the announcements tab and the customer service chat, and ties both to the desktop
 * through plugins for clipboard, file choice, links and window state. The chat is told whether the
 * window can be seen, and its entry is offered only if the current airport configuration allows
 * it.
 */
#include "engine/plugins/clipboard.h"
#include "engine/plugins/file_selection.h"
#include "engine/plugins/url_launcher.h"
#include "engine/plugins/window_manager.h"
#include "shell/pages/subjects.h"
#include "ui/account/announcements_page.h"
#include "ui/account/support_chat_page.h"

namespace vossik {

// The label is put into the screen's language here, before the chooser starts. Splitting at the
// spaces gives six extensions, `png` to `bmp`.
static Task<QString> choosePicture(PageSources sources) {
    const UiText label(u"图片", u"Pictures");
    return sources.services.plugins.fileSelection.chooseFile(
        {label.in(sources.services.screen), QStringLiteral("png jpg jpeg gif webp bmp").split(u' ')});
}

namespace {

// Adds to the chat page a link between the window's state and the chat service, so that the
// service knows whether somebody can see it.
class ClientSupportChat : public SupportChatPage {
public:
    explicit ClientSupportChat(PageSources sources)
        : SupportChatPage({sources.services.support.chat,
                           [sources] { return sources.services.plugins.clipboard.image(); },
                           [sources] { return choosePicture(sources); }})
        , m_chat(sources.services.support.chat) {
        const Notifier<LifecycleState>& state = sources.services.plugins.windowManager.lifecycleState;
        // Only `Hidden` counts as out of sight; in the other states the chat is treated as
        // visible. The lambda captures just `this`, so the observer can keep a copy after the
        // constructor returns.
        const auto show = [this](const LifecycleState& now) {
            m_chat.setVisible(now != LifecycleState::Hidden);
        };
        // Tells the chat the present state before changes are observed, so a page made while the
        // window is hidden does not start as visible.
        show(state.value());
        m_visibility = state.observe(show);
    }

private:
    SupportChat& m_chat;
    // Ties the observer, which uses `m_chat` through `this`, to the life of the page.
    Subscription m_visibility;
};

} // namespace

void addSupportPages(ShellPages& pages, PageSources sources) {
    pages[ShellTab::announcements] = {
        .name = "Announcements",
        .title = &AppLocalizations::announcement,
        .make =
            [sources](Navigation&) {
                // The picture callback captures the announcements service itself, which outlives
                // this call, and not a local copy.
                Announcements& announcements = sources.services.support.announcements;
                return new AnnouncementsPage(
                    announcements,
                    [&announcements](QUrl link) { return announcements.fetchPicture(std::move(link)); },
                    [sources](const QUrl& link) { sources.services.plugins.urlLauncher.open(link); });
            },
        .offer = ShellPage::Offer::asTab,
        .key = "announcement",
        .icon = Icon::announcement};
    pages[ShellSubPage::customerService] = {
        .name = "CustomerService",
        .title = &AppLocalizations::customerServiceTitle,
        .make = [sources](Navigation&) { return new ClientSupportChat(sources); },
        .offer = ShellPage::Offer::asButton,
        .key = "customer_service",
        .icon = Icon::support,
        .isOffered =
            [sources] {
                // Looked up on each call, so the answer follows a newly loaded configuration. With
                // no configuration yet, customer service is not offered.
                const auto& airport = sources.services.road.airport.current();
                return airport && airport->features.isCustomerServiceEnabled;
            }};
}

} // namespace vossik
