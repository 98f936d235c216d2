/*
 * Asks the service through "app.check_update" whether a newer client exists and turns the answer
 * into an offer that has at least one permitted download. The check loads the runtime information,
 * makes a number of the version and sends it with the system's version; a failure on that way ends
 * as a log line and no result. Putting an offer off is kept apart from this: its time lies in the
 * preferences, and the check does not look at it, so the caller has to ask for both.
 */
#include "bundles/update_service.h"

#include "api/api_error_texts.h"
#include "base/text.h"

namespace vossik {

namespace {

const QString skipTimeKey = QStringLiteral("update_last_skip_time");

QString textIn(const Json& object, const char* name) {
    return asText(member(object, name)).value_or(QString());
}

std::int64_t milliseconds(std::chrono::system_clock::time_point time) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

} // namespace

UpdateInfo parseUpdateInfo(const Json& answer) {
    UpdateInfo info{.latestVersion = textIn(answer, "latest_version"),
                    .releaseNotes = textIn(answer, "release_notes")};
    if (const Json* const links = member(answer, "download_urls"); links && links->is_array())
        for (const Json& link : *links)
            if (const UpdateDownload download{textIn(link, "name"), textIn(link, "url")};
                allowedDownloadUrl(download.url))
                info.downloads += download;
    // An announced update without a permitted link counts as none, so the links have to be read
    // before this. Force depends on it in turn: nobody is pressed towards an update that he cannot
    // fetch.
    info.hasUpdate = boolOf(member(answer, "has_update")) == true && !info.downloads.isEmpty();
    info.forceUpdate = info.hasUpdate && boolOf(member(answer, "force_update")) == true;
    return info;
}

int versionCodeOf(const QString& version) {
    constexpr int unknown = 20000;
    // Only the beginning has to fit: "2.1.4+741" gives 20104.
    static const QRegularExpression form(QStringLiteral("^(\\d+)\\.(\\d+)\\.(\\d+)"));
    const QRegularExpressionMatch match = form.match(trimmed(version));
    // A part that cannot be parsed becomes -1, which the ranges below turn down. Minor and patch
    // stop at 99 because each has two digits of the result: 1.0.100 would otherwise equal 1.1.0.
    const auto part = [&match](int index) { return parseInteger(match.capturedView(index)).value_or(-1); };
    const std::int64_t major = part(1), minor = part(2), patch = part(3);
    const bool isUsable =
        major >= 0 && major <= 999 && minor >= 0 && minor <= 99 && patch >= 0 && patch <= 99;
    return isUsable ? static_cast<int>(major * 10000 + minor * 100 + patch) : unknown;
}

UpdateService::UpdateService(Services services)
    : m_services(std::move(services)) {}

Task<std::optional<UpdateInfo>> UpdateService::checkForUpdate() {
    try {
        co_await m_services.runtimeInfo.load();
        const QString version = m_services.runtimeInfo.value().appVersion;
        const int code = versionCodeOf(version);
        QString system = (co_await m_services.machine()).operatingSystemVersion;
        // The log and the request both use the text without quotes and parentheses.
        system.removeIf([](QChar character) { return QStringView(u"\"()").contains(character); });
        log(QStringLiteral("Checking update: platform=windows, version=%1, versionCode=%2, os=%3")
                .arg(version, QString::number(code), system));
        const UpdateInfo info = parseUpdateInfo(co_await m_services.calls.request(
            QStringLiteral("app.check_update"),
            {{"platform", "windows"}, {"version_code", code}, {"os_version", system}}));
        log(QStringLiteral("Result: hasUpdate=%1, force=%2, latest=%3")
                .arg(jsonText(info.hasUpdate), jsonText(info.forceUpdate), info.latestVersion));
        co_return info;
    } catch (const std::exception&) {
        log(QStringLiteral("Check failed: ") + errorText(std::current_exception()));
        co_return std::nullopt;
    }
}

bool UpdateService::shouldOfferAfterSkip() const {
    // When nothing was noted the time is 0, the start of 1970, so the age is far above a day and
    // the offer is shown. At exactly 86,400,000 milliseconds it is still held back.
    const std::int64_t skipped = asInt(m_services.preferences.value(skipTimeKey)).value_or(0);
    const std::int64_t age = milliseconds(m_services.clock.now()) - skipped;
    // A time of the future was noted before the clock was put right.
    return age < 0 || age > std::chrono::milliseconds(std::chrono::days(1)).count();
}

Task<> UpdateService::recordSkip() {
    co_await m_services.preferences.write(skipTimeKey, milliseconds(m_services.clock.now()));
}

} // namespace vossik
