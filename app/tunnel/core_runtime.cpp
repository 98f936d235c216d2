/*
 * Brings the native core up, starts it and stops it, and limits how long a caller waits for each
 * of these. Setup has to succeed first, because lifecycleState tells nothing before isCoreReady is
 * set. A start that outlasts its limit stays in m_start and runs on; the next stop waits for its
 * end and then stops the core a second time. Stops go through one SingleFlight, so overlapping
 * callers share a result. confirmsStop then weighs that result against what the core says of
 * itself.
 */
#include "tunnel/core_runtime.h"

#include "base/async/worker.h"
#include "tunnel/core_data_mirror.h"

#include <QDir>

namespace vossik {

namespace {

// These bound the caller's wait, not the work: what passes its limit runs on, and a later call
// meets it again.
constexpr std::chrono::seconds setupLimit(30);
constexpr std::chrono::seconds startLimit(30);
constexpr std::chrono::seconds stopLimit(5);

// Serves both a setup that passed its limit and one that the core refused, so the state shows the
// same text for either.
void tellSetupFailed(const CoreRuntime::Services& services) {
    const QString text = QStringLiteral("Rust runtime initialization failed");
    services.log(QStringLiteral("[NativeCore] ") + text);
    services.control.set(&ConnectionState::lastErrorMessage, text);
}

} // namespace

CoreRuntime::CoreRuntime(Services services)
    : m_services(std::move(services)) {}

Task<bool> CoreRuntime::ensureInitialized() {
    if (m_services.control.state().isCoreReady)
        co_return true;
    // One that takes longer goes on, and the next call waits for it.
    const Task<bool> initialization = m_initialization.run([this] { return initialize(); });
    // After the limit nobody may be waiting for this task, and a late failure has to end quietly.
    initialization.ignoreFailure();
    if (const std::optional<bool> isReady = co_await waitAtMost(m_services.clock, initialization, setupLimit))
        co_return *isReady;
    // Reached only when the limit has passed. A plain false has left through the return above, and
    // initialize has set the error for it.
    tellSetupFailed(m_services);
    co_return false;
}

Task<bool> CoreRuntime::initialize() {
    if (!co_await m_services.core.initialize()) {
        log(QStringLiteral("Failed to load Rust FFI library"));
        m_services.control.set(&ConnectionState::lastErrorMessage,
                               QStringLiteral("Failed to load Rust core library"));
        co_return false;
    }
    const QString folder = co_await prepareDataFolder();
    const QString logPath = QDir(folder).filePath(QStringLiteral("logs/vlkcore.log"));
    log(QStringLiteral("Data directory: ") + folder);
    log(QStringLiteral("Core log level: warning"));
    log(QStringLiteral("Core text log file: ") + logPath);
    setCrashFolder();

    // The core reads its data files here, so this is no call for the event loop.
    const auto begin = m_services.clock.steady();
    // A result other than 0 leaves isCoreReady unset, so the next ensureInitialized goes through
    // the whole setup again.
    const int result = co_await m_services.core.init(folder);
    const auto duration = m_services.clock.steady() - begin;
    // The division drops fractions: 1234.9 ms are logged as 1234.
    m_services.log(QStringLiteral("[NativeCore.bench] vlk_setup duration_ms=%1 result=%2 dat_dir=%3")
                       .arg(duration / std::chrono::milliseconds(1))
                       .arg(result)
                       .arg(folder));
    if (result != 0) {
        tellSetupFailed(m_services);
        co_return false;
    }
    m_services.control.set(&ConnectionState::isCoreReady, true);
    m_services.prepareLogging(logPath);
    log(QStringLiteral("Rust core version: ") + m_services.core.coreVersionText());
    if (!m_services.capabilities.runtimeCapabilities(true))
        log(QStringLiteral("Runtime capability contract FFI is not available"));
    co_return true;
}

// When mirroring throws, the installed folder is used instead and the setup goes on. The worker
// only gathers its log lines; they are written here, after the wait, back on the event loop.
Task<QString> CoreRuntime::prepareDataFolder() {
    const QString installed = installedCoreData(m_services.place.executableFolder);
    const auto lines = std::make_shared<QStringList>(); // the log belongs to the event loop
    std::exception_ptr failure;
    try {
        const CoreDataMirror mirror =
            co_await onWorker([installed, support = m_services.place.supportFolder, lines] {
                return mirrorCoreData(installed, support, [&](const QString& line) { *lines += line; });
            });
        for (const QString& line : *lines)
            m_services.log(line);
        co_return mirror.folder;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    log(QStringLiteral("Failed to mirror data dir to writable location (%1) — falling back to bundled path "
                       "(core file logging may be disabled on Windows under Program Files)")
            .arg(errorText(failure)));
    co_return installed;
}

// Neither failure here ends the setup. A nonzero result is logged only if the library has the
// function at all.
void CoreRuntime::setCrashFolder() {
    const QString folder = m_services.place.supportFolder + QStringLiteral("/vlk_crash");
    if (!QDir().mkpath(folder)) {
        log(QStringLiteral("setCrashDir failed: cannot create ") + folder);
        return;
    }
    if (const int result = m_services.core.setCrashDir(folder);
        result != 0 && m_services.core.functions().vlk_set_crash_dir)
        log(QStringLiteral("setCrashDir returned %1 — core crash dumps may be lost").arg(result));
}

std::optional<int> CoreRuntime::lifecycleState() const {
    if (!m_services.control.state().isCoreReady || !m_services.core.functions().vlk_lifecycle_state)
        return std::nullopt;
    return m_services.core.functions().vlk_lifecycle_state();
}

bool CoreRuntime::reportsRunning() const {
    return m_services.core.isLoaded() && m_services.core.functions().vlk_state() == 1;
}

// The error of a failed start is handed out once: the first call takes it out of m_startError, and
// a second one asks the core. An empty text and the word "null" both count as no error.
std::optional<QString> CoreRuntime::lastError() {
    if (!m_services.core.isLoaded())
        return std::nullopt;
    std::optional<QString> error = std::exchange(m_startError, std::nullopt);
    if (!error)
        error = m_services.core.lastError();
    return error && !error->isEmpty() && *error != QStringLiteral("null") ? error : std::nullopt;
}

Task<std::optional<int>> CoreRuntime::start(QString configuration) {
    const ConnectionState& state = m_services.control.state();
    m_services.control.closedPorts.open({state.httpPort, state.socksPort});
    // Otherwise lastError could give the text of an earlier start for this one.
    m_startError.reset();
    m_start = m_services.core.start(std::move(configuration));
    m_start->ignoreFailure(); // after the limit
    m_isStarting = true;
    const bool hasAnswered = co_await LimitedAwaiter(m_services.clock, *m_start, startLimit);
    m_isStarting = false;
    // A start that has answered is awaited again just for its result; one that has not gives none,
    // which callers must keep apart from a failed status.
    const auto result = hasAnswered ? std::optional(co_await *m_start) : std::nullopt;
    if (!result || result->status != 0)
        m_services.portsAreFree();
    if (!result)
        co_return std::nullopt;
    if (result->status != 0)
        m_startError = result->errorText;
    co_return result->status;
}

Task<int> CoreRuntime::stop() {
    return m_stop.run([this] { return stopCore(); });
}

Task<int> CoreRuntime::stopCore() {
    // Has to come before the stop, since the core waits for clients that still talk to it.
    m_services.closeClients();
    int status = co_await m_services.core.stop();
    // A start that was given up may only now come to its end, and the core would run unseen.
    if (const std::optional<Task<NativeCallResult>> start = m_start; start && !start->isFinished()) {
        // The local copy keeps hold of this start even if m_start is replaced during the wait. How
        // the start ended does not matter here, as the core is stopped again either way.
        co_await start->end();
        status = co_await m_services.core.stop();
    }
    // The core may report success before it is idle, and takes no start until then.
    constexpr int stopping = 3;
    // At most 20 looks 100 ms apart, so about 2 s. A failed status, or a core that cannot tell its
    // state, ends the loop at once.
    for (int looks = 0; status == 0 && lifecycleState() == stopping && looks < 20; ++looks)
        co_await m_services.clock.sleep(std::chrono::milliseconds(100));
    m_services.portsAreFree();
    co_return status;
}

// Gives -1 both for a passed limit and for a thrown failure. confirmsStop treats it like any other
// status but 0 and asks the core.
Task<int> CoreRuntime::stopWithinLimit() {
    const Task<int> stopping = stop();
    stopping.ignoreFailure();
    std::exception_ptr failure;
    try {
        if (const std::optional<int> status = co_await waitAtMost(m_services.clock, stopping, stopLimit))
            co_return *status;
        log(QStringLiteral(
            "stop() timed out after 5s; native operation retained (the worker is still running)"));
        co_return -1;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    log(QStringLiteral("stop() failed: ") + errorText(failure));
    co_return -1;
}

// A status of 0 is believed even against the lifecycle state, which is then only logged. Otherwise
// the state decides, or reportsRunning where there is none: -1 with state 0 is a stop, -1 with
// state 3 is not, and 0 with state 3 is.
bool CoreRuntime::confirmsStop(int status) const {
    const std::optional<int> state = lifecycleState();
    if (status != 0)
        return state ? *state == 0 : !reportsRunning();
    if (state && *state != 0)
        log(QStringLiteral("vlk_end reported success while lifecycle=%1; treating the stop as complete "
                           "(fail-open) and continuing")
                .arg(*state));
    return true;
}

} // namespace vossik
