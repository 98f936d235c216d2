#include "tunnel/egress/egress_records.h"

#include "base/error.h"
#include "base/regex.h"

#include <QHostAddress>
#include <set>

namespace vossik {

namespace {

[[noreturn]] void refuse(const QString& message) {
    throw FormatError(message);
}

// 1 and 1.0 alike
bool isNumber(const Json* value, int number) {
    return value && value->is_number() && value->get<double>() == number;
}

QString requiredText(const Json& intent, const char* key) {
    const QString text = textOf(member(intent, key)).value_or(QString());
    if (text.isEmpty())
        refuse(QStringLiteral("egress intent %1 must be a non-empty string").arg(QLatin1StringView(key)));
    return text;
}

QString digestText(const Json& intent, const char* key, QLatin1StringView prefix = {}) {
    QString text = requiredText(intent, key);
    if (!isDigest(text, prefix))
        refuse(QStringLiteral("egress intent %1 must be a SHA-256 value").arg(QLatin1StringView(key)));
    return text;
}

bool hasGeneration(EgressIntentPhase phase) {
    return phase != EgressIntentPhase::pending;
}

bool hasIntentKeys(const Json& value, EgressIntentPhase phase, bool isOld) {
    std::set<std::string_view> keys = {
        "schema_version", "phase",    "operation_id",       "stable_node_id", "account_scope",
        "airport_scope",  "scope_id", "config_fingerprint", "protocol_scope"};
    if (!isOld)
        keys.insert("dial_address");
    if (hasGeneration(phase))
        keys.insert("generation_id");
    return value.size() == keys.size() &&
           std::ranges::all_of(keys, [&value](std::string_view key) { return member(value, key); });
}

} // namespace

bool isDigest(const std::optional<QString>& text, QLatin1StringView prefix) {
    static const QRegularExpression digits = regex(u"^[0-9a-f]{64}$");
    return text && text->startsWith(prefix) && digits.match(text->sliced(prefix.size())).hasMatch();
}

bool isEgressOperationId(const QString& text) {
    static const QRegularExpression form = regex(u"^[A-Za-z0-9_.:-]{1,128}$");
    return form.match(text).hasMatch();
}

std::optional<std::int64_t> generationOf(const Json* value) {
    const std::optional<std::int64_t> number = intOf(value);
    return number && *number >= 1 && *number <= 9007199254740991 ? number : std::nullopt;
}

bool hasExactly(const Json& object, std::initializer_list<std::string_view> keys) {
    return object.is_object() && object.size() == keys.size() &&
           std::ranges::all_of(keys, [&object](std::string_view key) { return member(object, key); });
}

EgressIntent EgressIntent::at(EgressIntentPhase newPhase, std::int64_t newGeneration) const {
    EgressIntent intent = *this;
    intent.phase = newPhase;
    intent.generation = newGeneration;
    return intent;
}

bool EgressIntent::canBeReplacedBy(const EgressIntent& newer) const {
    EgressIntent expected = newer;
    expected.phase = phase;
    expected.generation = generation;
    if (expected != *this) // another switch
        return false;
    const int steps = int(newer.phase) - int(phase);
    return steps == 0 ? newer.generation == generation
           : steps == 1
               ? newer.generation && (phase == EgressIntentPhase::pending || newer.generation == generation)
               : false;
}

Json EgressIntent::toJson() const {
    Json value = {{"schema_version", 2},
                  {"phase", name(phase)},
                  {"operation_id", operationId},
                  {"stable_node_id", stableNodeId},
                  {"account_scope", accountScope},
                  {"airport_scope", airportScope},
                  {"scope_id", scopeId},
                  {"config_fingerprint", configFingerprint},
                  {"protocol_scope", egressProtocolScope},
                  {"dial_address", dialAddress}};
    if (generation)
        value["generation_id"] = *generation;
    return value;
}

EgressIntent EgressIntent::fromJson(const Json& value) {
    if (!value.is_object())
        refuse(QStringLiteral("egress intent must be an object"));
    const bool isOld = isNumber(member(value, "schema_version"), 1);
    if (!isOld && !isNumber(member(value, "schema_version"), 2))
        refuse(QStringLiteral("unsupported egress intent schema"));
    const auto phase = valueNamed<EgressIntentPhase>(textOf(member(value, "phase")).value_or(QString()));
    if (!phase)
        refuse(QStringLiteral("unknown egress intent phase"));
    if (!hasIntentKeys(value, *phase, isOld))
        refuse(QStringLiteral("unsupported egress intent schema"));

    EgressIntent intent{.phase = *phase,
                        .operationId = requiredText(value, "operation_id"),
                        .stableNodeId = digestText(value, "stable_node_id"),
                        .accountScope = digestText(value, "account_scope"),
                        .airportScope = digestText(value, "airport_scope"),
                        .scopeId = digestText(value, "scope_id", QLatin1StringView("sha256:")),
                        .configFingerprint =
                            digestText(value, "config_fingerprint", QLatin1StringView("hmac-sha256:")),
                        .dialAddress = {},
                        .generation = {}};
    if (requiredText(value, "protocol_scope") != QLatin1StringView(egressProtocolScope))
        refuse(QStringLiteral("unsupported egress protocol scope"));
    if (!isEgressOperationId(intent.operationId))
        refuse(QStringLiteral("invalid egress intent operation_id"));
    if (!isOld) {
        const std::optional<QString> address = textOf(member(value, "dial_address"));
        if (!address || (!address->isEmpty() && QHostAddress(*address).toString() != *address))
            refuse(QStringLiteral("invalid egress intent dial_address"));
        intent.dialAddress = *address;
    }
    if (hasGeneration(*phase)) {
        intent.generation = generationOf(member(value, "generation_id"));
        if (!intent.generation)
            refuse(QStringLiteral("invalid egress intent generation_id"));
    }
    return intent;
}

Json SelectedNodeRecord::toJson() const {
    return {{"schema_version", 1},
            {"stable_node_id", stableNodeId},
            {"account_scope", accountScope},
            {"airport_scope", airportScope},
            {"scope_id", scopeId}};
}

SelectedNodeRecord SelectedNodeRecord::fromJson(const Json& value) {
    if (!value.is_object())
        refuse(QStringLiteral("selected-node record must be an object"));
    if (!hasExactly(value,
                    {"schema_version", "stable_node_id", "account_scope", "airport_scope", "scope_id"}) ||
        !isNumber(member(value, "schema_version"), 1))
        refuse(QStringLiteral("unsupported selected-node schema"));
    const auto digest = [&value](const char* key, QLatin1StringView prefix = {}) {
        const std::optional<QString> text = textOf(member(value, key));
        if (!isDigest(text, prefix))
            refuse(QStringLiteral("invalid selected-node ") + QLatin1StringView(key));
        return *text;
    };
    return {.stableNodeId = digest("stable_node_id"),
            .accountScope = digest("account_scope"),
            .airportScope = digest("airport_scope"),
            .scopeId = digest("scope_id", QLatin1StringView("sha256:"))};
}

QByteArray ledgerBytes(const std::vector<EgressIntent>& intents) {
    Json entries = Json::array();
    for (const EgressIntent& intent : intents)
        entries.push_back(intent.toJson());
    return jsonBytes({{"schema_version", 1}, {"entries", std::move(entries)}});
}

std::vector<EgressIntent> parseLedger(QByteArrayView bytes) {
    const Json ledger = parseJsonOrThrow(bytes);
    if (!ledger.is_object())
        refuse(QStringLiteral("egress intent ledger must be an object"));
    const Json* const entries = member(ledger, "entries");
    if (ledger.size() != 2 || !isNumber(member(ledger, "schema_version"), 1) || !entries ||
        !entries->is_array())
        refuse(QStringLiteral("unsupported egress intent ledger schema"));
    if (entries->size() > mostEgressIntents)
        refuse(QStringLiteral("egress intent ledger is oversized"));
    std::vector<EgressIntent> intents;
    std::set<QString> operations;
    for (const Json& entry : *entries) {
        intents.push_back(EgressIntent::fromJson(entry));
        if (!operations.insert(intents.back().operationId).second)
            refuse(QStringLiteral("duplicate egress intent operation_id"));
    }
    return intents;
}

} // namespace vossik
