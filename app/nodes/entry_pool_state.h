// Which entry of each pool is in use, which have failed, and when to try the better ones again.
#pragma once

#include "base/async/clock.h"
#include "nodes/entry_pool_manifest.h"

#include <set>

namespace vossik {

class EntryPoolState {
public:
    explicit EntryPoolState(Clock& clock)
        : m_clock(clock) {}

    // Keeps what is known of the members that stay.
    void applyManifest(const EntryPoolManifest& manifest);
    void reset();
    // Better entries are tried with the next look.
    void resetBackoff();
    // All entries have failed, which says nothing about any of them.
    void forgetFailures(const QString& pool);

    // The one to dial; none when all have failed. The pool stays with it until it fails or a better one has
    // proved itself.
    std::optional<EntryPoolMember> currentMember(const QString& pool);
    // The same for who does not dial it.
    std::optional<EntryPoolMember> peekCurrentMember(const QString& pool) const;
    // It is not the best that the pool has.
    bool isDegraded(const QString& pool);
    const std::vector<EntryPoolMember>& members(const QString& pool) const;
    std::vector<EntryPoolMember> betterMembers(const QString& pool);

    void markFailed(const QString& pool, const EntryPoolMember& member);
    bool isProbeDue(const QString& pool);
    // It answered. Gives the member itself when the pool goes back to it.
    std::optional<EntryPoolMember> recordProbeSuccess(const QString& pool, const EntryPoolMember& member);
    void advanceBackoff(const QString& pool);

private:
    struct PoolHealth {
        QString currentKey; // empty for none
        std::set<QString> failedKeys;
        std::map<QString, int> successCounts;
        std::optional<std::chrono::nanoseconds> switchedAt;
        std::optional<std::chrono::nanoseconds> nextProbeAt;
        std::size_t backoffStep = 0;
    };
    std::optional<EntryPoolMember> firstHealthy(const QString& pool) const;
    void goTo(const QString& pool, const std::optional<EntryPoolMember>& member);
    void waitFor(PoolHealth& health, std::size_t step);

    Clock& m_clock;
    std::map<QString, std::vector<EntryPoolMember>> m_members;
    EntryProbePolicy m_policy;
    std::map<QString, PoolHealth> m_pools;
};

} // namespace vossik
