// Which entry of each pool is in use, which have failed, and when to try the better ones again.
#pragma once

#include "base/async/clock.h"
#include "nodes/entry_manifest.h"

#include <set>

namespace vossik {

class EntryHealth {
public:
    explicit EntryHealth(Clock& clock)
        : m_clock(clock) {}

    // Keeps what is known of the members that stay.
    void apply(const EntryManifest& manifest);
    void clear();
    // Better entries are tried with the next look.
    void probeSoon();
    // The network was away, or all entries have failed: that says nothing about any of them.
    void forgetFailures();
    void forgetFailures(const QString& pool);

    // The one to dial; none when all have failed.
    std::optional<EntryMember> current(const QString& pool);
    // It is not the best that the pool has.
    bool isDegraded(const QString& pool);
    const std::vector<EntryMember>& members(const QString& pool) const;
    std::vector<EntryMember> better(const QString& pool);

    void markFailed(const QString& pool, const EntryMember& member);
    bool isProbeDue(const QString& pool);
    // It answered. Gives the member itself when the pool goes back to it.
    std::optional<EntryMember> noteAnswer(const QString& pool, const EntryMember& member);
    void waitLonger(const QString& pool);

private:
    struct Pool {
        QString currentKey; // empty for none
        std::set<QString> failed;
        std::map<QString, int> successes;
        std::optional<std::chrono::nanoseconds> switchedAt;
        std::optional<std::chrono::nanoseconds> nextProbeAt;
        std::size_t step = 0;
    };
    std::optional<EntryMember> firstHealthy(const QString& pool);
    void goTo(const QString& pool, const std::optional<EntryMember>& member);
    void waitFor(Pool& health, std::size_t step);

    Clock& m_clock;
    std::map<QString, std::vector<EntryMember>> m_members;
    EntryProbePolicy m_policy;
    std::map<QString, Pool> m_pools;
};

} // namespace vossik
