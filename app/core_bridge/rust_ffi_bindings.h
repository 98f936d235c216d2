// The client's only road to the native core: finds its library, proves whose it is, and calls its functions.
#pragma once

#include "base/async/flow.h"
#include "base/command_runner.h"
#include "base/json.h"
#include "core_bridge/core_functions.h"

#include <array>
#include <map>
#include <stop_token>

namespace vossik {

// What a call answers when the core lacks its function.
inline constexpr int unsupportedByCore = -2;

struct CoreLibraryPlace {
    QString executableFolder;
    QString supportFolder; // the user's application-support folder
    // SHA-1 of the certificate that must have signed the library. Without one the signature is only reported.
    QString signerThumbprint;
};

struct NativeCallResult {
    int status = 0;
    QString errorText; // empty for status 0, or when the core gives no detail
};

// Every call but `initialize`, `isLoaded` and `recoverOrphanedNativeTun` fails with a StateError before the
// library is loaded. Calls that give a task run on a worker; the others answer at once. Nothing stops a call
// on a worker: one that is no longer awaited still ends, logs its status and sets the last error.
class RustFfiBindings {
public:
    RustFfiBindings(CoreLibraryPlace place, CommandRunner& runner, LogLine log);
    virtual ~RustFfiBindings() = default;

    // Loads the library unless that is done; false when it cannot be. Never fails.
    Task<bool> initialize();
    bool isLoaded() const { return m_isLoaded; }
    void ensureInitialized() const;
    // Loads the library too. Fails with a ProviderV3ContractIncompatibility when the core cannot check
    // answers.
    Task<> ensureProviderV3Validator();
    // For workers, which open the library themselves.
    const QString& libraryPath() const { return m_libraryPath; }
    const CoreFunctions& functions() const;
    // A path as log lines may show it: within the installation, or the file's name alone.
    QString describePathForLog(const QString& path) const;

    // --- On a worker ---

    Task<int> init(QString dataFolder);
    // The error comes with the result alone: until somebody asks for it, another call may have ended.
    Task<NativeCallResult> start(QString configuration);
    Task<int> stop();
    Task<int> startNativeTun(QStringList bypassAddresses);
    // The whole new list. Cores that take changes alone get those since the last list.
    Task<int> updateNativeTunBypass(QStringList bypassAddresses, std::stop_token stop = {});
    // As {"R":section}. Cores that take the section alone get that.
    Task<int> reloadRouting(QString routing, std::stop_token stop = {});
    Task<int> swapOutbound(QString outbound);
    // Stale routes removed. Await `initialize` first: before that it can only answer `unsupportedByCore`.
    Task<int> recoverOrphanedNativeTun();
    // Calls the first of these functions that the library exports, with one text or none, and keeps its
    // error.
    virtual Task<NativeCallResult> callOnWorker(std::vector<const char*> names,
                                                std::optional<QString> argument = {});

    // The object that a function of the library gives as JSON, for one text or none; none when it gives
    // anything else.
    virtual Task<std::optional<Json>> readJsonOnWorker(const char* function,
                                                       std::optional<QString> argument = {});

    // --- At once ---

    int setCrashDir(const QString& folder); // -1 when the core lacks it
    int setCoreFileLogEnabled(bool isEnabled);
    // The error of the latest call on a worker, once, else that of the latest call here.
    std::optional<QString> lastError();
    QString coreVersionText();

    int coredStart(); // the port
    int coredStop();
    int coredListeningPort(); // -1: not running

    std::optional<Json> probeTun();
    std::int64_t startNativeTunAsync(const QStringList& bypassAddresses); // the task's id
    int nativeTunStartStatus(std::int64_t taskId);
    void forgetNativeTunStart(std::int64_t taskId);

    int setUdpFailLoud(bool isLoud); // -1 when the core lacks it
    int kestrilSubscribe(const QString& configuration);
    std::optional<Json> kestrilStatus();

    std::optional<Json> queryCapabilities();
    std::optional<Json> queryRuntimeStatus();

    // The object that one of `functions()` gives as JSON; none when the core lacks the function, or gives
    // anything else. The label names the call in the log.
    template <class... Parameters, class... Arguments>
    std::optional<Json> readJson(const char* label, char* (*function)(Parameters...),
                                 Arguments... arguments) {
        ensureInitialized();
        return function ? readObject(label, function(arguments...)) : std::nullopt;
    }

    // These end the process through the core's crash path. Only test builds of the core have them.
    bool hasDebugCrashTriggers() const { return m_functions.vlk_debug_panic; }
    void debugTriggerPanic();
    void debugTriggerSegfault();
    void debugTriggerDivzero();

private:
    Task<bool> load();
    QString locate() const;
    Task<bool> passesSignatureGate(QString path);
    Task<> checkSignatureAfterwards(QString path);
    Task<bool> verifyLibrarySignature(QString path);
    void bind(const CoreLibrary& library, const QString& path);
    void testInPlaceSwap();
    void testSessionTermination();
    void testEmbeddedDaemon();

    // For functions of which a core may know only one of two forms of the argument. The second is tried when
    // the first is refused before it has changed anything, unless it was stopped meanwhile; the one that is
    // taken stays.
    Task<NativeCallResult> callInKnownForm(const char* function,
                                           std::array<std::function<QString()>, 2> forms,
                                           std::function<bool(int status)> isRefusal, std::stop_token stop);

    std::optional<Json> readObject(const char* label, char* text);
    void dropLastError();
    void triggerCrash(void (*trigger)(), const char* name, const char* effect);
    void log(const QString& line) const { m_log(QStringLiteral("[VlkCore] ") + line); }

    const CoreLibraryPlace m_place;
    CommandRunner& m_runner;
    const LogLine m_log;
    SingleFlight<bool> m_loading;
    bool m_isLoaded = false;
    QString m_libraryPath;
    CoreFunctions m_functions;
    std::map<QByteArray, std::size_t> m_knownForms; // by functions
    QStringList m_bypassAddresses;                  // as the core had them last
    std::optional<QString> m_pendingLastError;
};

} // namespace vossik
