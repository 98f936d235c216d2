/*
 * The tests send method calls over named channels and look at what arrives and what is answered.
 * Calls and replies are delivered by the event loop and not inside invokeMethod, so each test
 * settles before it checks. Handlers belong to the messenger under the channel's name, and an
 * error or a missing answer comes back as a reply of its own type.
 */
#include "engine/messenger.h"
#include "tests/support/async.h"
#include <gtest/gtest.h>

namespace vossik {

TEST(Messages, KeepTheKindsOfValuesApart) {
    // Four entries hold a seven that differs only in its kind, so a conversion on the way would
    // make the comparisons below fail.
    const Value sent = ValueMap{{"int32", std::int32_t(7)},
                                {"int64", std::int64_t(7)},
                                {"double", 7.0},
                                {"text", "7"},
                                {"nothing", Value()},
                                {"list", ValueList{true, ValueMap{{"x", 1.5}}}}};
    Messenger messenger;
    MethodChannel channel(messenger, "values");
    Value arrived;
    channel.setMethodCallHandler([&](const MethodCall& call, MethodResult& result) {
        arrived = call.arguments;
        result.success(call.arguments);
    });
    MethodReply reply;
    channel.invokeMethod("echo", sent, [&](const MethodReply& answer) { reply = answer; });
    settle();
    // Equal values are of the same kind.
    EXPECT_EQ(arrived, sent);
    EXPECT_EQ(std::get<Value>(reply), sent);
}

TEST(Messages, ACallOutlivesItsChannelAndIsNeverNested) {
    Messenger messenger;
    std::vector<std::string> arrived;
    // This channel object is gone at the end of the statement, yet its handler stays. The two
    // calls below go through other short-lived objects with the same name and arrive in the order
    // they were sent.
    MethodChannel(messenger, "power").setMethodCallHandler([&](const MethodCall& call, MethodResult&) {
        arrived.push_back(call.method);
    });
    MethodChannel(messenger, "power").invokeMethod("systemWillSleep");
    MethodChannel(messenger, "power").invokeMethod("systemDidWake");
    EXPECT_TRUE(arrived.empty());
    settle();
    EXPECT_EQ(arrived, (std::vector<std::string>{"systemWillSleep", "systemDidWake"}));
}

TEST(Messages, WhatNobodyAnswersIsNotImplemented) {
    Messenger messenger;
    MethodChannel channel(messenger, "geometry");
    std::vector<MethodReply> replies;
    auto keep = [&](const MethodReply& reply) { replies.push_back(reply); };
    channel.setMethodCallHandler([&](const MethodCall& call, MethodResult& result) {
        if (call.method == "fail")
            result.error("CODE", "What went wrong.");
    });
    channel.invokeMethod("fail", {}, keep);
    // The handler returns without touching the result, and that counts as not implemented.
    channel.invokeMethod("unknown", {}, keep);
    // The first two calls have to be delivered before the handler is removed, otherwise they would
    // find none.
    settle();
    channel.setMethodCallHandler({});
    channel.invokeMethod("fail", {}, keep);
    settle();

    ASSERT_EQ(replies.size(), 3u);
    EXPECT_EQ(std::get<MethodError>(replies[0]).code, "CODE");
    EXPECT_TRUE(std::holds_alternative<MethodNotImplemented>(replies[1]));
    EXPECT_TRUE(std::holds_alternative<MethodNotImplemented>(replies[2]));
}

} // namespace vossik
