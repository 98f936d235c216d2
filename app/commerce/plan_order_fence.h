// Remembers, from before an order is sent until it is paid or given up, that a plan is being bought: nobody
// orders it a second time meanwhile, whatever happens to the client.
#pragma once

#include "base/async/flow.h"
#include "base/json.h"

#include <map>

namespace vossik {

class PreferencesStore;
class SecureStorageService;

struct PlanOrderFence {
    QString attemptId; // names the order before it has a number
    QString period;
    std::int64_t createdAtUnixMs = 0; // when the order last went out
    QString couponCode;               // may be empty
    QString orderId;                  // empty until the service has told it
    std::int64_t paymentAtUnixMs = 0; // when a payment last began that may arrive
    // The numbers of all orders that there were before; none when nobody could tell.
    std::optional<QStringList> knownOrders = {};

    bool isSameWish(const PlanOrderFence& other) const {
        return period == other.period && couponCode == other.couponCode;
    }

    // Fails with a FormatError that names what is wrong.
    static PlanOrderFence fromJson(const Json& record);
    Json toJson() const;
};

// One for each plan of an account at an airport; all in one value of secure storage. What cannot be read
// there is a failure and stays as it is. Changes end when they are stored.
class PlanOrderFences {
public:
    PlanOrderFences(SecureStorageService& storage, PreferencesStore& preferences);

    // The name of a plan's fence. Fails with an ArgumentError that names what is missing.
    static QString scopeKey(const QString& airport, const QString& account, std::int64_t planId);

    Task<std::optional<PlanOrderFence>> read(QString scope);
    // Fails when there is one.
    Task<> reserve(QString scope, PlanOrderFence fence);
    // Replaces the fence of the same attempt.
    Task<> update(QString scope, PlanOrderFence fence);
    Task<> clear(QString scope, QString attemptId);
    // Moves all away when they cannot be read.
    Task<> setAside();

private:
    using Records = std::map<QString, PlanOrderFence>;

    Task<Records> load();
    Task<> change(std::function<void(Records&)> change);
    Task<> changeNow(std::function<void(Records&)> change);
    Task<> setAsideNow();

    SecureStorageService& m_storage;
    PreferencesStore& m_preferences;
    Serial m_steps;
};

} // namespace vossik
