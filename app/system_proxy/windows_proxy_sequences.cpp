/*
 * Takes stock of the Windows proxy settings, points them at our proxy and checks later whether
 * they still do. captureSettings records the state before together with what will be set, and
 * apply writes that to the registry values, the network and then the named connections. What apply
 * has set is kept in m_applied, which verifyApplied, isChanged, observe and leadsElsewhere compare
 * with. While that list is empty, observe answers unknown, and isChanged and leadsElsewhere answer
 * false.
 */
#include "system_proxy/windows_proxy_sequences.h"

#include "base/text.h"
#include "system_proxy/proxy_rules.h"

namespace vossik {

using namespace std::chrono_literals;
using Config = WinInetConnectionConfig;
using enum InternetSetting;

namespace {

// The order in which they are written, in both directions: the switch comes last.
constexpr InternetSetting writeOrder[] = {AutoConfigURL, AutoDetect, ProxyServer, ProxyOverride, ProxyEnable};

} // namespace

// The addresses come from a function that is called at each use, so they are those of the moment
// and not of construction.
WindowsProxySequences::WindowsProxySequences(WindowsSystemProxy& proxy, DesktopProxyRecords& records,
                                             Clock& clock, std::function<QStringList()> apiUrls, LogLine log)
    : m_proxy(proxy)
    , m_records(records)
    , m_clock(clock)
    , m_apiUrls(std::move(apiUrls))
    , m_log(std::move(log)) {}

Task<WindowsProxySequences::Connections> WindowsProxySequences::readAllConnections() {
    Connections connections;
    // The network is read outside the try: without it there is nothing to work with, and the error
    // goes to the caller. Failures with named entries only mark the result as incomplete.
    connections.configs += co_await m_proxy.readConnection(std::nullopt);
    QStringList names;
    try {
        names = co_await m_proxy.listEntryNames();
    } catch (const std::exception&) {
        connections.isIncomplete = true;
    }
    for (const QString& name : names) {
        try {
            connections.configs += co_await m_proxy.readConnection(name);
        } catch (const std::exception&) {
            connections.isIncomplete = true;
        }
    }
    co_return connections;
}

Task<InternetSettingsSnapshot> WindowsProxySequences::captureSettings(LocalPorts ports) {
    InternetSettingsSnapshot snapshot;
    snapshot.values = co_await m_proxy.registry().readValues();
    Connections connections = co_await readAllConnections();
    snapshot.connections = std::move(connections.configs);
    snapshot.isIncomplete = connections.isIncomplete;
    // Computed at capture time and kept, so that a restore compares with what was really meant to
    // be set, even if the ports or addresses differ by then.
    for (const Config& config : snapshot.connections)
        snapshot.applied += snapshot.appliedConnectionFor(config, ports, m_apiUrls());
    co_return snapshot;
}

Task<> WindowsProxySequences::apply(InternetSettingsSnapshot snapshot, LocalPorts ports) {
    // Where all of it is ours already, a write that is cut off leaves nothing half set.
    const bool isSet = co_await observe() == SystemProxyState::healthy;
    m_applied.clear();
    for (const Config& saved : snapshot.connections) {
        const Config* applied = findConnection(snapshot.applied, saved.connection);
        m_applied += applied ? *applied : snapshot.appliedConnectionFor(saved, ports, m_apiUrls());
    }
    // Relies on the snapshot holding the network, which readAllConnections puts in first.
    const Config network = *findConnection(m_applied, std::nullopt);
    bool isPartial = snapshot.isIncomplete;

    // The marks tell a later restore how far this run got, so each is stored before the writes it
    // stands for.
    if (!isSet)
        co_await m_records.mark(InterruptedWrite::values);
    // If this throws, apply ends here, before any connection is written.
    co_await writeValues(network.bypass, network.server);
    if (!isSet)
        co_await m_records.mark(InterruptedWrite::connection);
    QString failure;
    try {
        co_await m_proxy.applyConnection(network);
    } catch (const std::exception&) {
        failure = errorText(std::current_exception());
    }
    // Not fatal yet: the values are already written, and verifyApplied decides at the end whether
    // the network is as wanted. The handling stands outside the catch because co_await is not
    // allowed inside one.
    if (!failure.isEmpty()) {
        m_log(QStringLiteral(
                  "[OrmicCore] WinInet per-connection apply failed (retaining Core; verify will report "
                  "degradation): ") +
              failure);
        co_await refreshIgnoringFailure();
    }
    co_await m_records.mark(InterruptedWrite::none);

    // Goes over a copy, because failed entries are removed from the list within the loop.
    for (const Config& applied : QList(m_applied)) {
        if (!applied.connection)
            continue;
        try {
            co_await m_proxy.applyConnectionVerified(applied);
        } catch (const std::exception&) {
            isPartial = true;
            // Without this, verifyApplied would fail the whole apply over an entry that is already
            // known to be wrong.
            m_applied.removeIf([&](const Config& config) { return config.connection == applied.connection; });
        }
    }
    // A mismatch here throws first, so a partial result is reported only when all that is left in
    // the list has been confirmed.
    co_await verifyApplied();
    if (isPartial)
        throw ProxyPartlySet(
            QStringLiteral("System proxy applied partially; some RAS profiles could not be verified"));
}

Task<> WindowsProxySequences::writeValues(QString bypass, QString endpoint) {
    // Kept for the rollback, so it must be read before the first write.
    const RegistryValues before = co_await m_proxy.registry().readValues();
    // AutoConfigURL gets no value of its own here, as a script must not stand beside our address.
    // valueMismatches later demands that it be empty.
    RegistryValues ours;
    ours[AutoDetect] = RegistryValueState::number(0);
    ours[ProxyServer] = RegistryValueState::text(endpoint);
    ours[ProxyOverride] = RegistryValueState::text(bypass);
    ours[ProxyEnable] = RegistryValueState::number(1);
    std::exception_ptr failure;
    try {
        for (const InternetSetting setting : writeOrder)
            co_await m_proxy.registry().writeValue(setting, ours[setting]);
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_log(QStringLiteral("[OrmicCore] Legacy proxy DWORD write failed, rolling back: ") + errorText(failure));
    bool isRolledBack = true;
    // Each value is tried by itself, so one that cannot be put back does not hold up the rest.
    for (const InternetSetting setting : writeOrder) {
        try {
            co_await m_proxy.registry().writeValue(setting, before[setting]);
        } catch (const std::exception&) {
            isRolledBack = false;
        }
    }
    // If a value could not be put back, the mark stays as it is, and a later restore can still see
    // that a write was cut off.
    if (isRolledBack)
        co_await m_records.mark(InterruptedWrite::none);
    co_await refreshIgnoringFailure();
    // The caller gets the first error, not one from the rollback.
    std::rethrow_exception(failure);
}

Task<> WindowsProxySequences::refreshIgnoringFailure() {
    try {
        co_await m_proxy.refreshInternetSettings();
    } catch (const std::exception&) {
        // The running programs then learn of the change a little later.
    }
}

Task<QStringList> WindowsProxySequences::valueMismatches() {
    // A copy, since the connection may end meanwhile.
    const Config network = *findConnection(m_applied, std::nullopt);
    const RegistryValues values = co_await m_proxy.registry().readValues();
    QStringList mismatches;
    const std::optional<std::int64_t> enable = values[ProxyEnable].asNumber();
    if (enable != 1)
        mismatches += QStringLiteral("ProxyEnable=%1 (expected 1)")
                          .arg(enable ? QString::number(*enable) : QStringLiteral("n/a"));
    // The address is compared without regard to letter case, the bypass list exactly.
    const auto compare = [&](InternetSetting setting, const QString& expected,
                             Qt::CaseSensitivity letterCase) {
        const QString text = values[setting].trimmedText();
        if (text.compare(expected, letterCase) != 0)
            mismatches += QStringLiteral("%1=\"%2\" (expected \"%3\")").arg(name(setting), text, expected);
    };
    compare(ProxyServer, network.server, Qt::CaseInsensitive);
    compare(ProxyOverride, network.bypass, Qt::CaseSensitive);
    if (const QString url = values[AutoConfigURL].trimmedText(); !url.isEmpty())
        mismatches += QStringLiteral("AutoConfigURL still set (\"%1\")").arg(url);
    // A missing value counts as 0 here, whereas a missing ProxyEnable above is a mismatch.
    if (const std::int64_t detect = values[AutoDetect].asNumber().value_or(0); detect != 0)
        mismatches += QStringLiteral("AutoDetect=%1 (expected 0)").arg(detect);
    co_return mismatches;
}

Task<bool> WindowsProxySequences::hasConnectionMismatch() {
    for (const Config& applied : QList(m_applied))
        if (!(co_await m_proxy.readConnection(applied.connection)).sameAs(applied))
            co_return true;
    co_return false;
}

Task<> WindowsProxySequences::verifyApplied() {
    QStringList mismatches;
    // Another program or Windows itself may still be writing, so a mismatch gets two more looks
    // 120 ms apart. A failed read is not retried but thrown at once.
    for (int attempt = 1; attempt <= 3; ++attempt) {
        if (attempt > 1)
            co_await m_clock.sleep(120ms);
        mismatches = co_await valueMismatches();
        // The connections are read only once the values are right, so the message names either the
        // wrong values or this.
        if (mismatches.isEmpty() && co_await hasConnectionMismatch())
            mismatches += QStringLiteral("WinInet connection configuration differs");
        if (mismatches.isEmpty())
            co_return;
    }
    const QString message =
        QStringLiteral(
            "Windows proxy verify mismatch after apply: %1. The proxy registry was written but did not "
            "read back as applied, so traffic is probably NOT going through the proxy. Point your "
            "browser at the local proxy port manually, or switch to TUN/Global mode.")
            .arg(mismatches.join(QStringLiteral("; ")));
    m_log(QStringLiteral("[OrmicCore] ") + message);
    throw StateError(message);
}

Task<bool> WindowsProxySequences::isChanged() {
    if (m_applied.isEmpty())
        co_return false;
    if (!(co_await valueMismatches()).isEmpty())
        co_return true;
    const Connections live = co_await readAllConnections();
    // More lenient than observe: connections that we did not set or that could not be read do not
    // count as a change.
    co_return std::ranges::any_of(live.configs, [this](const Config& config) {
        const Config* applied = findConnection(m_applied, config.connection);
        return applied && !config.sameAs(*applied);
    });
}

bool WindowsProxySequences::leadsElsewhere(LocalPorts ports) const {
    const Config* const network = findConnection(m_applied, std::nullopt);
    return network && !pointsToOwnedProxy(*network, ports);
}

Task<SystemProxyState> WindowsProxySequences::observe() {
    if (m_applied.isEmpty())
        co_return SystemProxyState::unknown;
    if (!(co_await valueMismatches()).isEmpty())
        co_return SystemProxyState::mismatch;
    const Connections live = co_await readAllConnections();
    for (const Config& config : live.configs) {
        const Config* applied = findConnection(m_applied, config.connection);
        // A connection that is not in our list counts as a mismatch too, such as one created after
        // apply or one that apply had to drop.
        if (!applied || !config.sameAs(*applied))
            co_return SystemProxyState::mismatch;
    }
    // Only reached when everything readable matches. An entry that could not be read then leaves
    // the answer open, while a mismatch found earlier is certain either way.
    co_return live.isIncomplete ? SystemProxyState::unknown : SystemProxyState::healthy;
}

} // namespace vossik
