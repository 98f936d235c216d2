/*
 * Keeps one shared state per wish, where later events only set flags that its holder reads through
 * isWanted(). The list holds weak pointers, so a wish lives no longer than its holders, and each
 * pass over the list drops the dead ones.
 */
#include "tunnel/connect_wish.h"

namespace vossik {

bool ConnectWish::isWanted() const {
    // Being overtaken is put off until end() clears isAtWork; a cancel or a new epoch counts at
    // once.
    return !m_state->isCancelled && (m_state->isAtWork || !m_state->isOvertaken) &&
           m_state->epochs.isCurrent(m_state->epoch);
}

ConnectWish ConnectWishes::add(ConnectOrigin origin) {
    // Runs before the new wish joins the list, or it would overtake itself.
    if (origin == ConnectOrigin::user)
        forEach([](ConnectWish::State& wish) { wish.isOvertaken |= wish.origin != ConnectOrigin::recovery; });
    const auto state = std::make_shared<ConnectWish::State>(m_epochs, m_epochs.current(), origin);
    m_wishes.push_back(state);
    return ConnectWish(state);
}

void ConnectWishes::overtakeRecovery() {
    forEach([](ConnectWish::State& wish) { wish.isOvertaken |= wish.origin == ConnectOrigin::recovery; });
}

void ConnectWishes::cancelAll() {
    forEach([](ConnectWish::State& wish) { wish.isCancelled = true; });
}

void ConnectWishes::forEach(const std::function<void(ConnectWish::State&)>& change) {
    std::erase_if(m_wishes, [&change](const std::weak_ptr<ConnectWish::State>& one) {
        const auto wish = one.lock();
        if (wish)
            change(*wish);
        return !wish;
    });
}

} // namespace vossik
