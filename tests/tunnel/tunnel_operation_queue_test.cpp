#include "tunnel/tunnel_operation_queue.h"

#include "base/error.h"
#include "tests/support/async.h"

#include <gtest/gtest.h>

namespace vossik {

TEST(TunnelOperationQueue, RunsOneAfterTheOtherWhateverFails) {
    TunnelOperationQueue queue;
    std::vector<long> countsAtStart;
    const Completer<int> first;
    const auto failing = queue.enqueue(true, [&] {
        countsAtStart.push_back(queue.transactionalCount());
        return first.task();
    });
    const auto second = queue.enqueue(true, [&] {
        countsAtStart.push_back(queue.transactionalCount());
        return Completer<bool>().task();
    });
    EXPECT_TRUE(countsAtStart.empty());
    EXPECT_EQ(queue.transactionalCount(), 2);
    settle();
    EXPECT_EQ(countsAtStart, std::vector<long>{2});

    first.fail(std::make_exception_ptr(StateError(QStringLiteral("no"))));
    EXPECT_THROW(await(failing), StateError);
    settle();
    EXPECT_EQ(countsAtStart, (std::vector<long>{2, 1}));
}

TEST(TunnelOperationQueue, MarksReconnectsBehindTransactionalWork) {
    TunnelOperationQueue queue;
    const auto reconnect = [](bool isTransactional) {
        const Completer<bool> done;
        done.complete(isTransactional);
        return done.task();
    };
    EXPECT_FALSE(await(queue.queueReconnect(false, reconnect)));
    const auto accepted = queue.queueReconnect(true, reconnect);
    EXPECT_TRUE(await(queue.queueReconnect(false, reconnect)));
    settle();
    EXPECT_EQ(queue.transactionalCount(), 0);
    EXPECT_FALSE(await(queue.queueReconnect(false, reconnect)));
}

} // namespace vossik
