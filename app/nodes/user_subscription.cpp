#include "nodes/user_subscription.h"

#include "base/error.h"

namespace vossik {

namespace {

constexpr qsizetype longestStored = 20 * 1024 * 1024;

Error wrongType(const char* name) {
    return TypeError(QStringLiteral("\"%1\" has another type").arg(QLatin1StringView(name)));
}

QString textIn(const Json& record, const char* name) {
    const std::optional<QString> text = textOf(member(record, name));
    if (!text)
        throw wrongType(name);
    return *text;
}

// None when it is absent or null.
std::optional<QString> optionalTextIn(const Json& record, const char* name) {
    return firstMember(record, {name}) ? std::optional(textIn(record, name)) : std::nullopt;
}

QDateTime timeOf(const QString& text) {
    const QDateTime time = QDateTime::fromString(text, Qt::ISODateWithMs);
    if (!time.isValid())
        throw FormatError(QStringLiteral("a time cannot be read"));
    return time;
}

QString timeText(const QDateTime& time) {
    return time.toLocalTime().toString(Qt::ISODateWithMs);
}

} // namespace

Json UserSubscription::toJson() const {
    Json record = {{"id", id},
                   {"url", url},
                   {"name", name},
                   {"addedAt", timeText(addedAt)},
                   {"lastUpdatedAt", lastUpdatedAt ? Json(timeText(*lastUpdatedAt)) : Json()},
                   {"nodeCount", nodeCount}};
    if (chainExitNodeKey)
        record["chainExitNodeKey"] = *chainExitNodeKey;
    if (chainExitNodeName)
        record["chainExitNodeName"] = *chainExitNodeName;
    return record;
}

UserSubscription UserSubscription::fromJson(const Json& record) {
    UserSubscription subscription{.id = textIn(record, "id"),
                                  .url = textIn(record, "url"),
                                  .name = optionalTextIn(record, "name").value_or(QString()),
                                  .addedAt = timeOf(textIn(record, "addedAt")),
                                  .chainExitNodeKey = optionalTextIn(record, "chainExitNodeKey"),
                                  .chainExitNodeName = optionalTextIn(record, "chainExitNodeName")};
    if (const auto time = optionalTextIn(record, "lastUpdatedAt"))
        subscription.lastUpdatedAt = timeOf(*time);
    if (const Json* count = firstMember(record, {"nodeCount"})) {
        if (!count->is_number_integer())
            throw wrongType("nodeCount");
        subscription.nodeCount = intOf(count).value_or(0);
    }
    return subscription;
}

QList<UserSubscription> readUserSubscriptions(const QString& text, const LogLine& log) {
    const auto tell = [&log](const QString& line) {
        log(QStringLiteral("[UserSubscriptionService] ") + line);
    };
    if (text.isEmpty())
        return {};
    if (text.size() > longestStored) {
        tell(QStringLiteral("stored payload exceeds 20 MB (%1 bytes); discarding to avoid OOM")
                 .arg(text.size()));
        return {};
    }
    Json records;
    try {
        records = parseJsonOrThrow(text.toUtf8());
    } catch (const std::exception&) {
        tell(QStringLiteral("failed to decode subscriptions JSON (corrupted payload): %1; discarding")
                 .arg(errorText(std::current_exception())));
        return {};
    }
    if (!records.is_array()) {
        tell(QStringLiteral("stored payload is not a JSON list (got %1); discarding")
                 .arg(QLatin1StringView(records.type_name())));
        return {};
    }

    QList<UserSubscription> subscriptions;
    std::size_t index = 0;
    for (const Json& record : records) {
        try {
            if (!record.is_object())
                throw FormatError(QStringLiteral("entry %1 is not a Map (%2)")
                                      .arg(index)
                                      .arg(QLatin1StringView(record.type_name())));
            subscriptions += UserSubscription::fromJson(record);
        } catch (const std::exception&) {
            tell(QStringLiteral("skipping malformed subscription entry %1: %2")
                     .arg(index)
                     .arg(errorText(std::current_exception())));
        }
        ++index;
    }
    if (const auto skipped = qsizetype(records.size()) - subscriptions.size())
        tell(QStringLiteral("loaded %1 subscription(s), skipped %2 malformed entr%3")
                 .arg(subscriptions.size())
                 .arg(skipped)
                 .arg(skipped == 1 ? u"y" : u"ies"));
    return subscriptions;
}

} // namespace vossik
