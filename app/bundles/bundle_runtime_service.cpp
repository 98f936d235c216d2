#include "bundles/bundle_runtime_service.h"

namespace vossik {

using namespace std::chrono_literals;

QString KillSwitchEvent::text() const {
    return QStringLiteral("KillSwitchEvent(engaged=%1, switchId=%2)")
        .arg(isEngaged ? QStringLiteral("true") : QStringLiteral("false"),
             policy ? policy->switchId : QStringLiteral("null"));
}

BundleRuntimeService::BundleRuntimeService(Services services)
    : m_services(std::move(services)) {}

// --- The core's status ---

void BundleRuntimeService::startPeriodicPoll() {
    if (m_poll.isActive())
        return;
    refreshStatus();
    m_poll = m_services.clock.every(1s, [this] { refreshStatus(); });
    log(QStringLiteral("periodic poll started (interval=1000ms)"));
}

const BundleRuntimeStatus& BundleRuntimeService::refreshStatus() {
    applyStatus(readStatus().value_or(BundleRuntimeStatus()));
    return m_status.value();
}

// None when the core tells something that cannot be read.
std::optional<BundleRuntimeStatus> BundleRuntimeService::readStatus() {
    const std::optional<Json> status =
        m_services.core.bundleRuntimeCapability() ? m_services.core.bundleStatus() : std::nullopt;
    if (!status)
        return BundleRuntimeStatus();
    try {
        return parseBundleRuntimeStatus(*status, m_services.log);
    } catch (const Error& error) {
        log(QStringLiteral("status parse error: %1 — degrading to notRunning (kill-switch state held)")
                .arg(error.text()));
    }
    return std::nullopt;
}

// The only place where the switch changes.
void BundleRuntimeService::applyStatus(BundleRuntimeStatus status, bool mayRelease) {
    const BundleRuntimeStatus held = m_status.value();
    const QString node = onlyStoppedNode();
    const bool isHeldHere = held.killSwitchEngaged && !status.killSwitchEngaged && !mayRelease &&
                            (node.isEmpty() || node == m_nodeId);
    // A switch without a name could never be cleared.
    const bool isNamed = status.killSwitchPolicy && status.killSwitchPolicy->owner();
    if (isHeldHere || (held.killSwitchEngaged && status.killSwitchEngaged && !isNamed))
        status.killSwitchPolicy = held.killSwitchPolicy;
    status.killSwitchEngaged |= isHeldHere;
    if (!status.killSwitchEngaged)
        m_remoteClearNeedsNewerCore = false;
    m_status.set(status);
    logNewPolicies(held.protocolTemplates, status.protocolTemplates);
    logNewPolicies(held.packetTemplates, status.packetTemplates);
    logNewPolicies(held.flowPersonas, status.flowPersonas);
    logNewPolicies(held.scenarioPolicies, status.scenarioPolicies);
    if (status.killSwitchEngaged == held.killSwitchEngaged)
        return;

    const KillSwitchEvent event{status.killSwitchEngaged, status.killSwitchPolicy};
    log(QStringLiteral("kill-switch transition: ") + event.text());
    m_killSwitch.emit(event);
    if (event.isEngaged && m_suppression.expired())
        endConnection().detach();
}

template <class Policy>
void BundleRuntimeService::logNewPolicies(const ActivePolicies<Policy>& former,
                                          const ActivePolicies<Policy>& present) const {
    for (const Policy& policy : present.value_or(QList<Policy>()))
        if (!former || !former->contains(policy))
            log(QStringLiteral("active now: ") + policy.text());
}

Task<> BundleRuntimeService::endConnection() {
    co_await afterOthers();
    if (!m_suppression.expired())
        co_return;
    try {
        co_await m_services.disconnectHandler();
        log(QStringLiteral("disconnect handler returned"));
    } catch (const std::exception&) {
        log(QStringLiteral("disconnect handler threw: ") + errorText(std::current_exception()));
    }
}

std::shared_ptr<const void> BundleRuntimeService::suppressDisconnect() {
    std::shared_ptr<const void> suppression = m_suppression.lock();
    if (!suppression)
        m_suppression = suppression = std::make_shared<char>();
    return suppression;
}

// --- What the core is told ---

int BundleRuntimeService::updateClientIdentity(const ClientIdentity& changes) {
    m_authAccountHash = changes.authAccountHash.value_or(m_authAccountHash);
    m_airportId = changes.airportId.value_or(m_airportId);
    m_nodeId = changes.nodeId.value_or(m_nodeId);
    Json identity = Json::object();
    for (const auto& [name, value] : {std::pair("auth_account_hash", m_authAccountHash),
                                      {"airport_id", m_airportId},
                                      {"node_id", m_nodeId}})
        if (!value.isEmpty())
            identity[name] = value;
    const int code = m_services.core.bundleSetClientIdentity(identity);
    if (code != 0 && code != unsupportedByCore)
        log(QStringLiteral("updateClientIdentity rc=%1 — kill_switch@1 scope match may behave incorrectly")
                .arg(code));
    if (changes.nodeId) // the core judges each node anew
        refreshStatus();
    return code;
}

void BundleRuntimeService::forgetClient() {
    m_services.core.bundleSetSessionKey({});
    updateClientIdentity({QString(), QString(), QString()});
}

Task<int> BundleRuntimeService::loadMany(Json envelopes) {
    co_await installSessionKey(); // without it they hold until the core ends
    const int code = co_await m_services.core.loadMany(std::move(envelopes));
    refreshStatus();
    co_return code;
}

Task<int> BundleRuntimeService::activate(QString bundleId) {
    const int code = co_await m_services.core.activate(std::move(bundleId));
    refreshStatus();
    co_return code;
}

Task<bool> BundleRuntimeService::installSessionKey() {
    QString key;
    try {
        key = co_await m_services.sessionKeyHexProvider();
    } catch (const std::exception&) {
        log(QStringLiteral("session-key provider threw: %1 — LKG device key NOT installed this cycle")
                .arg(errorText(std::current_exception())));
        co_return false;
    }
    const int code = m_services.core.bundleSetSessionKey(key);
    if (code == -1)
        log(QStringLiteral("setSessionKey rc=-1 last_error=%1 — LKG persistence may be skipped "
                           "(device_key_unavailable)")
                .arg(m_services.core.lastError()));
    co_return code == 0;
}

Task<bool> BundleRuntimeService::recoverBundleSession() {
    if (!co_await installSessionKey() || updateClientIdentity({}) != 0)
        co_return false;
    refreshStatus();
    co_return true;
}

// --- The kill switch ---

std::optional<KillSwitchOwner> BundleRuntimeService::currentKillSwitchOwner() const {
    const BundleRuntimeStatus& status = m_status.value();
    return status.killSwitchEngaged && status.killSwitchPolicy ? status.killSwitchPolicy->owner()
                                                               : std::nullopt;
}

QString BundleRuntimeService::onlyStoppedNode() const {
    const std::optional<KillSwitchOwner> held = currentKillSwitchOwner();
    return held ? held->onlyNode() : QString();
}

BundleRuntimeService::Clearing BundleRuntimeService::clearRemoteKillSwitch(const KillSwitchOwner& owner) {
    constexpr QStringView marker = u"remote_kill_switch_owner:";
    Clearing result{m_services.core.bundleClearRemoteKillSwitch(owner.switchId, owner.sequence)};
    if (result.code == 1)
        if (const QString error = m_services.core.lastError(); error.startsWith(marker))
            if (const std::optional<Json> other = parseJson(QStringView(error).sliced(marker.size())))
                result.other = KillSwitchOwner::fromJson(*other);
    const std::optional<KillSwitchOwner> held = currentKillSwitchOwner();
    applyStatus(readStatus().value_or(BundleRuntimeStatus()),
                result.code == 0 && held && held->isSameSwitch(owner));
    if (result.code == 0)
        m_remoteClearNeedsNewerCore = false;
    return result;
}

void BundleRuntimeService::applyJournaledKillSwitch(const Json& envelope) {
    const Json* const payload = member(envelope, "payload");
    Json policy = payload ? *payload : Json::object();
    policy["sequence"] = numberOf(member(envelope, "sequence")).value_or(0);
    applyStatus(parseBundleRuntimeStatus({{"kill_switch_engaged", true}, {"kill_switch_policy", policy}},
                                         m_services.log));
}

void BundleRuntimeService::acknowledgeRemoteClear(const KillSwitchOwner& owner) {
    if (const std::optional<KillSwitchOwner> held = currentKillSwitchOwner();
        held && held->isSameSwitch(owner))
        release();
}

void BundleRuntimeService::releaseKillSwitchForScopeChange() {
    if (isKillSwitchEngaged())
        release();
}

void BundleRuntimeService::releaseUnlessReported() {
    if (const std::optional<BundleRuntimeStatus> status = readStatus())
        applyStatus(*status, true);
}

void BundleRuntimeService::release() {
    applyStatus({}, true);
}

void BundleRuntimeService::markRemoteClearNeedsNewerCore() {
    if (!isKillSwitchEngaged() || std::exchange(m_remoteClearNeedsNewerCore, true))
        return;
    m_killSwitch.emit({true, m_status.value().killSwitchPolicy});
}

} // namespace vossik
