#include "tunnel/connection_epoch.h"

namespace vossik {

Task<bool> fenceConnectionEpoch(ConnectionEpoch& epochs, std::uint64_t epoch, std::function<void()> onStale,
                                std::function<void(std::exception_ptr)> onError,
                                std::function<Task<>()> cleanUp) {
    if (epochs.isCurrent(epoch))
        co_return true;
    if (onStale)
        onStale();
    try {
        co_await cleanUp();
    } catch (const std::exception&) {
        if (onError)
            onError(std::current_exception());
    }
    co_return false;
}

} // namespace vossik
