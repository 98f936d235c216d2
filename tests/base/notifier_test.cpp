#include "base/async/notifier.h"

#include <gmock/gmock.h>

namespace vossik {
namespace {

using testing::ElementsAre;

TEST(Notifier, TellsChangesOnlyAndNeverAnOlderValueLast) {
    Notifier<int> notifier(1);
    std::vector<int> log;
    const auto corrects = notifier.observe([&](int value) {
        if (value > 9)
            notifier.set(9);
    });
    const auto notes = notifier.observe([&](int value) { log.push_back(value); });
    notifier.set(1);
    notifier.set(2);
    notifier.set(20);
    EXPECT_THAT(log, ElementsAre(2, 9));
}

TEST(Notifier, MayEndInsideTheCallOfAnObserver) {
    auto notifier = std::make_optional<Notifier<int>>();
    int told = 0;
    const auto ends = notifier->observe([&](int) { notifier.reset(); });
    const auto notes = notifier->observe([&](int value) { told = value; });
    notifier->set(2);
    EXPECT_EQ(told, 2);
}

TEST(Stream, ObserversMayEndSubscriptionsInsideTheirCall) {
    Stream<int> stream;
    std::vector<int> log;
    Subscription first, second, third;
    first = stream.listen([&, text = std::string(100, 'x')](int event) {
        first = {};
        second = {};
        third = stream.listen([&](int event) { log.push_back(30 + event); });
        log.push_back(int(text.size()) + event);
    });
    second = stream.listen([&](int event) { log.push_back(20 + event); });
    stream.emit(1);
    stream.emit(2);
    EXPECT_THAT(log, ElementsAre(101, 32));
}

} // namespace
} // namespace vossik
