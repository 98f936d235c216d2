#include "engine/messenger.h"

#include <QObject>

namespace vossik {

struct Messenger::Private {
    std::map<std::string, MethodCallHandler> handlers;
    // Calls that are still on their way end with it.
    QObject deliveries;
};

Messenger::Messenger()
    : m(std::make_unique<Private>()) {}

Messenger::~Messenger() = default;

void Messenger::setHandler(const std::string& channel, MethodCallHandler handler) {
    if (handler)
        m->handlers[channel] = std::move(handler);
    else
        m->handlers.erase(channel);
}

void Messenger::send(const std::string& channel, MethodCall call, MethodReplyHandler onReply) {
    auto deliver = [this, channel, call = std::move(call), onReply = std::move(onReply)] {
        MethodResult result;
        if (const auto found = m->handlers.find(channel); found != m->handlers.end()) {
            const MethodCallHandler handler = found->second; // it may replace itself while it runs
            handler(call, result);
        }
        if (onReply)
            onReply(result.reply());
    };
    QMetaObject::invokeMethod(&m->deliveries, std::move(deliver), Qt::QueuedConnection);
}

} // namespace vossik
