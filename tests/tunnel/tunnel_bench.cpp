#include "tests/tunnel/tunnel_bench.h"

#include "proxy_config/link_parsers.h"
#include "tunnel/local_ports.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QTcpSocket>

namespace vossik {

namespace {

Task<MachineFacts> machine() {
    co_return MachineFacts{.hostName = QStringLiteral("A")};
}

// Below those that the system gives to outgoing connections, and other ones for each process, as are the next
// two, which some tests take as well.
std::pair<int, int> freePorts() {
    // Process 12345 starts at 10000 + 2345 * 4 = 19380 and takes 19380 and 19381. Steps of four
    // keep each pair and the two ports after it apart from those of the next process number.
    int port = 10'000 + int(QCoreApplication::applicationPid() % 5'000) * 4;
    // `tryToBind` gives something back when the port cannot be had, so the loop goes on until both
    // are free.
    while (tryToBind("0.0.0.0", port) || tryToBind("0.0.0.0", port + 1))
        port += 4;
    return {port, port + 1};
}

} // namespace

QString TunnelBench::builtCoreFolder() {
    return QFileInfo(QStringLiteral(VLKCORE_full)).path() + QStringLiteral("/../..");
}

TunnelBench::TunnelBench(const QString& programFolder, const QString& supportFolder)
    : home(supportFolder.isEmpty() ? folder.path() : supportFolder)
    , secureStorage(preferences, random, machine, log, journal)
    , place{programFolder, home, {}}
    , core(place, runner, clock, log) {
    // The settings must be loaded before the ports are stored, and both come before the service.
    await(settings.init());
    std::tie(socksPort, httpPort) = freePorts();
    EXPECT_TRUE(await(settings.setLocalProxyPorts(socksPort, httpPort)));
    service = std::make_unique<RustCoreService>(
        TunnelSurroundings{.clock = clock,
                           .random = random,
                           .log = log,
                           .print = log,
                           .journal = journal,
                           .breadcrumbs = breadcrumbs,
                           .settings = settings,
                           .preferences = preferences,
                           .secureStorage = secureStorage,
                           .airport = airport,
                           .session = session,
                           .epoch = epoch,
                           .wishes = wishes,
                           .place = place,
                           .core = core,
                           .capabilities = capabilities,
                           .traffic = traffic,
                           .outboundRates = outboundRates,
                           .isDebugLoggingGranted = [] { return false; },
                           .isOnline = [this] { return isOnline; },
                           .probeNode = [this](ServerNode target) { return probe(std::move(target)); },
                           .egressScope = [this] { return readScope(); },
                           .cachedNodes = [this] { return readKnownNodes(); },
                           .newestOf = [this](const ServerNode& former) { return findNewest(former); },
                           .serviceConfiguration = [] { return Json::object(); },
                           .proxyConfig = proxyConfig,
                           .service = api,
                           .systemProxy = system,
                           .rules = rules,
                           .nodeRoutes = nodes,
                           .serviceHosts = hosts,
                           .serviceKillSwitch = killSwitch,
                           .reports = reports,
                           .waitForTunFaults =
                               [this](const QString&, const std::stop_token&, std::function<void()> fault) {
                                   // Keeps the callback for the test to call. The returned task
                                   // lasts until `faultsEnd` is completed.
                                   tellTunFault = std::move(fault);
                                   return faultsEnd.task();
                               },
                           .readMemory = [this] { return std::optional(memory); }});
    // Set last, because it needs the finished service; the played nodes open the tunnel for a
    // probe through it.
    nodes.openTunnel = [this](QStringList addresses) { return service->openForLatencyBatch(addresses); };
}

TunnelBench::~TunnelBench() {
    // Otherwise the disconnect below would wait for a core that the test has silenced.
    core.delays.clear();
    // A core that is not ready has nothing to stop, and the script is left as it is.
    if (service->state().isCoreReady) {
        control(Json::object());
        system.failures = 0;
        finish(service->disconnect());
        // Gives timers and delayed calls that the test left behind time to end while the members
        // still exist.
        clock.advance(std::chrono::minutes(1));
        if (HasFailure())
            fprintf(stderr, "%s\n", qPrintable(lines.join(u'\n')));
    }
    // Pending work refers to members, so it has to run before they are destroyed.
    settle();
}

ServerNode TunnelBench::node(const char* name, const char* server) {
    // Parsing a real link gives the node the shape of an imported one. An IPv6 server has to come
    // in brackets, as in any URL.
    return *fromLinkTrojan(
        QStringLiteral("trojan://secret@%1:443#%2").arg(QLatin1String(server), QLatin1String(name)));
}

// Each call replaces the whole script, so an empty object takes all faults away.
void TunnelBench::control(const Json& script) const {
    QFile file(home + QStringLiteral("/vlk-rt/standin-control.json"));
    // The folder is made here, since a test may script a fault before the core has been set up.
    ASSERT_TRUE(QDir().mkpath(QFileInfo(file).path()) && file.open(QIODevice::WriteOnly));
    file.write(jsonBytes(script));
}

int TunnelBench::calls(const char* function) const {
    // Opens the same library file as the service, so the counters read are those of the running
    // core. `vlk_frs` is handed over to free the returned text, and a function that was not called
    // yet counts as 0.
    const CoreLibrary library(core.libraryPath());
    return parseJsonOrThrow(*takeBytes(library.get<char*()>({"vlk_standin_report"})(),
                                       library.get<void(char*)>({"vlk_frs"})))["calls"]
        .value(function, 0);
}

// A real connection over the loopback, in real time; the virtual clock has no part in it.
bool TunnelBench::isListening(int port) const {
    QTcpSocket socket;
    socket.connectToHost(QStringLiteral("127.0.0.1"), quint16(port));
    return socket.waitForConnected();
}

} // namespace vossik
