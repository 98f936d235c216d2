// Remembers, from before an order is sent until it is paid or given up, that a plan is being bought: nobody
// orders it a second time meanwhile, whatever happens to the client.
#pragma once

#include "base/async/flow.h"
#include "base/error.h"
#include "base/json.h"

#include <map>

namespace vossik {

class SecureStorageService;

struct PlanOrderFence {
    QString attemptId; // names the order before it has a number
    QString period;
    std::int64_t createdAtUnixMs = 0;
    QString couponCode; // may be empty
    QString orderId;    // empty until the service has told it

    // Fails with a FormatError that names what is wrong.
    static PlanOrderFence fromJson(const Json& record);
    Json toJson() const;
};

// The plan has a fence already.
class PlanOrderPending : public Error {
public:
    explicit PlanOrderPending(PlanOrderFence fence);
    QString typeName() const override { return QStringLiteral("PlanOrderPending"); }

    const PlanOrderFence fence;
};

// One for each plan of an account at an airport; all in one value of secure storage. What cannot be read
// there is a failure and stays as it is. Changes end when they are stored.
class PlanOrderFences {
public:
    explicit PlanOrderFences(SecureStorageService& storage);

    // The name of a plan's fence. Fails with an ArgumentError that names what is missing.
    static QString scopeKey(const QString& airport, const QString& account, std::int64_t planId);

    Task<std::optional<PlanOrderFence>> read(QString scope);
    // Fails with a PlanOrderPending when there is one.
    Task<> reserve(QString scope, PlanOrderFence fence);
    Task<> commitOrderId(QString scope, QString attemptId, QString orderId);
    Task<> clear(QString scope, QString attemptId);

private:
    using Records = std::map<QString, PlanOrderFence>;

    Task<Records> load();
    Task<> change(std::function<void(Records&)> change);
    Task<> changeNow(std::function<void(Records&)> change);

    SecureStorageService& m_storage;
    Serial m_steps;
};

} // namespace vossik
