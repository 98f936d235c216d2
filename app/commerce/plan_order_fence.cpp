/*
 * Keeps the fences of all plans in one JSON document of secure storage, under the hash of airport,
 * account and plan. Every change loads the whole document, alters the map and writes it back;
 * reads and changes go through `m_steps`, since two such rounds at once would lose one of the
 * changes. A purchase reserves its fence before it sends the order, updates it under the same
 * attempt and clears it at the end. Loading is strict: one bad record fails them all, so that a
 * damaged fence is not mistaken for a missing one.
 */
#include "commerce/plan_order_fence.h"

#include "base/error.h"
#include "base/text.h"
#include "commerce/payment_records.h"
#include "foundation/crypto.h"
#include "foundation/set_aside.h"

#include <QRegularExpression>

namespace vossik {

namespace {

// Holds for reserving and for loading alike. With a lower limit, a document that was stored under
// the old one could no longer be loaded.
constexpr std::size_t mostFences = 256;

void require(bool condition, const char* text) {
    if (!condition)
        throw FormatError(QLatin1StringView(text));
}

// The attempt must match as well as the scope: a purchase that ends late cannot touch the fence of
// a newer one for the same plan.
PlanOrderFence& fenceOf(std::map<QString, PlanOrderFence>& records, const QString& scope,
                        const QString& attemptId) {
    const auto found = records.find(scope);
    if (found == records.end() || found->second.attemptId != attemptId)
        throw StateError(QStringLiteral("plan order fence mismatch"));
    return found->second;
}

} // namespace

PlanOrderFence PlanOrderFence::fromJson(const Json& record) {
    require(record.is_object(), "plan order fence record is not an object");
    // A missing or null field counts as empty text, and `shortest` decides whether that will do:
    // "attempt_id" needs 16 characters, "coupon_code" none. A value of another type, such as the
    // number 5, fails even where empty text is allowed.
    const auto text = [&record](const char* name, qsizetype shortest, qsizetype longest, const char* error) {
        const Json* value = member(record, name);
        const QString text = textOf(value).value_or(QString());
        const bool isAbsent = !value || value->is_null();
        require((isAbsent || value->is_string()) && isPlainText(text, shortest, longest), error);
        return text;
    };
    PlanOrderFence fence;
    fence.attemptId = text("attempt_id", 16, 128, "invalid plan order attempt id");
    fence.period = text("period", 1, 64, "invalid plan order period");
    fence.createdAtUnixMs = intOf(member(record, "created_at_unix_ms")).value_or(0);
    require(fence.createdAtUnixMs > 0, "invalid plan order creation time");
    fence.couponCode = text("coupon_code", 0, 512, "invalid plan order coupon code");
    fence.orderId = text("order_id", 0, 512, "invalid plan order id");
    // Unlike the creation time, this may be 0: no payment has begun.
    fence.paymentAtUnixMs = intOf(member(record, "payment_at_unix_ms")).value_or(0);
    // An empty list and a missing one differ. The first says that there were no orders before, so
    // any order of the plan is new; the second says that nobody knew, and the search goes by time.
    if (const Json* known = member(record, "known_orders"); known && known->is_array()) {
        fence.knownOrders.emplace();
        for (const Json& number : *known)
            *fence.knownOrders += textForm(number);
    }
    return fence;
}

Json PlanOrderFence::toJson() const {
    Json record = {{"attempt_id", attemptId},
                   {"period", period},
                   {"created_at_unix_ms", createdAtUnixMs},
                   {"coupon_code", couponCode},
                   {"order_id", orderId}};
    // This and the known orders are written only when there is something to tell; `fromJson` reads
    // their absence as 0 and none.
    if (paymentAtUnixMs)
        record["payment_at_unix_ms"] = paymentAtUnixMs;
    if (knownOrders)
        record["known_orders"] = *knownOrders;
    return record;
}

PlanOrderFences::PlanOrderFences(SecureStorageService& storage, PreferencesStore& preferences)
    : m_storage(storage)
    , m_preferences(preferences) {}

// Blanks around the names and the case of the account make no difference, so "USER1 " and "user1"
// share a fence; the airport keeps its case. The JSON array keeps the parts apart: "ab" with "c"
// is not "a" with "bc". A change to this recipe would leave the stored fences unfound.
QString PlanOrderFences::scopeKey(const QString& airport, const QString& account, std::int64_t planId) {
    const QString airportScope = trimmed(airport);
    const QString accountScope = trimmed(account).toLower();
    if (!isPlainText(airportScope, 1, 512))
        throw ArgumentError(QStringLiteral("airport scope"));
    if (!isPlainText(accountScope, 1, 512))
        throw ArgumentError(QStringLiteral("account scope"));
    // Whoever notes a payment without knowing the plan passes 0 and counts on this failure to
    // leave the fences alone.
    if (planId <= 0)
        throw ArgumentError(QStringLiteral("planId"));
    return CryptoService::sha256Text(jsonBytes(Json::array({airportScope, accountScope, planId})));
}

Task<std::optional<PlanOrderFence>> PlanOrderFences::read(QString scope) {
    const Records records = co_await m_steps.add([this] { return load(); });
    const auto found = records.find(scope);
    co_return found == records.end() ? std::nullopt : std::optional(found->second);
}

Task<> PlanOrderFences::reserve(QString scope, PlanOrderFence fence) {
    // This is no coroutine, so its parameters end when it returns, perhaps before the step runs;
    // the lambda therefore holds copies. The test for a former fence belongs inside the step, or
    // two purchases could both find the place free.
    return change([scope, fence](Records& records) {
        if (records.contains(scope))
            throw StateError(QStringLiteral("a plan order submission is already armed"));
        // No older fence is dropped to make room, since each may stand for an order that is still
        // open.
        if (records.size() >= mostFences)
            throw StateError(QStringLiteral("too many unresolved plan order submissions"));
        records.emplace(scope, fence);
    });
}

Task<> PlanOrderFences::update(QString scope, PlanOrderFence fence) {
    return change([scope, fence](Records& records) { fenceOf(records, scope, fence.attemptId) = fence; });
}

Task<> PlanOrderFences::clear(QString scope, QString attemptId) {
    return change([scope, attemptId](Records& records) {
        if (records.contains(scope)) {
            // Called for its check alone: the fence of another attempt fails here. A scope without
            // a fence is no failure, so clearing can be repeated.
            fenceOf(records, scope, attemptId);
            records.erase(scope);
        }
    });
}

Task<> PlanOrderFences::setAside() {
    return m_steps.add([this] { return setAsideNow(); });
}

Task<> PlanOrderFences::setAsideNow() {
    try {
        // Loads once more inside the step, because the document may have been replaced since the
        // caller's read failed. The move comes after the handler, as C++ allows no `co_await`
        // within one.
        co_await load();
        co_return; // somebody else was quicker
    } catch (const Error&) {
    }
    co_await vossik::setAside(m_storage, m_preferences, storedNames::paymentPlanOrderSubmissionFences);
}

Task<> PlanOrderFences::change(std::function<void(Records&)> change) {
    return m_steps.add([this, change] { return changeNow(change); });
}

Task<> PlanOrderFences::changeNow(std::function<void(Records&)> change) {
    Records records = co_await load();
    // Works on a copy: when it throws, nothing has been written and the stored document stays as
    // it was.
    change(records);
    // With the last fence the stored value goes too; `load` reads its absence as an empty map.
    if (records.empty()) {
        co_await m_storage.remove(storedNames::paymentPlanOrderSubmissionFences);
        co_return;
    }
    Json entries = Json::object();
    for (const auto& [scope, fence] : records)
        entries[key(scope)] = fence.toJson();
    co_await m_storage.write(storedNames::paymentPlanOrderSubmissionFences,
                             jsonText({{"version", 2}, {"records", std::move(entries)}}));
}

Task<PlanOrderFences::Records> PlanOrderFences::load() {
    // `\z` demands the very end, where `$` would also accept a line break after the 64 digits.
    static const QRegularExpression scopeForm(QStringLiteral("\\A[a-f0-9]{64}\\z"));
    const std::optional<QString> stored =
        co_await m_storage.read(storedNames::paymentPlanOrderSubmissionFences);
    Records records;
    if (!stored)
        co_return records;
    // Text that is no JSON becomes null and fails at the version check, as a document of another
    // version does.
    const Json document = parseJson(*stored).value_or(Json());
    require(intOf(member(document, "version")) == 2, "invalid plan order fence document");
    const Json* entries = member(document, "records");
    require(entries && entries->is_object() && entries->size() <= mostFences,
            "invalid plan order fence record map");
    // A bad entry ends the loading and is not skipped: the next change writes back only what was
    // loaded, and would erase it for good.
    for (const auto& [name, record] : entries->items()) {
        const QString scope = QString::fromStdString(name);
        require(scopeForm.match(scope).hasMatch(), "invalid plan order fence scope key");
        records.emplace(scope, PlanOrderFence::fromJson(record));
    }
    co_return records;
}

} // namespace vossik
