// A named channel by which the runner and the application call methods of each other.
#pragma once

#include "engine/value.h"
#include <functional>
#include <string>
#include <variant>

namespace vossik {

class Messenger;

struct MethodCall {
    std::string method;
    Value arguments;
};

struct MethodError {
    std::string code;
    std::string message;
};
struct MethodNotImplemented {};
using MethodReply = std::variant<Value, MethodError, MethodNotImplemented>;

// Takes the one answer to a call, before the handler returns. A call without an answer counts as not
// implemented.
class MethodResult {
public:
    void success(Value value = {}) { answer(std::move(value)); }
    void error(std::string code, std::string message) {
        answer(MethodError{std::move(code), std::move(message)});
    }
    void notImplemented() { answer(MethodNotImplemented{}); }

    const MethodReply& reply() const { return m_reply; }

private:
    void answer(MethodReply reply);

    MethodReply m_reply = MethodNotImplemented{};
    bool m_answered = false;
};

using MethodCallHandler = std::function<void(const MethodCall&, MethodResult&)>;
using MethodReplyHandler = std::function<void(const MethodReply&)>;

// Holds nothing but the way to the messenger: a call in flight outlives the channel object, and so does a
// handler, until it is set to none.
class MethodChannel {
public:
    MethodChannel(Messenger& messenger, std::string name);

    void setMethodCallHandler(MethodCallHandler handler);
    // The call and its reply are delivered on later turns of the event loop.
    void invokeMethod(std::string method, Value arguments = {}, MethodReplyHandler onReply = {});

private:
    Messenger& m_messenger;
    std::string m_name;
};

} // namespace vossik
