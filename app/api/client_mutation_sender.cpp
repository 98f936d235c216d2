/*
 * Sends changes to the service in such a way that a repeat after an unclear outcome goes out as
 * the same operation and not as a second one. A durable change is first written to the journal,
 * then posted with the operation identifier and creation time of its record, and the record is
 * removed once the change has been accepted or finally refused. Any failure in between leaves the
 * record, and the next equal request finds it by its fingerprint. Scopes are checked again after
 * waits, since they may have ended meanwhile.
 */
#include "api/client_mutation_sender.h"

#include "base/async/worker.h"
#include "foundation/identifiers.h"
#include "foundation/refusals.h"

namespace vossik {

namespace {

// For one device. At this number a new change needs an outdated record that can make room.
constexpr std::size_t mostUnresolved = 64;
constexpr std::chrono::seconds longestRepeat = std::chrono::days(30);
constexpr std::chrono::seconds longestHarmlessRepeat = std::chrono::minutes(1);
constexpr std::chrono::seconds longestLifeOfPaymentPage = std::chrono::minutes(10);
constexpr int invalidSession = 2001;
// In a record: its change goes out under the session of whoever repeats it.
constexpr auto unknownSession = QLatin1StringView("legacy-unknown");

// Null when the action is absent or not in the catalogue of this client, so callers have to test
// for it.
const ActionDescriptor* descriptorOf(const Json& record) {
    return actionDescriptor(key(textOf(member(record, "action")).value_or(QString())));
}

// Whether it may come to the service again as another operation: it sets a value, or names itself in its
// parameters, as the long ones do.
bool isKnownToService(const ActionDescriptor& action) {
    return action.isHarmlessTwice || !action.changedThing.empty() || action.isLong();
}

// Of the request. Some older releases have named a record by its operation instead.
std::optional<QString> fingerprintOf(const std::pair<const QString, Json>& entry) {
    // None equals no fingerprint, so the searches by fingerprint pass over a record without one.
    return textOf(member(entry.second, "request_fingerprint"));
}

// The oldest of the unresolved changes that nobody needs any more: whoever asks for the same again either
// does no harm, or means a new one after such a time. None while all may still be repeated.
const std::pair<const QString, Json>* findOutdated(const std::map<QString, Json>& journal, std::int64_t now) {
    const std::pair<const QString, Json>* oldest = nullptr;
    // Starting from the largest number lets the first suitable record win. Of equal times the
    // first one stays, as the comparison below is strict.
    std::int64_t oldestTime = std::numeric_limits<std::int64_t>::max();
    for (const auto& entry : journal) {
        const std::optional<std::int64_t> time = intOf(member(entry.second, "operation_created_at"));
        const ActionDescriptor* action = descriptorOf(entry.second);
        // Records without a time or with an unknown action are never given up here. One that is
        // not known to the service has to be older than 2592000 seconds: after 40 days it may go,
        // after 5 it may not.
        if (time && action && *time < oldestTime &&
            (isKnownToService(*action) || now - *time > longestRepeat.count())) {
            oldest = &entry;
            oldestTime = *time;
        }
    }
    // Points into the caller's map and is valid only while that entry stays in it.
    return oldest;
}

QString nameOf(const ActionDescriptor& descriptor) {
    return QString::fromLatin1(descriptor.action);
}

// A payment at a gateway, whose page the answer names; all else is paid from the balance.
bool asksForPaymentPage(const Json& record) {
    // An absent or unreadable mid counts as a gateway, since none differs from -1. A record
    // without parameters does not.
    const Json* parameters = member(record, "params");
    return textOf(member(record, "action")) == u"plan.pay" && parameters &&
           intOf(member(*parameters, "mid")) != -1;
}

// Without a new password it only asks for the code or the link by which one is set.
bool asksForResetMail(const Json& record) {
    const Json* parameters = member(record, "params");
    return textOf(member(record, "action")) == u"auth.forget" && parameters && !member(*parameters, "k");
}

// After a month the same request means a new wish. Much sooner where a second time does no harm: the service
// would repeat its old answer, and send no new verification code. Messages name their occasion.
bool isTooOldToRepeat(const Json& record, std::int64_t now) {
    const ActionDescriptor* action = descriptorOf(record);
    // An occasion takes a harmless action out of the short limit, so its record can be repeated
    // for a month.
    const bool isHarmless =
        (action && action->isHarmlessTwice && !member(record, "occasion")) || asksForResetMail(record);
    // A record without a time counts as made in 1970 and is therefore too old.
    const std::int64_t age = now - intOf(member(record, "operation_created_at")).value_or(0);
    // The sign is dropped: a harmless record dated 300 seconds ahead is as outdated as one 300
    // seconds old, as both exceed 60.
    if (isHarmless) // one of the future was written before the clock was put right
        return std::abs(age) > longestHarmlessRepeat.count();
    // Here a time in the future is never too old. At an age of 900 seconds a gateway payment is
    // past its 600, while a payment from the balance may still be repeated.
    return age > (asksForPaymentPage(record) ? longestLifeOfPaymentPage : longestRepeat).count();
}

// Whether the same operation would be refused each time. An order may be there all the same, and whoever buys
// looks for it; so he does for a payment, which has to be new once the money is there.
bool isRefusedForGood(const ActionDescriptor& change, const EncryptedHttpException& failure) {
    // For an order the answer is always no, so its record stays after a refusal unless the failure
    // itself settles that operation.
    if (!isSealedRefusal(failure) || change.action == "plan.order")
        return false;
    // A payment is given up on any sealed refusal with a certain outcome; the other actions only
    // with a code that says the operation is used up.
    return change.action == "plan.pay" ? !isUncertainOutcome(std::make_exception_ptr(failure))
                                       : isUsedUp(failure.code());
}

// Whether the new change makes this unresolved one pointless: of two changes of the same thing the later one
// counts.
bool isOvertaken(const std::pair<const QString, Json>& entry, const PersistedMutation& change) {
    const Json& record = entry.second;
    // The same request is no rival of itself: unless it is too old, it has to stay, because
    // persistNow() reuses it right after.
    if (fingerprintOf(entry) == change.fingerprint)
        return isTooOldToRepeat(record, change.createdAt);
    const ActionDescriptor* action = descriptorOf(record);
    // Who subscribes to the same rules again after he removed some means another subscription.
    if (action && change.action == u"user.remove_rule_subscription")
        return action->action == "user.add_rule_subscription" ||
               action->action == "user.fork_rule_subscription" ||
               action->action == "user.fork_default_rule_group";
    // Long actions carry no parameters in the mutation, so they overtake nothing by this rule.
    if (!action || action->changedThing.empty() || !change.parameters || nameOf(*action) != change.action)
        return false;
    const Json* parameters = member(record, "params");
    const Json* thing = parameters ? member(*parameters, action->changedThing) : nullptr;
    const Json* changed = member(*change.parameters, action->changedThing);
    // If the changed thing is "id", a record with id 7 goes when a change of the same action with
    // id 7 comes, whatever its other parameters are. One with id 8 stays.
    return thing && changed && *thing == *changed;
}

// The parameters as canonicalJsonBytes() gives them.
bool isOf(const Json& record, const QString& action, const QByteArray& parameters) {
    // A record that holds no parameters matches nothing, so isUnresolved() and forget() pass over
    // it.
    const Json* sent = member(record, "params");
    return textOf(member(record, "action")) == action && sent && canonicalJsonBytes(*sent) == parameters;
}

// The size is that of the parameters alone, before post() wraps them into a request. Exactly the
// maximum still passes.
void checkSize(const ActionDescriptor& descriptor, qsizetype size) {
    if (size > static_cast<qsizetype>(descriptor.maxRequestBytes))
        throw StateError(QStringLiteral("client mutation request exceeds its route body budget"));
}

} // namespace

ClientMutationSender::ClientMutationSender(Services services)
    : m_services(std::move(services)) {}

Task<Json> ClientMutationSender::sendClientMutation(QString action, Json parameters, RequestScope scope,
                                                    Json decision, ServiceCalls::AcceptAnswer accept,
                                                    QString occasion) {
    // The catalogue tells whether the action is a change at all, a mistake of the caller if not.
    // The decision then tells whether the service offers it, and its descriptor is the one that
    // counts from here on.
    const ActionDescriptor* known = actionDescriptor(key(action));
    if (!known || !known->isMutation())
        throw ArgumentError(QStringLiteral("not a client mutation"));
    const std::optional<ActionDescriptor> descriptor = advertisedMutation(decision, action);
    if (!descriptor)
        throw ProviderV3ContractIncompatibility(QStringLiteral("client_v3_action_unsupported"));
    const QString deviceId = co_await m_services.deviceId();
    scope.ensureCurrent();
    if (deviceId.isEmpty() || !m_services.airport.serviceOrigin())
        throw StateError(QStringLiteral("V3 client scope unavailable"));
    const RequestAuthority authority = co_await m_services.authority(descriptor->requiresSession());
    scope.ensureCurrent();
    // Fails before anything is written or sent, so no record stays behind.
    if (descriptor->requiresSession() &&
        (authority.sessionToken.isEmpty() || authority.accountOwner.isEmpty()))
        throw EncryptedHttpException(invalidSession, QStringLiteral("无效的会话"));
    if (authority.key.id.isEmpty())
        throw StateError(QStringLiteral("V3 client authority unavailable"));

    if (descriptor->isDurable())
        co_return co_await sendDurable(*descriptor, std::move(parameters), scope, deviceId, authority,
                                       std::move(accept), std::move(occasion));
    // Shared, so that the worker can measure long parameters without a copy. They are moved out
    // only after the measuring has ended.
    const auto sent = std::make_shared<Json>(std::move(parameters));
    const auto measure = [sent] { return canonicalJsonBytes(*sent).size(); };
    checkSize(*descriptor, descriptor->isLong() ? co_await onWorker(measure) : measure());
    scope.ensureCurrent();
    // Without a mutation the request carries no operation identifier, and nothing is left in the
    // journal to repeat.
    const Json answer = co_await post(*descriptor, std::move(*sent), scope, authority, {});
    scope.ensureCurrent();
    co_return EncryptedHttpClient::dataOf(answer);
}

Task<Json> ClientMutationSender::sendDurable(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                                             QString deviceId, RequestAuthority authority,
                                             ServiceCalls::AcceptAnswer accept, QString occasion) {
    const auto sent = std::make_shared<Json>(std::move(parameters));
    // May be the record of an earlier attempt; the request then goes out under that operation. The
    // parameters must not be moved before this has ended, since persistNow() reads them.
    const PersistedMutation mutation =
        co_await persist(descriptor, sent, scope, deviceId, authority, std::move(occasion));
    scope.ensureCurrent();
    if (mutation.key.isEmpty())
        throw StateError(QStringLiteral("persisted V3 client authority unavailable"));

    // Kept beyond the handler because C++ allows no co_await inside a catch block, and the record
    // has to be cleared before the failure goes on.
    std::exception_ptr refusal;
    Json answer;
    try {
        answer = co_await post(descriptor, std::move(*sent), scope, authority, mutation);
    } catch (const EncryptedHttpException& failure) {
        // Whatever else went wrong, the service may have carried it out: a repeat must find the record.
        if (!isRefusedForGood(descriptor, failure) &&
            !failure.settles(mutation.operationId, mutation.createdAt))
            throw;
        refusal = std::current_exception();
    }
    scope.ensureCurrent();
    if (refusal) {
        // With the record gone, the next attempt becomes a new operation instead of meeting the
        // same refusal again.
        co_await clearResolvedMutation(mutation);
        scope.ensureCurrent();
        std::rethrow_exception(refusal);
    }
    Json data = EncryptedHttpClient::dataOf(answer);
    // Before the record is cleared: if the caller fails to take the answer in, the record is still
    // there and a repeat goes out as the same operation.
    if (accept)
        co_await accept(data);
    scope.ensureCurrent();
    co_await clearResolvedMutation(mutation);
    if (descriptor.action == "user.change_pwd") // an earlier one, made again, is another change by now
        co_await forgetAll(mutation);
    scope.ensureCurrent();
    co_return data;
}

// Records a change without sending it. It takes the same way as sendDurable(), so sending an equal
// request later finds this record and its operation identifier.
Task<PersistedMutation>
ClientMutationSender::persistOrReuseMutation(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                                             QString deviceId, RequestAuthority authority, QString occasion) {
    return persist(descriptor, std::make_shared<const Json>(std::move(parameters)), scope, deviceId,
                   authority, std::move(occasion));
}

Task<PersistedMutation> ClientMutationSender::persist(ActionDescriptor descriptor, Parameters parameters,
                                                      RequestScope scope, QString deviceId,
                                                      RequestAuthority authority, QString occasion) {
    // Reading, cleaning up and writing the journal form one step, queued with those of forget(),
    // forgetAll() and leaveAccount(). The step may start later, so it copies what it needs and
    // checks the scope again. persistNow() takes its arguments by value and does not depend on the
    // lambda that started it.
    return m_journalSteps.add([=, this] {
        scope.ensureCurrent();
        return persistNow(descriptor, parameters, scope, deviceId, authority, occasion);
    });
}

Task<PersistedMutation> ClientMutationSender::persistNow(ActionDescriptor descriptor, Parameters parameters,
                                                         RequestScope scope, QString deviceId,
                                                         RequestAuthority authority, QString occasion) {
    if (!descriptor.isDurable())
        throw StateError(QStringLiteral("non-durable action does not take a receipt"));
    // Parameters of long actions are not kept. Such a record can only be recognised by its
    // fingerprint, and a repeat needs the caller to bring the parameters again.
    PersistedMutation mutation{.airportId = scope.airportId(),
                               .deviceId = deviceId,
                               .accountOwner = authority.accountOwner,
                               .action = nameOf(descriptor),
                               .parameters = descriptor.isLong() ? std::nullopt : std::optional(*parameters),
                               .occasion = std::move(occasion),
                               .isSessionBound = descriptor.requiresSession(),
                               .keyId = authority.key.id,
                               .key = authority.key.bytes,
                               .sessionToken = authority.sessionToken};
    // Copies the mutation before it has a creation time or an operation identifier. The
    // fingerprint cannot depend on either, so the same request made later gets the same one.
    const auto read = [mutation, parameters] {
        const QByteArray text = canonicalJsonBytes(*parameters);
        return std::pair(text.size(), mutation.requestFingerprint(text));
    };
    const auto [size, fingerprint] = descriptor.isLong() ? co_await onWorker(read) : read();
    checkSize(descriptor, size);
    mutation.fingerprint = fingerprint;
    mutation.createdAt = unixSeconds(m_services.clock.now());

    const DeviceScope device{mutation.airportId, deviceId};
    std::map<QString, Json> journal = co_await m_services.journal.readClientMutations(device);
    for (auto entry = journal.begin(); entry != journal.end();) {
        if (isOvertaken(*entry, mutation)) {
            // Removed from the journal first and from the local map after it, so that the search
            // and the count below see what is stored. erase() returns the next entry; the old
            // iterator is invalid by then.
            co_await m_services.journal.removeClientMutation(device, entry->first, entry->second);
            entry = journal.erase(entry);
        } else {
            ++entry;
        }
    }
    // Comes after the cleaning: an equal request that was too old is gone by now, and a new
    // operation takes its place.
    if (const auto stored = std::ranges::find(journal, mutation.fingerprint, fingerprintOf);
        stored != journal.end()) {
        // Equal fingerprints mean the same account, device and request.
        PersistedMutation known = PersistedMutation::fromJson(stored->second);
        // Compared again after parsing, so that a record which reads differently from its raw
        // member is never sent as this request.
        if (known.fingerprint != mutation.fingerprint)
            throw StateError(QStringLiteral("pending client mutation scope mismatch"));
        // Keeps its old operation identifier and creation time, by which the service can recognise
        // the repeat.
        co_return known;
    }
    // Only a new record needs room, so a full journal still lets a known change be repeated. With
    // 64 records one goes, and the new one makes it 64 again.
    if (journal.size() >= mostUnresolved) {
        const auto* outdated = findOutdated(journal, mutation.createdAt);
        if (!outdated)
            throw StateError(QStringLiteral("too many unresolved client mutations"));
        co_await m_services.journal.removeClientMutation(device, outdated->first, outdated->second);
    }
    // A clock before 1970 gives zero or less. Nothing has been written for this change yet.
    if (mutation.createdAt < 1)
        throw StateError(QStringLiteral("invalid operation creation time"));
    mutation.operationId = randomUuid(m_services.random);
    mutation.validate();
    // What counts is the record that comes back, not the one handed in: if one was there already,
    // its operation identifier has to be used.
    PersistedMutation stored =
        PersistedMutation::fromJson(co_await m_services.journal.persistClientMutationIfAbsent(
            device, mutation.fingerprint, mutation.toJson()));
    if (stored.fingerprint != mutation.fingerprint)
        throw StateError(QStringLiteral("persisted client mutation request conflict"));
    co_return stored;
}

Task<> ClientMutationSender::clearResolvedMutation(PersistedMutation mutation) {
    const DeviceScope device{mutation.airportId, mutation.deviceId};
    const std::map<QString, Json> journal = co_await m_services.journal.readClientMutations(device);
    const auto stored = std::ranges::find(journal, mutation.fingerprint, fingerprintOf);
    // The same request may have been recorded anew under another operation meanwhile, and that
    // record must stay. The stored name is used for removing, as it need not be the fingerprint.
    if (stored != journal.end() && textOf(member(stored->second, "operation_id")) == mutation.operationId)
        co_await m_services.journal.removeClientMutation(device, stored->first, stored->second);
}

Task<DeviceScope> ClientMutationSender::deviceScope() {
    // For calls that bring no request scope: takes the airport in effect when the call starts.
    const QString airportId = m_services.airport.effectiveAirportId();
    co_return DeviceScope{airportId, co_await m_services.deviceId()};
}

Task<bool> ClientMutationSender::isUnresolved(QString action, Json parameters) {
    const std::map<QString, Json> journal =
        co_await m_services.journal.readClientMutations(co_await deviceScope());
    const QByteArray wanted = canonicalJsonBytes(parameters);
    const std::int64_t now = unixSeconds(m_services.clock.now());
    co_return std::ranges::any_of(journal, [&](const auto& entry) {
        // A record past its limit does not count, since persistNow() would replace it with a new
        // operation instead of repeating it.
        return isOf(entry.second, action, wanted) && !isTooOldToRepeat(entry.second, now);
    });
}

Task<> ClientMutationSender::forget(QString action, Json parameters) {
    const DeviceScope device = co_await deviceScope();
    const QByteArray wanted = canonicalJsonBytes(parameters);
    co_await m_journalSteps.add([this, device, action, wanted] {
        // The function given to revise() returns true for records that stay. Every match goes,
        // whatever its age or occasion.
        return m_services.journal.revise(
            device, [action, wanted](const Json& record) { return !isOf(record, action, wanted); });
    });
}

Task<> ClientMutationSender::forgetAll(PersistedMutation mutation) {
    const DeviceScope device{mutation.airportId, mutation.deviceId};
    co_await m_journalSteps.add([this, device, action = mutation.action] {
        // Drops each record of this action on the device, whatever its parameters are.
        return m_services.journal.revise(
            device, [action](const Json& record) { return textOf(member(record, "action")) != action; });
    });
}

Task<> ClientMutationSender::leaveAccount() {
    const DeviceScope device = co_await deviceScope();
    co_await m_journalSteps.add([this, device] {
        return m_services.journal.revise(device, [](Json& record) {
            // The change itself is kept, but the session that made it is over. The mark makes
            // post() use the session of whoever repeats it. A record without the flag is left as
            // it is.
            if (boolOf(member(record, "session_bound")) == true)
                record["authority_session_token"] = unknownSession.data();
            const ActionDescriptor* action = descriptorOf(record);
            // Identity actions go with the account. Records whose action is unknown stay, as
            // nothing tells that they may be dropped.
            return !action || !action->isOfIdentity;
        });
    });
}

Task<Json> ClientMutationSender::post(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                                      RequestAuthority authority, std::optional<PersistedMutation> mutation) {
    const QString action = nameOf(descriptor);
    Json request = EncryptedHttpClient::requestFor(action, std::move(parameters));
    if (descriptor.tellsGeoCapabilities)
        request["geo_caps"] = m_services.geoCapabilities();
    QString token = authority.sessionToken;
    // An identity action is repeated with the key and the session it was recorded with, since the
    // current ones may already be others. All other actions use the current authority, also for an
    // old record.
    if (mutation && descriptor.isOfIdentity) {
        authority.key.id = mutation->keyId;
        authority.key.bytes = mutation->key;
        if (!mutation->sessionToken.isEmpty() && mutation->sessionToken != unknownSession)
            token = mutation->sessionToken;
    }
    // Without a session the member is sent as null and not left out.
    request["s"] = token.isEmpty() ? Json() : Json(token);
    // The time of this attempt, new on each repeat, unlike the creation time in the header below.
    request["t"] = unixSeconds(m_services.clock.now());
    HttpHeaders headers;
    if (mutation) {
        request["o"] = mutation->operation();
        // Both values come from the record, so they are the same on every repeat, even after a
        // restart of the client.
        headers = {{QStringLiteral("idempotency-key"), mutation->operationId},
                   {QStringLiteral("x-client-operation-created-at"), QString::number(mutation->createdAt)}};
    }
    const ProviderSelection::AnswerCheck check = co_await m_services.selection.answerCheck(action);
    // What changes something goes out once, also where the contract does not have it kept.
    const bool isRepeatable = !descriptor.isDurable() && !actionDescriptor(descriptor.action)->isDurable();
    // The key belongs to the record for a recorded identity action and to the current authority
    // otherwise. A failure passes through unchanged; sendDurable() decides what it means for the
    // record.
    co_return co_await m_services.client.query(
        EncryptedHttpClient::Call{.path = QString::fromLatin1(descriptor.path()),
                                  .request = std::move(request),
                                  .scope = scope,
                                  .headers = std::move(headers),
                                  .isRepeatable = isRepeatable,
                                  .key = authority.key,
                                  .check = check});
}

} // namespace vossik
