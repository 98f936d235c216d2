#include "nodes/entry_pool.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/product_settings.h"
#include "foundation/redaction.h"
#include "identity/account_identifier.h"
#include "proxy_config/outbound_list.h"

#include <QHostAddress>
#include <algorithm>

namespace vossik {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::system_clock;

constexpr qsizetype largestSnapshot = 33'558'528;
constexpr std::size_t mostSamples = 64;

QString filled(const Json& settings, const char* name) {
    return readOptionalText(member(settings, name)).value_or(QString());
}

// The name that an address of the node was found by, since a tunnel dials addresses.
QString nameOfServer(const ServerNode& node) {
    const QString name = filled(node.settings(), "originalServer");
    return name.isEmpty() ? node.server() : name;
}

QString originHost(const ServerNode& node) {
    const QString host = filled(node.settings(), "entry_pool_origin_host");
    return host.isEmpty() ? nameOfServer(node) : host;
}

std::int64_t originPort(const ServerNode& node) {
    return asInt(member(node.settings(), "entry_pool_origin_port")).value_or(node.port());
}

std::int64_t portOf(const EntryMember& member, const ServerNode& node) {
    return member.port != 0 ? member.port : originPort(node);
}

QString endpointOf(const EntryMember& member, const ServerNode& node) {
    return member.address + u':' + QString::number(portOf(member, node));
}

struct FailureClass {
    QString stage;
    QString reason;
    QString scope; // "local" says nothing about the entry

    Json toJson() const { return {{"stage", stage}, {"reason", reason}, {"scope", scope}}; }
};

FailureClass classifyConnectFailure(const QString& error) {
    const QString text = error.toLower();
    const auto has = [&text](std::initializer_list<QStringView> parts) {
        return std::ranges::any_of(parts, [&text](QStringView part) { return text.contains(part); });
    };
    const auto local = [](const char16_t* stage, const char16_t* reason) {
        return FailureClass{QString::fromUtf16(stage), QString::fromUtf16(reason), QStringLiteral("local")};
    };
    const auto path = [](const char16_t* stage, const char16_t* reason, const char16_t* scope = u"path") {
        return FailureClass{QString::fromUtf16(stage), QString::fromUtf16(reason), QString::fromUtf16(scope)};
    };
    if (has({u"vpn_not_established_after_core_start"}))
        return local(u"local_setup", u"vpn_establishment_timeout");
    if (has({u"vpn_permission_denied", u"requires administrator", u"administrator privileges"}))
        return local(u"local_setup", u"permission_denied");
    if (has({u"local proxy port already in use", u"address already in use"}))
        return local(u"local_setup", u"port_in_use");
    if (has({u"failed to load ormic core", u"failed to load rust core", u"runtime initialization failed",
             u"macos tun helper is", u"macos tun daemon start failed",
             u"macos tun daemon did not return a utun fd", u"local dns server failed to start",
             u"core build does not expose vlk_"}) ||
        (has({u"wintun"}) && has({u"failed"})))
        return local(u"local_setup", u"runtime_unavailable");
    if (has({u"config_invalid", u"invalid config", u"node_config_generation_failed"}))
        return local(u"build", u"config_invalid");
    if (has({u"failed to resolve", u"dns resolution failed"}))
        return path(u"resolve", u"dns_failed", u"unknown");
    if (has({u"connection refused"}))
        return path(u"dial", u"connection_refused");
    if (has({u"network is unreachable", u"no route to host"}))
        return path(u"dial", u"network_unreachable");
    if (has({u"certificate"}) && has({u"invalid", u"expired", u"verify"}))
        return path(u"tls_handshake", u"certificate_rejected");
    if (has({u"handshake"}) && has({u"failed", u"error"}))
        return path(u"handshake", u"handshake_failed");
    return path(u"connect", has({u"timed out", u"timeout"}) ? u"timeout" : u"unclassified", u"unknown");
}

FailureClass classify(const EntryFailure& failure) {
    const QString local = QStringLiteral("local");
    if (failure.kind == QStringLiteral("connect_failed"))
        return classifyConnectFailure(failure.error.value_or(QString()));
    if (failure.kind != QStringLiteral("liveness_probe_failed")) // the core itself, or its tunnel
        return {QStringLiteral("local_runtime"), failure.kind, local};
    if (!failure.probe)
        return {QStringLiteral("liveness"), failure.kind, QStringLiteral("unknown")};
    const QString stage = failure.probe->stage.value_or(QStringLiteral("unknown"));
    return {stage, failure.probe->reason.value_or(failure.kind),
            stage == QStringLiteral("build") ? local : QStringLiteral("path")};
}

} // namespace

