#include "engine/method_channel.h"

#include "engine/messenger.h"
#include <QtGlobal>

namespace vossik {

void MethodResult::answer(MethodReply reply) {
    Q_ASSERT_X(!m_answered, "MethodResult", "a call has one answer");
    m_reply = std::move(reply);
    m_answered = true;
}

MethodChannel::MethodChannel(Messenger& messenger, std::string name)
    : m_messenger(messenger)
    , m_name(std::move(name)) {}

void MethodChannel::setMethodCallHandler(MethodCallHandler handler) {
    m_messenger.setHandler(m_name, std::move(handler));
}

void MethodChannel::invokeMethod(std::string method, Value arguments, MethodReplyHandler onReply) {
    m_messenger.send(m_name, {std::move(method), std::move(arguments)}, std::move(onReply));
}

} // namespace vossik
