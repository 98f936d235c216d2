#include "nodes/entry_pool_state.h"

#include <algorithm>

namespace vossik {

void EntryPoolState::applyManifest(const EntryPoolManifest& manifest) {
    m_members = manifest.pools;
    m_policy = manifest.probePolicy;
    std::erase_if(m_pools, [this](const auto& entry) { return !m_members.contains(entry.first); });
    for (auto& [id, health] : m_pools) {
        std::set<QString> keys;
        for (const EntryPoolMember& member : members(id))
            keys.insert(member.key());
        std::erase_if(health.failedKeys, [&keys](const QString& key) { return !keys.contains(key); });
        std::erase_if(health.successCounts,
                      [&keys](const auto& entry) { return !keys.contains(entry.first); });
        if (!keys.contains(health.currentKey)) {
            health.currentKey.clear();
            health.switchedAt.reset();
        }
    }
}

void EntryPoolState::reset() {
    m_members.clear();
    m_pools.clear();
    m_policy = {};
}

void EntryPoolState::resetBackoff() {
    for (auto& [id, health] : m_pools) {
        health.backoffStep = 0;
        health.nextProbeAt = m_clock.steady();
    }
}

void EntryPoolState::forgetFailures(const QString& pool) {
    m_pools[pool].failedKeys.clear();
    m_pools[pool].currentKey.clear();
}

const std::vector<EntryPoolMember>& EntryPoolState::members(const QString& pool) const {
    static const std::vector<EntryPoolMember> none;
    const auto found = m_members.find(pool);
    return found == m_members.end() ? none : found->second;
}

std::optional<EntryPoolMember> EntryPoolState::firstHealthy(const QString& pool) const {
    const auto health = m_pools.find(pool);
    for (const EntryPoolMember& member : members(pool))
        if (!member.probeOnly &&
            (health == m_pools.end() || !health->second.failedKeys.contains(member.key())))
            return member;
    return std::nullopt;
}

std::optional<EntryPoolMember> EntryPoolState::peekCurrentMember(const QString& pool) const {
    if (const auto found = m_pools.find(pool); found != m_pools.end()) {
        const PoolHealth& health = found->second;
        for (const EntryPoolMember& member : members(pool))
            if (member.key() == health.currentKey && !member.probeOnly &&
                !health.failedKeys.contains(member.key()))
                return member;
    }
    return firstHealthy(pool);
}

std::optional<EntryPoolMember> EntryPoolState::currentMember(const QString& pool) {
    const std::optional<EntryPoolMember> member = peekCurrentMember(pool);
    m_pools[pool].currentKey = member ? member->key() : QString();
    return member;
}

bool EntryPoolState::isDegraded(const QString& pool) {
    const std::optional<EntryPoolMember> used = currentMember(pool);
    const auto best = std::ranges::find(members(pool), false, &EntryPoolMember::probeOnly);
    return used && best != members(pool).end() && *used != *best;
}

std::vector<EntryPoolMember> EntryPoolState::betterMembers(const QString& pool) {
    std::vector<EntryPoolMember> found = members(pool);
    if (const std::optional<EntryPoolMember> used = currentMember(pool))
        std::erase_if(found,
                      [&used](const EntryPoolMember& member) { return member.priority <= used->priority; });
    return found;
}

void EntryPoolState::goTo(const QString& pool, const std::optional<EntryPoolMember>& member) {
    PoolHealth& health = m_pools[pool];
    health.currentKey = member ? member->key() : QString();
    health.switchedAt = m_clock.steady();
    health.successCounts.clear();
    waitFor(health, 0);
}

void EntryPoolState::waitFor(PoolHealth& health, std::size_t step) {
    health.backoffStep = step;
    health.nextProbeAt = m_clock.steady() + m_policy.backoff[std::min(step, m_policy.backoff.size() - 1)];
}

void EntryPoolState::markFailed(const QString& pool, const EntryPoolMember& member) {
    const std::optional<EntryPoolMember> used = currentMember(pool);
    m_pools[pool].failedKeys.insert(member.key());
    m_pools[pool].successCounts.erase(member.key());
    if (used == member)
        goTo(pool, firstHealthy(pool));
}

bool EntryPoolState::isProbeDue(const QString& pool) {
    if (betterMembers(pool).empty())
        return false;
    PoolHealth& health = m_pools[pool];
    if (health.nextProbeAt)
        return m_clock.steady() >= *health.nextProbeAt;
    waitFor(health, 0);
    return false;
}

std::optional<EntryPoolMember> EntryPoolState::recordProbeSuccess(const QString& pool,
                                                                  const EntryPoolMember& member) {
    PoolHealth& health = m_pools[pool];
    health.failedKeys.erase(member.key());
    const std::optional<EntryPoolMember> used = currentMember(pool);
    if (used == member) {
        health.successCounts.erase(member.key());
        return std::nullopt;
    }
    ++health.successCounts[member.key()];
    if (health.switchedAt && m_clock.steady() - *health.switchedAt < m_policy.dwell)
        return std::nullopt;
    for (const EntryPoolMember& candidate : betterMembers(pool)) {
        if (candidate.probeOnly || health.failedKeys.contains(candidate.key()) ||
            health.successCounts[candidate.key()] < m_policy.failbackSuccesses)
            continue;
        goTo(pool, candidate);
        return candidate;
    }
    return std::nullopt;
}

void EntryPoolState::advanceBackoff(const QString& pool) {
    waitFor(m_pools[pool], m_pools[pool].backoffStep + 1);
}

} // namespace vossik