QString listedEndpointOf(const ServerNode& node) {
    return QStringLiteral("%1:%2").arg(originHost(node)).arg(originPort(node));
}

ServerNode atOrigin(const ServerNode& node) {
    if (filled(node.settings(), "entry_pool_origin_host").isEmpty())
        return node;
    ServerNodeFields fields = node.fields();
    fields.server = originHost(node);
    fields.port = originPort(node);
    for (const char* name : {"entry_pool_origin_host", "entry_pool_origin_port", "originalServer",
                             "_desktop_tun_resolved_bypass_ips"})
        fields.settings.erase(name);
    if (const Json* endpoint = member(fields.settings, "endpoint"); endpoint && endpoint->is_object()) {
        Json own = *endpoint;
        // A name stands in "domain".
        if (QHostAddress(fields.server).isNull())
            own.erase("ip");
        else
            own["ip"] = fields.server;
        own["port"] = fields.port;
        fields.settings["endpoint"] = std::move(own);
    }
    return node.withFields(std::move(fields));
}

ServerNode atEntry(const ServerNode& node, const EntryMember& entry) {
    const ServerNode origin = atOrigin(node);
    const QString host = originHost(origin);
    const std::int64_t port = portOf(entry, origin);
    ServerNodeFields fields = origin.fields();
    Json& settings = fields.settings;
    if (filled(settings, "sni").isEmpty())
        settings["sni"] = impliedServerName(origin, host); // not always the address
    const QString transport =
        asText(firstMember(settings, {"network"})).value_or(origin.network().value_or(QString())).toLower();
    const bool namesHost = QStringList{QStringLiteral("ws"), QStringLiteral("h2"), QStringLiteral("xhttp"),
                                       QStringLiteral("splithttp")}
                               .contains(transport);
    if (namesHost && filled(settings, "host").isEmpty())
        settings["host"] = host;
    settings.erase("originalServer"); // of the address before
    settings.erase("_desktop_tun_resolved_bypass_ips");
    settings["server"] = entry.address;
    settings["entry_pool_origin_port"] = origin.port();
    settings["entry_pool_origin_host"] = host;
    if (const Json* endpoint = member(settings, "endpoint");
        endpoint && endpoint->is_object() && origin.type().toLower() == QStringLiteral("tarrick")) {
        Json dialled = *endpoint;
        dialled["ip"] = entry.address;
        dialled["port"] = port;
        if (filled(dialled, "domain").isEmpty() && QHostAddress(host).isNull())
            dialled["domain"] = host;
        settings["endpoint"] = std::move(dialled);
    }
    fields.server = entry.address;
    fields.port = port;
    return origin.withFields(std::move(fields));
}

