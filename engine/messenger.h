// Carries the calls of all method channels from one side to the other, through the event loop.
#pragma once

#include "engine/method_channel.h"
#include <memory>
#include <string>

namespace vossik {

class Messenger {
public:
    Messenger();
    ~Messenger();

    // No handler takes the present one away.
    void setHandler(const std::string& channel, MethodCallHandler handler);
    void send(const std::string& channel, MethodCall call, MethodReplyHandler onReply);

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
