#include "nodes/subscription_source.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/redaction.h"
#include "nodes/subscription_failures.h"
#include "proxy_config/link_parsers.h"

namespace vossik {

namespace {

const QString airportEntry = QStringLiteral("cached_subscription_airport_id");
const QString sourceEntry = QStringLiteral("cached_subscription_url");

struct ServiceAnswer {
    std::optional<SubscriptionAccessReason> refusal;
    QString source;
};

// On a worker.
ServiceAnswer readAnswer(const Json& answer) {
    return {unavailableReason(answer),
            rawContentPrefix.toString() + asText(member(answer, "raw")).value_or(QString())};
}

bool isPersistable(const QString& source) {
    return !source.startsWith(rawContentPrefix) && isPersistableSubscriptionUrl(source);
}

} // namespace

std::optional<SubscriptionAccessReason> unavailableReason(const Json& answer) {
    using enum SubscriptionAccessReason;
    if (isTruthy(member(answer, "subscription_expired")))
        return expired;
    if (isTruthy(member(answer, "quota_exceeded")))
        return quotaExceeded;
    // Older services say it by a node that leads nowhere.
    const QString links = plainLinkList(asText(member(answer, "raw")).value_or(QString()));
    if (links.contains(u"subscription-expired@127.0.0.1:9"))
        return expired;
    return links.contains(u"traffic-exceeded@127.0.0.1:9") ? std::optional(quotaExceeded) : std::nullopt;
}

SubscriptionSource::SubscriptionSource(ReadSubscription readSubscription, SubscriptionCache& cache,
                                       PreferencesStore& preferences, LogLine log)
    : m_readSubscription(std::move(readSubscription))
    , m_cache(cache)
    , m_preferences(preferences)
    , m_log(std::move(log)) {}

Task<QString> SubscriptionSource::resolveSubscriptionSource(FetchScope scope, bool forceRefresh) {
    scope.ensureCurrent();
    if (!forceRefresh) {
        if (const std::optional<QString> recent = m_cache.source(); recent && !recent->isEmpty()) {
            log(QStringLiteral("using memory cached subscription url"));
            co_return *recent;
        }
        if (const std::optional<QString> stored = co_await readStored(scope)) {
            log(QStringLiteral("using disk cached subscription url"));
            m_cache.storeSource(*stored);
            co_return *stored;
        }
    }
    QString source = co_await querySubscriptionSource(scope, forceRefresh);
    log(QStringLiteral("subscription url: ") + redactSubscriptionUrl(source));
    co_await persistSubscriptionSource(scope, source);
    scope.ensureCurrent();
    m_cache.storeSource(source);
    co_return source;
}

Task<QString> SubscriptionSource::querySubscriptionSource(FetchScope scope, bool forceRefresh) {
    // What others have read for this session will do the first time only.
    const bool wasAsked = m_asked && m_asked->isSameSession(scope);
    m_asked = scope;
    const Json answer = co_await m_readSubscription(forceRefresh || wasAsked || m_cache.isOutdated());
    scope.ensureCurrent();
    ServiceAnswer read = co_await onWorker([answer] { return readAnswer(answer); });
    scope.ensureCurrent();
    if (read.refusal)
        throw SubscriptionUnavailable(*read.refusal);
    co_return std::move(read.source);
}

// What goes wrong with the disk only means that the service is asked.
Task<std::optional<QString>> SubscriptionSource::readStored(FetchScope scope) {
    Stored stored;
    try {
        stored = co_await readPair();
    } catch (const std::exception&) {
        log(QStringLiteral("cannot read the stored subscription url: ") +
            redactSensitiveText(std::current_exception()));
    }
    scope.ensureCurrent();
    if (stored.source.isEmpty())
        co_return std::nullopt;
    if (!isPersistable(stored.source)) {
        log(QStringLiteral("scrubbing legacy unsafe plaintext subscription URL"));
        co_await forget();
        scope.ensureCurrent();
        co_return std::nullopt;
    }
    if (stored.airportId == scope.airportId())
        co_return stored.source;
    if (!stored.airportId.isEmpty()) {
        log(QStringLiteral("disk cached subscription url belongs to another airport: %1 -> %2, ignoring")
                .arg(stored.airportId, scope.airportId()));
        co_await forget();
        scope.ensureCurrent();
    }
    co_return std::nullopt;
}

Task<> SubscriptionSource::persistSubscriptionSource(FetchScope scope, QString source) {
    if (!isPersistable(source)) {
        co_await forget();
        log(QStringLiteral("subscription URL is sensitive or not HTTPS; skipping disk persistence "
                           "(memory cache only)"));
        co_return;
    }
    try {
        co_await m_writes.update<Stored>(
            scope, [this] { return readPair(); },
            [next = Stored{scope.airportId(), source}](const Stored&) { return next; },
            [this](Stored pair) { return writePair(std::move(pair)); });
    } catch (const std::exception&) {
        log(QStringLiteral("failed to persist subscription url to disk: ") +
            redactSensitiveText(std::current_exception()));
    }
}

Task<> SubscriptionSource::forget() {
    m_cache.forgetSource();
    try {
        co_await m_writes.add([this] { return writePair({}); });
    } catch (const std::exception&) {
        log(QStringLiteral("failed to remove the stored subscription url: ") +
            redactSensitiveText(std::current_exception()));
    }
}

Task<SubscriptionSource::Stored> SubscriptionSource::readPair() {
    co_await m_preferences.open();
    co_return {trimmed(m_preferences.readText(airportEntry).value_or(QString())),
               m_preferences.readText(sourceEntry).value_or(QString())};
}

Task<> SubscriptionSource::writePair(Stored pair) {
    const auto write = [this](const QString& entry, const QString& text) {
        return text.isEmpty() ? m_preferences.remove(entry) : m_preferences.write(entry, text);
    };
    // Both go to the disk at once.
    const Task<bool> airport = write(airportEntry, pair.airportId);
    const Task<bool> source = write(sourceEntry, pair.source);
    const bool isWritten = co_await airport;
    if (!co_await source || !isWritten)
        throw StateError(QStringLiteral("the preferences could not be written"));
}

} // namespace vossik
