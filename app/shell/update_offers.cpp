#include "shell/update_offers.h"

#include "api/api_error_texts.h"
#include "engine/plugins/url_launcher.h"
#include "ui/common/feedback_toast.h"
#include "ui/home/update_dialog.h"

namespace vossik {

using namespace std::chrono_literals;

std::optional<QUrl> UpdateOffers::Links::allowedDownloadUrl(const QString& link) const {
    return vossik::allowedDownloadUrl(link);
}

bool UpdateOffers::Links::openOutside(const QUrl& link) {
    return m_launcher.open(link);
}

UpdateOffers::UpdateOffers(Services services, QWidget* context)
    : m_services(std::move(services))
    , m_context(context)
    , m_links(m_services.launcher) {
    scheduleUpdateChecks().detach();
}

ScopedTask UpdateOffers::scheduleUpdateChecks() {
    co_await m_services.clock.sleep(2s);
    m_timer = m_services.clock.every(6h, [this] { offer(false).detach(); });
    co_await offer(false);
}

ScopedTask UpdateOffers::offer(bool isAsked) {
    if (m_isUpdateDialogOpen)
        co_return;
    const std::optional<UpdateInfo> info = co_await m_services.updates.checkForUpdate();
    if (m_isUpdateDialogOpen)
        co_return;
    if (!info && !isAsked) // the network may come only now
        m_nextAttempt = m_services.clock.after(5min, [this] { offer(false).detach(); });
    if (!info || !info->hasUpdate) {
        if (isAsked && info)
            showAppSnackBar(m_context, &AppLocalizations::alreadyUpToDate, SnackBarKind::info);
        else if (isAsked)
            m_services.errors.showErrorWithTraceId(
                m_context,
                UiText(u"检查更新失败，请稍后重试", u"Could not check for updates. Please try again later.")
                    .in(m_context));
        co_return;
    }
    if (!isAsked && !info->forceUpdate && !m_services.updates.shouldOfferAfterSkip())
        co_return;
    AppUpdate update{
        .isRequired = info->forceUpdate, .version = info->latestVersion, .notes = info->releaseNotes};
    for (const UpdateDownload& download : info->downloads)
        update.downloads += {download.name, download.url};
    m_isUpdateDialogOpen = true;
    const bool isPutOff = co_await showUpdateDialog(m_context, update, m_links, m_services.errors);
    m_isUpdateDialogOpen = false;
    if (isPutOff)
        co_await m_services.updates.recordSkip();
}

} // namespace vossik
