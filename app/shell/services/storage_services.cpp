#include "shell/services/storage_services.h"

namespace vossik {

Task<> StorageServices::finishWriting() {
    constexpr auto limit = std::chrono::seconds(3);
    const Task<> saved = saveAll();
    const Task<> logged = debugLog.written();
    co_await LimitedAwaiter(clock, saved, limit);
    co_await LimitedAwaiter(clock, logged, limit);
}

Task<> StorageServices::saveAll() {
    co_await settings.finishWriting();
    co_await preferences.flush();
}

} // namespace vossik