EntryPool::EntryPool(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_health(m_services.clock) {}

// --- Whose list it is ---

void EntryPool::followAccount() {
    const QString account = accountScopeOf(m_services.accountId());
    const QString scope =
        account.isEmpty() ? QString() : jsonText({m_services.airport.effectiveAirportId(), account});
    if (scope != m_scope || m_session != m_services.session.current()) {
        reset();
        m_scope = scope;
        m_session = m_services.session.current();
    }
    if (m_manifest && serviceSelection() && !isAllowed("entry.pool") && !isAllowed("entry.pool.page")) {
        reset();
        m_isLoaded = true;
        forgetStored().ignoreFailure();
    }
}

void EntryPool::reset() {
    ++m_run;
    m_isLoaded = false;
    m_manifest.reset();
    m_health.clear();
    m_pages.clear();
    m_samples.clear();
    m_engagements.clear();
    m_loading.forget();
    m_refreshing.forget();
}

Task<> EntryPool::leaveAccount() {
    reset();
    m_scope.clear();
    m_timer.cancel();
    co_await forgetStored();
}

Task<> EntryPool::forgetStored() {
    return m_storing.add([this] { return m_services.storage.remove(storedNames::entryPoolSnapshot); });
}

bool EntryPool::isCurrent(std::uint64_t run) {
    followAccount();
    return run == m_run && !m_scope.isEmpty();
}

// None before the service has told what it offers.
const Json* EntryPool::serviceSelection() const {
    const std::optional<AirportProfile>& profile = m_services.airport.current();
    return profile && profile->providerApiSelection ? &*profile->providerApiSelection : nullptr;
}

bool EntryPool::isAllowed(const char* action) const {
    const Json* const selection = serviceSelection();
    const Json* const actions = selection ? member(*selection, "authenticated_read_actions") : nullptr;
    return actions && actions->is_array() && std::ranges::find(*actions, Json(action)) != actions->end();
}

// --- The list ---

Task<> EntryPool::ensureLoaded() {
    followAccount();
    if (m_isLoaded || m_scope.isEmpty())
        co_return;
    co_await m_loading.run([this] { return load(); });
    followAccount();
}

Task<> EntryPool::load() {
    const std::uint64_t run = m_run;
    try {
        const std::optional<QString> text = co_await m_storing.add(
            [this] { return m_services.storage.read(storedNames::entryPoolSnapshot); });
        if (!isCurrent(run))
            co_return;
        m_isLoaded = true;
        const std::optional<Json> record = text ? parseJson(*text) : std::nullopt;
        if (!record || textOf(member(*record, "scope")) != m_scope || !member(*record, "snapshot"))
            co_return;
        const Json& snapshot = *member(*record, "snapshot");
        const system_clock::time_point fetchedAt{
            milliseconds(asInt(member(snapshot, "fetched_at")).value_or(0))};
        std::optional<EntryManifest> manifest = EntryManifest::parse(snapshot, fetchedAt, true);
        if (manifest && m_services.clock.now() - fetchedAt <= 7 * 24h) {
            log(QStringLiteral("restored %1 pools / %2 hosts from cache")
                    .arg(manifest->pools.size())
                    .arg(manifest->hosts.size()));
            install(std::move(*manifest), false);
            co_return;
        }
        if (manifest)
            log(QStringLiteral("cached candidate set expired (older than 7d) — discarded"));
        co_await forgetStored();
    } catch (const std::exception&) {
        log(QStringLiteral("cache restore failed: ") + redactSensitiveText(std::current_exception()));
    }
}

void EntryPool::install(EntryManifest manifest, bool isReprobe) {
    m_health.apply(manifest);
    if (isReprobe)
        m_health.probeSoon();
    m_manifest = std::move(manifest);
}

Task<> EntryPool::store(std::uint64_t run) {
    try {
        const QString text = co_await onWorker([scope = m_scope, manifest = *m_manifest] {
            const QByteArray record = jsonBytes({{"scope", scope}, {"snapshot", manifest.toJson()}});
            if (record.size() > largestSnapshot)
                throw StateError(QStringLiteral("entry cache exceeds aggregate budget"));
            return QString::fromUtf8(record);
        });
        co_await m_storing.add([this, run, text] {
            return isCurrent(run) ? m_services.storage.write(storedNames::entryPoolSnapshot, text)
                                  : afterOthers();
        });
    } catch (const std::exception&) {
        log(QStringLiteral("cache operation failed: ") + redactSensitiveText(std::current_exception()));
    }
}

void EntryPool::noteVersion(const QString& version) {
    followAccount();
    if (!m_scope.isEmpty() && (!m_manifest || m_manifest->version != version))
        refresh(QStringLiteral("version-header")).detach();
}

void EntryPool::setVisible(bool isVisible) {
    if (std::exchange(m_isVisible, isVisible) == isVisible || !isVisible)
        return;
    m_health.probeSoon();
    refresh(QStringLiteral("foreground")).detach();
}

Task<> EntryPool::refresh(QString reason) {
    if (const std::optional<Task<>> running = m_refreshing.running()) {
        co_await running->end();
        if (reason != QStringLiteral("subscription"))
            co_return;
    }
    co_await m_refreshing.run([this, reason] { return download(reason); });
}

Task<> EntryPool::download(QString reason) {
    co_await ensureLoaded();
    const std::uint64_t run = m_run;
    if (!isCurrent(run))
        co_return;
    // From the first one on, for as long as this account is signed in.
    if (!m_timer.isActive())
        m_timer = m_services.clock.every(10min, [this] {
            if (m_isVisible)
                refresh(QStringLiteral("timer")).detach();
        });
    co_await sendSamples();
    const bool isPaged = isAllowed("entry.pool.page");
    if (!isCurrent(run) || (!isPaged && !isAllowed("entry.pool")))
        co_return;
    const bool isFresh = reason == QStringLiteral("subscription");
    Json answer;
    try {
        if (isPaged)
            answer = co_await m_pages.download(
                isFresh, [this, run] { return isCurrent(run) && isAllowed("entry.pool.page"); },
                [this](Json parameters) {
                    return m_services.calls.request(QStringLiteral("entry.pool.page"), std::move(parameters));
                });
        else
            answer = co_await m_services.calls.request(
                QStringLiteral("entry.pool"),
                {{"known_version", isFresh || !m_manifest ? QString() : m_manifest->version}});
    } catch (const std::exception&) {
        log(QStringLiteral("refresh(%1) failed: %2")
                .arg(reason, redactSensitiveText(std::current_exception())));
        co_return;
    }
    if (!isCurrent(run))
        co_return;
    const bool isReprobe = boolOf(member(answer, "reprobe")).value_or(false);
    const system_clock::time_point now = m_services.clock.now();
    if (boolOf(member(answer, "unchanged")).value_or(false)) {
        if (!m_manifest || asText(member(answer, "version")) != m_manifest->version)
            co_return;
        EntryManifest same = *m_manifest;
        same.fetchedAt = now;
        same.policy = EntryProbePolicy::parse(member(answer, "probe")).value_or(same.policy);
        install(std::move(same), isReprobe);
    } else {
        std::optional<EntryManifest> manifest = EntryManifest::parse(answer, now, isPaged);
        if (!manifest) {
            m_services.journal(QStringLiteral("entry-pool"),
                               QStringLiteral("unparseable entry.pool payload (reason=%1)").arg(reason));
            co_return;
        }
        const bool isNew = !m_manifest || m_manifest->version != manifest->version;
        log(QStringLiteral("candidate set %1 reason=%2 pools=%3 hosts=%4 truncated=%5")
                .arg(isNew ? QStringLiteral("updated") : QStringLiteral("reloaded"), reason)
                .arg(manifest->pools.size())
                .arg(manifest->hosts.size())
                .arg(jsonText(manifest->isTruncated)));
        install(std::move(*manifest), isReprobe);
    }
    co_await store(run);
}

Task<> EntryPool::sendSamples() {
    if (m_samples.empty())
        co_return;
    Json samples = Json::array();
    for (Json& sample : std::exchange(m_samples, {}))
        samples.push_back(std::move(sample));
    const std::size_t count = samples.size();
    const std::uint64_t run = m_run;
    try {
        const Json answer = co_await m_services.calls.request(QStringLiteral("entry.probe"),
                                                              {{"samples", std::move(samples)}});
        const QString version = readOptionalText(member(answer, "pool_version")).value_or(QString());
        if (isCurrent(run) && !version.isEmpty())
            noteVersion(version);
    } catch (const std::exception&) {
        log(QStringLiteral("probe report failed (%1 samples dropped): %2")
                .arg(count)
                .arg(redactSensitiveText(std::current_exception())));
    }
}

// --- The way to a node ---

std::optional<EntryPool::Place> EntryPool::find(const ServerNode& node) const {
    if (!m_manifest || m_services.clock.now() - m_manifest->fetchedAt > 7 * 24h)
        return std::nullopt;
    QString host = originHost(node).trimmed().toLower();
    if (host.startsWith(u'[') && host.endsWith(u']'))
        host = host.sliced(1, host.size() - 2).trimmed();
    const QString port = QString::number(originPort(node));
    const QString withPort =
        (host.contains(u':') ? QStringLiteral("[%1]:%2") : QStringLiteral("%1:%2")).arg(host, port);
    for (const QString& name : {withPort, host})
        if (const auto found = m_manifest->hosts.find(name); found != m_manifest->hosts.end())
            return Place{name, found->second};
    return std::nullopt;
}

Task<ServerNode> EntryPool::mapToEntry(ServerNode node) {
    co_await ensureLoaded();
    const std::optional<Place> place = find(node);
    if (!place)
        co_return atOrigin(node);
    const std::optional<EntryMember> entry = m_health.current(place->pool);
    if (!entry) {
        log(QStringLiteral("host=%1 pool=%2 all members failed — keeping the subscription address")
                .arg(place->host, place->pool));
        co_return atOrigin(node);
    }
    const QString endpoint = endpointOf(*entry, node);
    Engagement& engagement = m_engagements[place->pool];
    if (engagement.endpoint != endpoint)
        engagement = {endpoint, m_services.clock.steady()};
    log(QStringLiteral("host=%1 pool=%2 addr=%3 priority=%4 reason=%5")
            .arg(place->host, place->pool, entry->address)
            .arg(entry->priority)
            .arg(m_health.isDegraded(place->pool) ? QStringLiteral("degraded") : QStringLiteral("primary")));
    co_return atEntry(node, *entry);
}

Task<ServerNode> EntryPool::mapForProbe(ServerNode node) {
    co_await ensureLoaded();
    const std::optional<Place> place = find(node);
    const std::optional<EntryMember> entry = place ? m_health.current(place->pool) : std::nullopt;
    co_return entry ? atEntry(node, *entry) : node;
}

Task<bool> EntryPool::isMember(ServerNode node) {
    co_await ensureLoaded();
    co_return find(node) || !filled(node.settings(), "entry_pool_origin_host").isEmpty();
}

std::optional<EntryMember> EntryPool::dialledMember(const QString& pool, const ServerNode& node,
                                                    const ServerNode& dialled) {
    const QString address = nameOfServer(dialled);
    for (const EntryMember& entry : m_health.members(pool))
        if (entry.address == address && portOf(entry, node) == dialled.port())
            return entry;
    return std::nullopt;
}

void EntryPool::addSample(const Place& place, const ServerNode& node, const EntryMember& member,
                          Json result) {
    Json sample = {{"host", place.host},
                   {"pool_id", place.pool},
                   {"addr", member.address},
                   {"port", portOf(member, node)},
                   {"sampled_at", unixSeconds(m_services.clock.now())},
                   {"client_region", nullptr},
                   {"loss_ppm", nullptr}};
    sample.update(result);
    if (m_samples.size() == mostSamples)
        m_samples.pop_front();
    m_samples.push_back(std::move(sample));
}

void EntryPool::noteFailure(EntryFailure failure) {
    followAccount();
    const std::optional<Place> place = find(failure.node);
    if (!place)
        return;
    const FailureClass type = classify(failure);
    const bool isLocal = type.scope == QStringLiteral("local");
    // A connect that failed early does not tell what it dialled.
    const bool isKnown =
        failure.dialled || !filled(failure.node.settings(), "entry_pool_origin_host").isEmpty();
    const std::optional<EntryMember> blamed =
        isKnown ? dialledMember(place->pool, failure.node, failure.dialled.value_or(failure.node))
                : m_health.current(place->pool);
    if (!blamed) {
        // The node's own address has failed too, so none of them can be told from the others.
        if (!isLocal && !m_health.current(place->pool))
            m_health.forgetFailures(place->pool);
        return;
    }
    if (!isLocal) {
        m_health.markFailed(place->pool, *blamed);
        m_engagements.erase(place->pool);
    }
    Json diagnostic = type.toJson();
    diagnostic["client_version"] = product::version.toString();
    if (failure.coreVersion)
        diagnostic["core_version"] = *failure.coreVersion;
    diagnostic["mode"] = failure.tunnelMode;
    if (!failure.attemptId.isEmpty())
        diagnostic["attempt_id"] = failure.attemptId;
    if (failure.duration)
        diagnostic["elapsed_ms"] = failure.duration->count();
    addSample(*place, failure.node, *blamed,
              {{"success", false},
               {"rtt_ms", nullptr},
               {"error_code", isLocal ? QStringLiteral("config_invalid") : failure.kind},
               {"selected", true},
               {"diagnostic", std::move(diagnostic)}});
    if (isLocal)
        return;
    const std::optional<EntryMember> next = m_health.current(place->pool);
    log(QStringLiteral("entry failed pool=%1 addr=%2 next=%3")
            .arg(place->pool, blamed->address, next ? next->address : QStringLiteral("dns-fallback")));
}

void EntryPool::noteHealthy(const ServerNode& node, const ServerNode& dialled) {
    followAccount();
    const std::optional<Place> place = find(node);
    const std::optional<EntryMember> entry = place ? m_health.current(place->pool) : std::nullopt;
    if (!entry || dialledMember(place->pool, node, dialled) != entry)
        return;
    const QString endpoint = endpointOf(*entry, node);
    const std::chrono::nanoseconds now = m_services.clock.steady();
    Engagement& engagement = m_engagements[place->pool];
    if (engagement.endpoint != endpoint)
        engagement = {endpoint, now};
    if (engagement.isReported || now - engagement.since < 10min)
        return;
    engagement.isReported = true;
    addSample(*place, node, *entry,
              {{"success", true}, {"rtt_ms", nullptr}, {"error_code", nullptr}, {"selected", true}});
    log(QStringLiteral("engaged pool=%1 addr=%2 after %3 min")
            .arg(place->pool, entry->address)
            .arg((now - engagement.since) / 1min));
}

Task<std::optional<QString>> EntryPool::failBack(ServerNode node) {
    followAccount();
    const std::uint64_t run = m_run;
    const std::optional<Place> place = find(node);
    if (!place || !m_health.isProbeDue(place->pool))
        co_return std::nullopt;
    std::optional<EntryMember> promoted;
    for (const EntryMember& entry : m_health.better(place->pool)) {
        NodeLiveness result;
        try {
            const std::shared_ptr<const void> open = co_await m_services.openTunnel({entry.address});
            result = co_await m_services.probe(atEntry(node, entry));
        } catch (const std::exception&) {
            log(QStringLiteral("probe threw (treated inconclusive): ") +
                redactSensitiveText(std::current_exception()));
        }
        if (!isCurrent(run))
            co_return std::nullopt;
        const bool isConfiguration =
            result.stage == QStringLiteral("build") || result.reason == QStringLiteral("config");
        if (!result.isAlive && (!result.provesFailure() || isConfiguration))
            continue;
        Json sample = {{"success", result.isAlive},
                       {"rtt_ms", result.roundTripMs ? Json(*result.roundTripMs) : Json()},
                       {"error_code", result.isAlive || !result.reason ? Json() : Json(*result.reason)},
                       {"selected", false}};
        if (!result.isAlive)
            sample["diagnostic"] = {{"stage", result.stage.value_or(QStringLiteral("unknown"))},
                                    {"reason", result.reason.value_or(QStringLiteral("unclassified"))},
                                    {"scope", "path"},
                                    {"client_version", product::version.toString()}};
        addSample(*place, node, entry, std::move(sample));
        if (!result.isAlive)
            m_health.markFailed(place->pool, entry);
        else if (!promoted)
            promoted = m_health.noteAnswer(place->pool, entry);
    }
    m_health.waitLonger(place->pool);
    if (!promoted)
        co_return std::nullopt;
    log(QStringLiteral("failback pool=%1 addr=%2 priority=%3")
            .arg(place->pool, promoted->address)
            .arg(promoted->priority));
    co_return promoted->address;
}

void EntryPool::startAfresh() {
    m_health.forgetFailures();
    m_health.probeSoon();
}

} // namespace vossik
