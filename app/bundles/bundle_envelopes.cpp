/*
 * Reads the outer JSON fields of envelopes and of the service's answers into typed values, and
 * writes the client's own envelopes in the same shape. The functions share no state. A field that
 * cannot be read gives an empty text, 0 or none instead of an error, so callers must tell a
 * missing number from a real 0 themselves where it matters.
 */
#include "bundles/bundle_envelopes.h"

#include "base/async/clock.h"

#include <algorithm>

namespace vossik {

// Compares the numbers and not the kinds: a at 7 and b at 3 give 3.
std::int64_t minCursor(const BundleCursors& cursors) {
    return cursors.empty()
               ? 0
               : std::ranges::min_element(cursors, {}, &BundleCursors::value_type::second)->second;
}

QString payloadKind(const Json& envelope) {
    return textOf(member(envelope, "payload_kind")).value_or(QString());
}

std::int64_t sequenceOf(const Json& envelope) {
    return numberOf(member(envelope, "sequence")).value_or(0);
}

QString bundleId(const Json& envelope) {
    return textOf(member(envelope, "bundle_id")).value_or(QString());
}

bool isEngagedKillSwitch(const Json& envelope) {
    const Json* const payload = member(envelope, "payload");
    return payloadKind(envelope) == killSwitchKind && payload && boolOf(member(*payload, "engaged")) == true;
}

std::optional<KillSwitchOwner> killSwitchOwner(const Json& envelope) {
    if (!isEngagedKillSwitch(envelope))
        return std::nullopt;
    // The check above has shown that the payload is there. The sequence stands outside it, so it
    // is added to a copy, and the envelope itself stays as it came.
    Json switched = *member(envelope, "payload");
    switched["sequence"] = sequenceOf(envelope);
    return KillSwitchOwner::fromJson(switched);
}

bool isLive(const Json& envelope, std::chrono::system_clock::time_point now) {
    // A kill switch does not lapse with time; its `expires_at` is not looked at.
    if (payloadKind(envelope) == killSwitchKind)
        return isEngagedKillSwitch(envelope);
    const std::optional<std::int64_t> end = numberOf(member(envelope, "expires_at"));
    // Without an end it stays live. An end of 100 is over at second 100 and still live at 99.
    return !end || *end > unixSeconds(now);
}

bool isJournalOnly(const Json& envelope) {
    return boolOf(member(envelope, "journal_only")) == true;
}

Json journalEnvelope(const KillSwitchOwner& owner) {
    Json payload = {{"switch_id", owner.switchId}, {"scope", owner.scope}};
    // Left out rather than written empty, because `stopsClient` treats a switch without a value
    // differently from one whose value does not match.
    if (owner.scopeValue)
        payload["scope_value"] = *owner.scopeValue;
    payload["engaged"] = true;
    return {{"bundle_id", owner.switchId},
            {"payload_kind", killSwitchKind},
            {"sequence", owner.sequence},
            {"journal_only", true},
            {"payload", payload}};
}

std::optional<KillSwitchState> KillSwitchState::fromJson(const Json* value) {
    const std::optional<bool> isEngaged = value ? boolOf(member(*value, "engaged")) : std::nullopt;
    const Json* const scopes = value ? member(*value, "evaluated_scopes") : nullptr;
    // `isEngaged` is set only when `value` is not null, so the reads behind it may dereference it.
    if (!isEngaged || boolOf(member(*value, "authoritative")) != true || !scopes || !scopes->is_array() ||
        scopes->empty())
        return std::nullopt;
    KillSwitchState state{*isEngaged};
    for (const Json& scope : *scopes) {
        // One scope that is no text voids the whole statement, since it could no longer be said
        // what was evaluated.
        if (!scope.is_string())
            return std::nullopt;
        state.evaluatedScopes += *textOf(&scope);
    }
    return state;
}

BundleFetchResponse BundleFetchResponse::fromJson(const Json& object) {
    BundleFetchResponse answer{.nextSinceSeq = numberOf(member(object, "next_since_seq")),
                               .killSwitch = KillSwitchState::fromJson(member(object, "kill_switch_state"))};
    // Unlike the kill switch state, these lists are sifted entry by entry: a bad one is left out
    // and the rest stays.
    if (const Json* const envelopes = member(object, "envelopes"); envelopes && envelopes->is_array())
        for (const Json& envelope : *envelopes)
            if (envelope.is_object())
                answer.envelopes.push_back(envelope);
    if (const Json* const cursors = member(object, "next_since_sequence"); cursors && cursors->is_object())
        for (const auto& [kind, value] : cursors->items())
            if (const auto cursor = numberOf(&value); cursor && *cursor >= 0 && !kind.empty())
                answer.nextSince[QString::fromStdString(kind)] = *cursor;
    if (const Json* const skipped = member(object, "skipped"); skipped && skipped->is_array())
        for (const Json& entry : *skipped)
            if (const QString kind = payloadKind(entry); !kind.isEmpty())
                answer.skippedKinds += kind;
    return answer;
}

} // namespace vossik
