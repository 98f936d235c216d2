// How a fetch of the account's nodes can end without nodes, beside the failures of the road to the service.
#pragma once

#include "foundation/failures.h"
#include "nodes/subscription_content_reader.h"

namespace vossik {

// The service gives this account no nodes.
class SubscriptionUnavailable : public Error {
public:
    explicit SubscriptionUnavailable(SubscriptionAccessReason reason)
        : Error(codeText(reason))
        , reason(reason) {}
    QString typeName() const override { return QStringLiteral("SubscriptionUnavailable"); }

    const SubscriptionAccessReason reason;
};

// An answer came that has no node in it.
class SubscriptionEmpty : public Error {
public:
    explicit SubscriptionEmpty(EmptySubscription answer)
        : Error(name(answer))
        , answer(answer) {}
    QString typeName() const override { return QStringLiteral("SubscriptionEmpty"); }

    const EmptySubscription answer;
};

// A newer fetch, another airport or another account made this one pointless: a cancellation, not a failure.
class SubscriptionFetchSuperseded : public RequestScopeChanged {
public:
    SubscriptionFetchSuperseded()
        : RequestScopeChanged(
              QStringLiteral("Subscription response discarded because its cache generation changed.")) {}
    QString typeName() const override { return QStringLiteral("SubscriptionFetchSuperseded"); }
};

} // namespace vossik
