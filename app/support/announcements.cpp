/*
 * Fetches the notices of the service, keeps the last list together with the account it was told
 * to, and remembers which notices were seen on this machine. An answer is parsed and cleaned on a
 * worker, then stored with its scope and time, which later decide whether the list may still be
 * given out. Pictures are fetched one by one, after a check of their host. The list of seen
 * notices is read from the preferences on first use and written back with each new entry.
 */
#include "support/announcements.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/cached_list.h"

namespace vossik {

namespace {

const QString seenEntry = QStringLiteral("notice_viewed_ids");
// Also turns away times in milliseconds: 1,700,000,000,000 is far above it and gives no date.
constexpr std::int64_t lastSecond = 253'402'300'799; // of the year 9999

std::optional<QDateTime> dateOf(const Json* value) {
    std::optional<std::int64_t> seconds = intOf(value);
    if (const std::optional<QString> text = textOf(value)) {
        const QDateTime date = QDateTime::fromString(trimmed(*text), Qt::ISODateWithMs);
        if (date.isValid())
            return date.toLocalTime();
        // Text that is no ISO date may still be a number of seconds; the range check below then
        // applies to it as well.
        seconds = parseInteger(*text);
    }
    if (!seconds || *seconds <= 0 || *seconds > lastSecond)
        return std::nullopt;
    return QDateTime::fromSecsSinceEpoch(*seconds);
}

// Runs on a worker, since fromJson() cleans each text. Entries that are no objects are skipped,
// and an answer without a list gives an empty one.
QList<Notice> noticesIn(const Json& answer) {
    QList<Notice> notices;
    if (const Json* items = member(answer, "items"); items && items->is_array())
        for (const Json& item : *items)
            if (item.is_object())
                notices += Notice::fromJson(item);
    return notices;
}

} // namespace

Notice Notice::fromJson(const Json& object) {
    return {.id = asInt(member(object, "id")).value_or(0),
            .title = cleanedAnnouncementTitle(textOf(member(object, "title")).value_or(QString())),
            .content = readAnnouncement(textOf(member(object, "content")).value_or(QString())),
            .createdAt = dateOf(firstMember(object, {"created_at", "createdAt"})),
            .updatedAt = dateOf(firstMember(object, {"updated_at", "updatedAt"}))};
}

std::optional<QList<Notice>> Announcements::known() const {
    // After a change of account the old list is still stored but no longer given out.
    return m_toldTo && m_toldTo->isCurrent() ? m_notices : std::nullopt;
}

std::optional<QList<Notice>> Announcements::fresh() const {
    return freshCachedList(known(), m_fetchedAt, m_services.clock.now());
}

Task<QList<Notice>> Announcements::fetchNotices() {
    // Taken before the first wait, so that it stands for the account that asks.
    const RequestScope scope(m_services.session, m_services.airport);
    const Json answer = co_await m_services.calls.request(QStringLiteral("notice.list"));
    QList<Notice> notices = co_await onWorker([answer] { return noticesIn(answer); });
    // Checked after the last wait and before anything is stored; from here on nothing can come
    // between, so the three members always belong together.
    scope.ensureCurrent();
    m_notices = notices;
    m_toldTo = scope;
    m_fetchedAt = m_services.clock.now();
    co_return notices;
}

Task<QByteArray> Announcements::fetchPicture(QUrl link) {
    if (!isAnnouncementPicture(link))
        throw ArgumentError(QStringLiteral("no picture of the service"));
    HttpRequest request = HttpRequest::get(std::move(link));
    request.largestAnswer = 4 * 1024 * 1024;
    request.followsRedirects = false; // it could lead anywhere
    HttpResponse response = co_await m_services.http.send(std::move(request));
    // A redirect is not followed, so its status ends here as an error too.
    if (response.status != 200)
        throw SystemError(QStringLiteral("HTTP %1").arg(response.status));
    co_return std::move(response.body);
}

QStringList& Announcements::seen() {
    if (!m_seen) {
        const Json* stored = m_services.preferences.value(seenEntry);
        // Made even when nothing is stored, so the preferences are read only once.
        m_seen.emplace();
        if (stored && stored->is_array())
            for (const Json& id : *stored)
                *m_seen += textForm(id);
    }
    return *m_seen;
}

bool Announcements::isNew(const Notice& notice) {
    // The date is tested first, so a notice without one does not cause a read of the preferences.
    return notice.createdAt && !seen().contains(QString::number(notice.id));
}

Task<> Announcements::markSeen(std::int64_t id) {
    const QString text = QString::number(id);
    if (seen().contains(text))
        co_return;
    // Added in memory before the write, so isNew() is right at once and a second call during the
    // write returns early.
    seen() += text;
    // When it cannot be kept, the notice is new once more after the next start.
    co_await m_services.preferences.write(seenEntry, seen());
}

} // namespace vossik
