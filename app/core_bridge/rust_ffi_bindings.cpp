#include "core_bridge/rust_ffi_bindings.h"

#include "base/asset_folder.h"
#include "base/async/worker.h"
#include "base/text.h"
#include "core_bridge/legacy_config_folders.h"
#include "foundation/failures.h"

#include <QDir>
#include <QElapsedTimer>

namespace vossik {

namespace {

QString libraryName() {
    return QStringLiteral("vlkcore.dll");
}

QString word(bool value) {
    return value ? QStringLiteral("true") : QStringLiteral("false");
}

// The whole of a call on a worker: on the event loop's thread the core would not know this thread's error.
NativeCallResult call(const QString& libraryPath, const std::vector<const char*>& names,
                      const std::optional<QString>& argument) {
    const CoreLibrary library(libraryPath);
    NativeCallResult result;
    if (argument)
        result.status = library.get<std::int32_t(const char*)>(names)(argument->toUtf8().constData());
    else
        result.status = library.get<std::int32_t()>(names)();
    if (result.status != 0) {
        const auto lastError = library.find<char*()>("vlk_last_error");
        const auto release = library.find<void(char*)>("vlk_frs");
        if (lastError && release)
            result.errorText = takeText(lastError(), release).value_or(QString());
    }
    return result;
}

} // namespace

RustFfiBindings::RustFfiBindings(CoreLibraryPlace place, CommandRunner& runner, LogLine log)
    : m_place(std::move(place))
    , m_runner(runner)
    , m_log(std::move(log)) {}

void RustFfiBindings::ensureInitialized() const {
    if (!m_isLoaded)
        throw StateError(QStringLiteral("RustFfiBindings not initialized. Call initialize() first."));
}

const CoreFunctions& RustFfiBindings::functions() const {
    ensureInitialized();
    return m_functions;
}

// --- Loading ---

Task<bool> RustFfiBindings::initialize() {
    if (m_isLoaded)
        co_return true;
    if (m_loading.running())
        log(QStringLiteral("initialize() joined in-flight library load"));
    co_return co_await m_loading.run([this] { return load(); });
}

Task<bool> RustFfiBindings::load() {
    QElapsedTimer stopwatch;
    stopwatch.start();
    try {
        const QString path = locate();
        if (path.isEmpty()) {
            log(QStringLiteral("Library not found in any search path"));
        } else {
            const bool isPinned = !trimmed(m_place.signerThumbprint).isEmpty();
            const auto hold = isPinned ? holdUnchanged(path) : nullptr;
            if (!isPinned)
                checkSignatureAfterwards(path).detach();
            if (!isPinned || co_await passesSignatureGate(path)) {
                log(QStringLiteral("Loading library: ") + describePathForLog(path));
                // The system may take its time, for instance to scan the file.
                bind(co_await onWorker([path] { return CoreLibrary(path); }), path);
            }
        }
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to load library: ") + errorText(std::current_exception()));
        m_isLoaded = false;
        m_libraryPath.clear();
        m_functions = {};
    }
    log(QStringLiteral("Library initialization completed (loaded=%1 elapsed_ms=%2)")
            .arg(word(m_isLoaded))
            .arg(stopwatch.elapsed()));
    co_return m_isLoaded;
}

QString RustFfiBindings::locate() const {
    const QString data = m_place.executableFolder + QStringLiteral("/data/");
    const QString assets = data + QString::fromLatin1(assetFolderName) + QStringLiteral("/assets/bin");
    const QStringList folders = {data + QStringLiteral("vlk-rt"), assets + QStringLiteral("/windows"), assets,
                                 m_place.executableFolder};
    const auto find = [this](const QString& folder) {
        const QString path = QDir::cleanPath(folder + u'/' + libraryName());
        if (!QFileInfo(path).isFile())
            return QString();
        log(QStringLiteral("Found library at: ") + describePathForLog(path));
        return path;
    };

    log(QStringLiteral("Searching for %1 in %2 paths").arg(libraryName()).arg(folders.size()));
    for (const QString& folder : folders)
        if (const QString path = find(folder); !path.isEmpty())
            return path;
    if (!m_place.supportFolder.isEmpty())
        if (const QString path = find(m_place.supportFolder + QStringLiteral("/bin")); !path.isEmpty())
            return path;
    // Found without opening it, so that none of its code runs before its signature is checked.
    for (const QString& folder : systemLibraryFolders()) {
        const QFileInfo file(QDir(folder), libraryName());
        if (QDir::isAbsolutePath(folder) && file.isFile()) {
            log(QStringLiteral("Found library in system path: ") + libraryName());
            return file.absoluteFilePath();
        }
    }
    return {};
}

Task<bool> RustFfiBindings::passesSignatureGate(QString path) {
    QElapsedTimer stopwatch;
    stopwatch.start();
    const bool isVerified = co_await verifyLibrarySignature(path);
    log(QStringLiteral("DLL signature gate completed (verified=%1 elapsed_ms=%2 path=%3)")
            .arg(word(isVerified))
            .arg(stopwatch.elapsed())
            .arg(describePathForLog(path)));
    if (!isVerified)
        log(QStringLiteral("refusing to load unsigned or unverifiable DLL (path=%1)")
                .arg(describePathForLog(path)));
    co_return isVerified;
}

Task<> RustFfiBindings::checkSignatureAfterwards(QString path) {
    if (!co_await verifyLibrarySignature(path))
        log(QStringLiteral(
                "WARNING: DLL signature verification failed or unsigned (advisory; no thumbprint pinned): ") +
            describePathForLog(path));
}

// What PowerShell is asked for "<status>|<thumbprint>" by.
static QString signatureScript(const QString& path) {
    // All that PowerShell takes for the end of a quoted text, or for more than text inside it.
    QString quoted;
    for (const QChar character : QDir::toNativeSeparators(path)) {
        if (QStringView(u"`$\"\u201C\u201D\u201E").contains(character))
            quoted += u'`';
        quoted += character;
    }
    // Otherwise it would take these for a pattern, and perhaps check another file that fits it.
    const bool looksLikePattern =
        std::ranges::any_of(QStringView(u"[]`"), [&](QChar c) { return path.contains(c); });
    return QStringLiteral("$s = Get-AuthenticodeSignature ") +
           (looksLikePattern ? QStringLiteral("-LiteralPath \"") : QStringLiteral("\"")) + quoted +
           QStringLiteral("\"; Write-Output \"$($s.Status)|$($s.SignerCertificate.Thumbprint)\"");
}

// Never fails.
Task<bool> RustFfiBindings::verifyLibrarySignature(QString path) {
    try {
        const CommandResult result = co_await m_runner.runChildProcess(
            {.program = QStringLiteral("powershell"),
             .arguments = {QStringLiteral("-NoProfile"), QStringLiteral("-NonInteractive"),
                           QStringLiteral("-ExecutionPolicy"), QStringLiteral("Bypass"),
                           QStringLiteral("-Command"), signatureScript(path)},
             .label = QStringLiteral("DLL signature check"),
             .timeLimit = std::chrono::minutes(1)}); // every connect waits for it
        if (result.exitCode != 0) {
            log(QStringLiteral("DLL signature check: PowerShell exit %1: %2")
                    .arg(QString::number(result.exitCode),
                         trimmed(CommandRunner::decodeOutput(result.standardError))));
            co_return false;
        }
        const QStringList parts = CommandRunner::decodeOutput(result.standardOutput).split(u'|');
        const QString status = trimmed(parts.value(0));
        const QString thumbprint = trimmed(parts.value(1)).toUpper();
        const QString expected = trimmed(m_place.signerThumbprint).toUpper();
        const QString shownPath = describePathForLog(path);
        const bool isValid = status == QStringLiteral("Valid");
        if (expected.isEmpty()) {
            log(isValid ? QStringLiteral("DLL signature valid (CA-trust mode) (path=%1)").arg(shownPath)
                        : QStringLiteral("DLL signature status: ") + status);
            co_return isValid;
        }
        // The maker's own certificate need not lead to a root that the system knows.
        if ((isValid || status == QStringLiteral("UnknownError")) && thumbprint == expected) {
            log(QStringLiteral("DLL signature pin OK (status=%1 path=%2)").arg(status, shownPath));
            co_return true;
        }
        log(QStringLiteral("DLL signature pin FAILED (status=%1 thumb=%2 expected=%3 path=%4)")
                .arg(status, thumbprint, expected, shownPath));
    } catch (const std::exception&) {
        log(QStringLiteral("DLL signature check unavailable: ") + errorText(std::current_exception()));
    }
    co_return false;
}

QString RustFfiBindings::describePathForLog(const QString& path) const {
    const QString normalised = QDir::cleanPath(path);
    if (QDir::isRelativePath(normalised))
        return QDir::toNativeSeparators(normalised);
    const QString relative = QDir(QDir::cleanPath(m_place.executableFolder)).relativeFilePath(normalised);
    const bool isInside =
        QDir::isRelativePath(relative) && !relative.split(u'/').contains(QStringLiteral(".."));
    return isInside ? QDir::toNativeSeparators(relative) : QFileInfo(normalised).fileName();
}

void RustFfiBindings::bind(const CoreLibrary& library, const QString& path) {
    const QString shownPath = describePathForLog(path);
    m_functions = bindNativeFunctions(library, shownPath, m_log);
    m_libraryPath = path;
    m_isLoaded = true;
    log(QStringLiteral(
            "All required functions bound successfully (library=%1 provider_v3_response_validator=%2)")
            .arg(shownPath, word(m_functions.vlk_provider_v3_validate_response_v1)));
    testInPlaceSwap();
    testSessionTermination();
    testEmbeddedDaemon();
}

// A core that accepts a tag it never loaded would switch nodes in name only.
void RustFfiBindings::testInPlaceSwap() {
    if (!m_functions.vlk_set_active_outbound)
        return;
    const char* const sentinel = "__vlk_self_test_unloaded_tag_sentinel__do_not_use__v291";
    const int result = m_functions.vlk_set_active_outbound(sentinel);
    if (result == 0) {
        m_functions.vlk_set_active_outbound(nullptr);
        m_functions.vlk_set_active_outbound = nullptr;
        m_functions.vlk_swap_outbound = nullptr;
        log(QStringLiteral(
                "In-place outbound swap SELF-TEST FAILED: set_active_outbound(\"%1\") returned 0 (expected "
                "non-zero). Disabling in-place swap; node-switch will use disconnect+connect fallback. File "
                "a kernel-side regression report referencing v2.9.1 contract pin #2.")
                .arg(QString::fromLatin1(sentinel)));
        return;
    }
    const QString error = lastError().value_or(QString()).toLower();
    if (error.contains(QStringLiteral("not found")) || error.contains(QStringLiteral("outboundmanager")))
        log(QStringLiteral(
                "In-place outbound swap self-test passed: set_active_outbound on unloaded tag returned %1 "
                "with expected error text")
                .arg(result));
    else
        log(QStringLiteral(
                "In-place outbound swap self-test: set_active_outbound returned %1 with unexpected error "
                "text \"%2\" (expected mention of \"not found\" / \"OutboundManager\"). Capability NOT "
                "disabled — return code is the actual contract; this is a soft warning so kernel team can "
                "refresh the contract pin if the message changed.")
                .arg(QString::number(result), error));
}

void RustFfiBindings::testSessionTermination() {
    if (!m_functions.vlk_terminate_outbound_sessions)
        return;
    const char* const sentinel = "__vlk_self_test_session_term_sentinel_v292";
    const int result = m_functions.vlk_terminate_outbound_sessions(sentinel);
    if (result == 0 || result == -1)
        log(QStringLiteral("Session termination self-test passed: terminate_outbound_sessions on sentinel "
                           "tag returned ") +
            QString::number(result));
    else
        log(QStringLiteral(
                "Session termination self-test: terminate_outbound_sessions returned %1 for sentinel tag "
                "\"%2\" (expected -1 pre-engine or 0 no-match). Capability NOT disabled — call-site "
                "validation will catch real issues; this is informational.")
                .arg(QString::number(result), QString::fromLatin1(sentinel)));
}

void RustFfiBindings::testEmbeddedDaemon() {
    if (!m_functions.vlk_cored_listening_port)
        return;
    const int port = m_functions.vlk_cored_listening_port();
    if (port == -1)
        log(QStringLiteral("Embedded cored self-test passed: listening_port=-1 pre-start (not running)"));
    else if (port < 1 || port > 65535)
        log(QStringLiteral(
                "Embedded cored self-test: listening_port returned unexpected value %1 (expected -1 "
                "not-running OR positive in-range port). Capability NOT disabled — call-site validation "
                "will catch real issues.")
                .arg(port));
    else
        log(QStringLiteral(
                "Embedded cored self-test: listening_port=%1 pre-start (already running from a previous app "
                "instance? or ABI returns last-known port instead of -1?). Capability NOT disabled — "
                "production code re-checks after start.")
                .arg(port));

    const std::optional<Json> capabilities = queryCapabilities();
    const Json* const cored = capabilities ? member(*capabilities, "cored") : nullptr;
    if (!cored || !cored->is_object()) {
        log(QStringLiteral(
            "Embedded cored: capabilities-JSON cored block absent (kernel <v2.10.1 OR vlk_capabilities "
            "not bound). Higher layers will treat as unsupported."));
        return;
    }
    const bool isRunning = boolOf(member(*cored, "running")).value_or(false);
    const std::optional<std::int64_t> told = intOf(member(*cored, "listening_port"));
    log(QStringLiteral(
            "Embedded cored: capabilities-JSON: embedded_supported=%1 running=%2 listening_port=%3")
            .arg(word(boolOf(member(*cored, "embedded_supported")).value_or(false)), word(isRunning),
                 told ? QString::number(*told) : QStringLiteral("null")));
    if (isRunning != (port > 0))
        log(QStringLiteral(
                "Embedded cored: WARN — capabilities-JSON running=%1 but listening_port=%2. Likely a race "
                "between two probes; production code re-reads after every start/stop boundary.")
                .arg(word(isRunning))
                .arg(port));
}

Task<> RustFfiBindings::ensureProviderV3Validator() {
    if (!co_await initialize() || !m_functions.vlk_provider_v3_validate_response_v1)
        throw ProviderV3ContractIncompatibility(QStringLiteral("provider_v3_response_validator_unavailable"));
}

// --- Calls on a worker ---

Task<NativeCallResult> RustFfiBindings::callOnWorker(std::vector<const char*> names,
                                                     std::optional<QString> argument) {
    ensureInitialized();
    const NativeCallResult result =
        co_await onWorker([path = m_libraryPath, names, argument] { return call(path, names, argument); });
    m_pendingLastError = unlessEmpty(result.errorText);
    co_return result;
}

Task<NativeCallResult> RustFfiBindings::callInKnownForm(const char* function,
                                                        std::array<std::function<QString()>, 2> forms,
                                                        std::function<bool(int status)> isRefusal,
                                                        std::stop_token stop) {
    const auto known = m_knownForms.find(function);
    const bool isKnown = known != m_knownForms.end();
    std::size_t form = isKnown ? known->second : 0;
    NativeCallResult result = co_await callOnWorker({function}, forms[form]());
    if (!isKnown && isRefusal(result.status) && !stop.stop_requested()) {
        const NativeCallResult second = co_await callOnWorker({function}, forms[1]());
        if (second.status == 0) {
            result = second;
            form = 1;
        } else if (!result.errorText.isEmpty()) {
            m_pendingLastError = result.errorText;
        }
    }
    if (result.status == 0)
        m_knownForms[function] = form;
    co_return result;
}

Task<std::optional<Json>> RustFfiBindings::readJsonOnWorker(const char* function,
                                                            std::optional<QString> argument) {
    ensureInitialized();
    const std::optional<Json> value = co_await onWorker([path = m_libraryPath, function, argument] {
        const CoreLibrary library(path);
        const auto release = library.get<void(char*)>({"vlk_frs"});
        const std::optional<QByteArray> bytes =
            takeBytes(argument ? library.get<char*(const char*)>({function})(argument->toUtf8().constData())
                               : library.get<char*()>({function})(),
                      release);
        return bytes ? parseJson(*bytes) : std::nullopt;
    });
    co_return value && value->is_object() ? value : std::nullopt;
}

Task<int> RustFfiBindings::init(QString dataFolder) {
    dataFolder = QDir::toNativeSeparators(dataFolder);
    const int status = (co_await callOnWorker({"vlk_setup"}, dataFolder)).status;
    log(QStringLiteral("init(datDir=%1) -> %2").arg(dataFolder, QString::number(status)));
    co_return status;
}

Task<NativeCallResult> RustFfiBindings::start(QString configuration) {
    ensureInitialized();
    co_await onWorker(sweepLegacyConfigFolders);
    dropLastError(); // an older error must not pass for one of this start
    const NativeCallResult result = co_await callOnWorker({"vlk_begin"}, configuration);
    m_pendingLastError.reset();
    log(QStringLiteral("start() -> %1 (worker isolate)").arg(result.status));
    co_return result;
}

Task<int> RustFfiBindings::stop() {
    const int status = (co_await callOnWorker({"vlk_end"})).status;
    log(QStringLiteral("stop() -> %1 (worker isolate)").arg(status));
    co_return status;
}

Task<int> RustFfiBindings::startNativeTun(QStringList bypassAddresses) {
    if (!functions().vlk_tun_native_start) {
        log(QStringLiteral("Native desktop TUN FFI not available"));
        co_return unsupportedByCore;
    }
    const int status = (co_await callOnWorker({"vlk_tun_native_start", "vlk_native_tun_start"},
                                              jsonText(Json(bypassAddresses))))
                           .status;
    m_bypassAddresses = bypassAddresses;
    log(QStringLiteral("startNativeTun(%1 bypass IPs) -> %2 (worker isolate)")
            .arg(bypassAddresses.size())
            .arg(status));
    co_return status;
}

Task<int> RustFfiBindings::updateNativeTunBypass(QStringList bypassAddresses, std::stop_token stop) {
    if (!functions().vlk_update_bypass_ips) {
        log(QStringLiteral(
            "updateNativeTunBypass: FFI symbol not bound (older core) — returning -2 synthetic "
            "(core_err=(symbol missing)); caller will defer until reconnect"));
        co_return unsupportedByCore;
    }
    const auto changes = [before = m_bypassAddresses, bypassAddresses] {
        const auto without = [](QStringList list, const QStringList& others) {
            list.removeIf([&others](const QString& address) { return others.contains(address); });
            return list;
        };
        return jsonText(
            {{"add", without(bypassAddresses, before)}, {"remove", without(before, bypassAddresses)}});
    };
    const NativeCallResult result = co_await callInKnownForm(
        "vlk_update_bypass_ips", {[bypassAddresses] { return jsonText(Json(bypassAddresses)); }, changes},
        [](int status) { return status < 0 && status >= -3; }, // else it may have changed some
        stop);
    if (result.status == 0)
        m_bypassAddresses = bypassAddresses;
    const QString detail =
        result.errorText.isEmpty() ? QString() : QStringLiteral(", core_err=") + result.errorText;
    log(QStringLiteral("updateNativeTunBypass(%1 IPs) -> %2 (worker isolate%3)")
            .arg(QString::number(bypassAddresses.size()), QString::number(result.status), detail));
    co_return result.status;
}

Task<int> RustFfiBindings::reloadRouting(QString routing, std::stop_token stop) {
    if (!functions().vlk_reload_routing)
        throw StateError(QStringLiteral("reloadRouting called on a core without vlk_reload_routing support"));
    // It holds the other form too: a core that reads only that one, and has refused a rule in it, would else
    // find no rules here, and drop all that it has.
    const auto section = [routing] { return routing.mid(5, routing.size() - 7) + u',' + routing.mid(1); };
    const int status = (co_await callInKnownForm(
                            "vlk_reload_routing", {[routing] { return routing; }, section},
                            [](int status) { return status != 0; }, stop))
                           .status;
    log(QStringLiteral("reloadRouting() -> %1 (worker isolate)").arg(status));
    co_return status;
}

Task<int> RustFfiBindings::swapOutbound(QString outbound) {
    if (!functions().vlk_swap_outbound)
        co_return unsupportedByCore;
    const int status = (co_await callOnWorker({"vlk_swap_outbound"}, outbound)).status;
    log(QStringLiteral("swapOutbound(%1B) -> %2").arg(outbound.size()).arg(status));
    co_return status;
}

Task<int> RustFfiBindings::recoverOrphanedNativeTun() {
    if (!m_functions.vlk_tun_native_recover_orphans) {
        log(QStringLiteral(
                "recoverOrphanedNativeTun: vlk_tun_native_recover_orphans not bound (loaded=%1) — returning "
                "-2 synthetic")
                .arg(word(m_isLoaded)));
        co_return unsupportedByCore;
    }
    const NativeCallResult result = co_await callOnWorker({"vlk_tun_native_recover_orphans"});
    const QString detail = result.errorText.isEmpty() ? QStringLiteral("(no detail)") : result.errorText;
    const QString outcome = result.status > 0
                                ? QStringLiteral("stale split route(s) deleted from a prior unclean exit")
                            : result.status < 0 ? QStringLiteral("(core_err=%1)").arg(detail)
                                                : QStringLiteral("(nothing to recover)");
    log(QStringLiteral("recoverOrphanedNativeTun() -> %1 %2").arg(QString::number(result.status), outcome));
    co_return result.status;
}

// --- Calls at once ---

int RustFfiBindings::setCrashDir(const QString& crashFolder) {
    const QString folder = QDir::toNativeSeparators(crashFolder);
    if (!functions().vlk_set_crash_dir) {
        log(QStringLiteral("setCrashDir skipped — core lacks vlk_set_crash_dir"));
        return -1;
    }
    const int result = m_functions.vlk_set_crash_dir(folder.toUtf8().constData());
    log(QStringLiteral("setCrashDir(%1) -> %2").arg(folder, QString::number(result)));
    return result;
}

int RustFfiBindings::setCoreFileLogEnabled(bool isEnabled) {
    if (!functions().vlk_set_file_log_enabled) {
        log(QStringLiteral("Optional core file log FFI not available"));
        return unsupportedByCore;
    }
    const int result = m_functions.vlk_set_file_log_enabled(isEnabled);
    log(QStringLiteral("setCoreFileLogEnabled(%1) -> %2").arg(word(isEnabled)).arg(result));
    return result;
}

std::optional<QString> RustFfiBindings::lastError() {
    if (m_pendingLastError)
        return std::exchange(m_pendingLastError, std::nullopt);
    return takeText(functions().vlk_last_error(), m_functions.vlk_frs);
}

void RustFfiBindings::dropLastError() {
    m_pendingLastError.reset();
    takeBytes(m_functions.vlk_last_error(), m_functions.vlk_frs);
}

QString RustFfiBindings::coreVersionText() {
    return takeText(functions().vlk_ver(), m_functions.vlk_frs).value_or(QStringLiteral("unknown"));
}

int RustFfiBindings::coredStart() {
    if (!functions().vlk_cored_start)
        return unsupportedByCore;
    const int port = m_functions.vlk_cored_start(0); // any free one
    if (port >= 0) {
        log(QStringLiteral("coredStart(port=0) -> bound on 127.0.0.1:%1").arg(port));
        return port;
    }
    m_pendingLastError = lastError(); // the caller may ask for it too
    log(QStringLiteral("coredStart(port=0) -> %1 (error: %2)")
            .arg(QString::number(port), m_pendingLastError.value_or(QStringLiteral("(none)"))));
    return port;
}

int RustFfiBindings::coredStop() {
    if (!functions().vlk_cored_stop)
        return unsupportedByCore;
    const int result = m_functions.vlk_cored_stop();
    log(QStringLiteral("coredStop() -> %1").arg(result));
    return result;
}

int RustFfiBindings::coredListeningPort() {
    return functions().vlk_cored_listening_port ? m_functions.vlk_cored_listening_port() : unsupportedByCore;
}

std::optional<Json> RustFfiBindings::probeTun() {
    return readJson("probeTun", m_functions.vlk_tun_probe);
}

std::int64_t RustFfiBindings::startNativeTunAsync(const QStringList& bypassAddresses) {
    if (!functions().vlk_tun_native_start_async) {
        log(QStringLiteral(
            "Async TUN start unavailable on this core; caller should fall back to sync startNativeTun"));
        return unsupportedByCore;
    }
    m_bypassAddresses = bypassAddresses;
    const std::int64_t taskId =
        m_functions.vlk_tun_native_start_async(jsonBytes(Json(bypassAddresses)).constData());
    log(QStringLiteral("startNativeTunAsync(%1 IPs) -> task_id=%2").arg(bypassAddresses.size()).arg(taskId));
    return taskId;
}

int RustFfiBindings::nativeTunStartStatus(std::int64_t taskId) {
    return functions().vlk_tun_native_start_status ? m_functions.vlk_tun_native_start_status(taskId)
                                                   : unsupportedByCore;
}

void RustFfiBindings::forgetNativeTunStart(std::int64_t taskId) {
    if (functions().vlk_tun_native_start_forget)
        m_functions.vlk_tun_native_start_forget(taskId);
}

int RustFfiBindings::setUdpFailLoud(bool isLoud) {
    if (!functions().vlk_set_udp_fail_loud) {
        log(QStringLiteral("setUdpFailLoud skipped — pre-v2.14.0 core"));
        return -1;
    }
    const int result = m_functions.vlk_set_udp_fail_loud(isLoud);
    log(QStringLiteral("setUdpFailLoud(%1) -> %2").arg(word(isLoud)).arg(result));
    return result;
}

int RustFfiBindings::kestrilSubscribe(const QString& configuration) {
    if (!functions().vlk_kestril_subscribe) {
        log(QStringLiteral("Kestril FFI not available"));
        return unsupportedByCore;
    }
    const int status = m_functions.vlk_kestril_subscribe(configuration.toUtf8().constData());
    log(QStringLiteral("kestrilSubscribe() -> %1").arg(status));
    return status;
}

std::optional<Json> RustFfiBindings::kestrilStatus() {
    return readJson("kestrilStatus", m_functions.vlk_kestril_status);
}

std::optional<Json> RustFfiBindings::queryCapabilities() {
    return readJson("queryCapabilities", m_functions.vlk_capabilities);
}

std::optional<Json> RustFfiBindings::queryRuntimeStatus() {
    return readJson("queryRuntimeStatus", m_functions.vlk_runtime_status);
}

std::optional<Json> RustFfiBindings::readObject(const char* label, char* text) {
    const std::optional<QByteArray> bytes = takeBytes(text, m_functions.vlk_frs);
    if (!bytes)
        return std::nullopt;
    try {
        Json value = parseJsonOrThrow(*bytes);
        return value.is_object() ? std::optional(std::move(value)) : std::nullopt;
    } catch (const Error& error) {
        log(QStringLiteral("%1 parse error: %2").arg(QString::fromLatin1(label), error.text()));
        return std::nullopt;
    }
}

void RustFfiBindings::debugTriggerPanic() {
    triggerCrash(functions().vlk_debug_panic, "debugTriggerPanic", "panic");
}

void RustFfiBindings::debugTriggerSegfault() {
    triggerCrash(functions().vlk_debug_segfault, "debugTriggerSegfault", "SIGSEGV");
}

void RustFfiBindings::debugTriggerDivzero() {
    triggerCrash(functions().vlk_debug_divzero, "debugTriggerDivzero", "SIGFPE");
}

void RustFfiBindings::triggerCrash(void (*trigger)(), const char* name, const char* effect) {
    const QString operation = QString::fromLatin1(name);
    if (!trigger)
        throw StateError(operation +
                         QStringLiteral(" called on a core without debug-crash-symbols; gate with "
                                        "hasDebugCrashTriggers"));
    log(QStringLiteral("%1() invoked — process will %2 now").arg(operation, QString::fromLatin1(effect)));
    trigger();
}

} // namespace vossik
