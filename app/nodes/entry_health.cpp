#include "nodes/entry_health.h"

#include <algorithm>

namespace vossik {

void EntryHealth::apply(const EntryManifest& manifest) {
    m_members = manifest.pools;
    m_policy = manifest.policy;
    std::erase_if(m_pools, [this](const auto& entry) { return !m_members.contains(entry.first); });
    for (auto& [id, health] : m_pools) {
        std::set<QString> keys;
        for (const EntryMember& member : members(id))
            keys.insert(member.key());
        std::erase_if(health.failed, [&keys](const QString& key) { return !keys.contains(key); });
        std::erase_if(health.successes, [&keys](const auto& entry) { return !keys.contains(entry.first); });
        if (!keys.contains(health.currentKey)) {
            health.currentKey.clear();
            health.switchedAt.reset();
        }
    }
}

void EntryHealth::clear() {
    m_members.clear();
    m_pools.clear();
    m_policy = {};
}

void EntryHealth::probeSoon() {
    for (auto& [id, health] : m_pools) {
        health.step = 0;
        health.nextProbeAt = m_clock.steady();
    }
}

void EntryHealth::forgetFailures() {
    for (auto& [id, health] : m_pools)
        forgetFailures(id);
}

void EntryHealth::forgetFailures(const QString& pool) {
    m_pools[pool].failed.clear();
    m_pools[pool].currentKey.clear();
}

const std::vector<EntryMember>& EntryHealth::members(const QString& pool) const {
    static const std::vector<EntryMember> none;
    const auto found = m_members.find(pool);
    return found == m_members.end() ? none : found->second;
}

std::optional<EntryMember> EntryHealth::firstHealthy(const QString& pool) {
    const std::set<QString>& failed = m_pools[pool].failed;
    for (const EntryMember& member : members(pool))
        if (!member.isProbeOnly && !failed.contains(member.key()))
            return member;
    return std::nullopt;
}

std::optional<EntryMember> EntryHealth::current(const QString& pool) {
    Pool& health = m_pools[pool];
    for (const EntryMember& member : members(pool))
        if (member.key() == health.currentKey && !member.isProbeOnly && !health.failed.contains(member.key()))
            return member;
    const std::optional<EntryMember> first = firstHealthy(pool);
    health.currentKey = first ? first->key() : QString();
    return first;
}

bool EntryHealth::isDegraded(const QString& pool) {
    const std::optional<EntryMember> used = current(pool);
    const auto best = std::ranges::find(members(pool), false, &EntryMember::isProbeOnly);
    return used && best != members(pool).end() && *used != *best;
}

std::vector<EntryMember> EntryHealth::better(const QString& pool) {
    std::vector<EntryMember> found = members(pool);
    if (const std::optional<EntryMember> used = current(pool))
        std::erase_if(found,
                      [&used](const EntryMember& member) { return member.priority <= used->priority; });
    return found;
}

void EntryHealth::goTo(const QString& pool, const std::optional<EntryMember>& member) {
    Pool& health = m_pools[pool];
    health.currentKey = member ? member->key() : QString();
    health.switchedAt = m_clock.steady();
    health.successes.clear();
    waitFor(health, 0);
}

void EntryHealth::waitFor(Pool& health, std::size_t step) {
    health.step = step;
    health.nextProbeAt = m_clock.steady() + m_policy.backoff[std::min(step, m_policy.backoff.size() - 1)];
}

void EntryHealth::markFailed(const QString& pool, const EntryMember& member) {
    const std::optional<EntryMember> used = current(pool);
    m_pools[pool].failed.insert(member.key());
    m_pools[pool].successes.erase(member.key());
    if (used == member)
        goTo(pool, firstHealthy(pool));
}

bool EntryHealth::isProbeDue(const QString& pool) {
    if (better(pool).empty())
        return false;
    Pool& health = m_pools[pool];
    if (health.nextProbeAt)
        return m_clock.steady() >= *health.nextProbeAt;
    waitFor(health, 0);
    return false;
}

std::optional<EntryMember> EntryHealth::noteAnswer(const QString& pool, const EntryMember& member) {
    Pool& health = m_pools[pool];
    health.failed.erase(member.key());
    const std::optional<EntryMember> used = current(pool);
    if (used == member) {
        health.successes.erase(member.key());
        return std::nullopt;
    }
    ++health.successes[member.key()];
    if (health.switchedAt && m_clock.steady() - *health.switchedAt < m_policy.dwell)
        return std::nullopt;
    for (const EntryMember& candidate : better(pool)) {
        if (candidate.isProbeOnly || health.failed.contains(candidate.key()) ||
            health.successes[candidate.key()] < m_policy.successes)
            continue;
        goTo(pool, candidate);
        return candidate;
    }
    return std::nullopt;
}

void EntryHealth::waitLonger(const QString& pool) {
    waitFor(m_pools[pool], m_pools[pool].step + 1);
}

} // namespace vossik
