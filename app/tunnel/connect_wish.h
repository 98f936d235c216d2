// Whether a connect is still wanted. Each wish for one is an object of its own, made where it arises and
// handed down to the last step; every step asks it before it goes on.
#pragma once

#include "tunnel/connection_epoch.h"

#include <functional>
#include <memory>
#include <vector>

namespace vossik {

// Who wants the connection; `recovery` is the client that gets a lost one back.
enum class ConnectOrigin { user, client, recovery };

class ConnectWish {
public:
    // No longer once somebody disconnects, the user signs out or the client ends. One that was overtaken runs
    // to its end only where the core already works on it.
    bool isWanted() const;
    // The user has asked for another connect since.
    bool isOvertaken() const { return m_state->isOvertaken; }

    // Around the core's work on it.
    void begin() const { m_state->isAtWork = true; }
    void end() const { m_state->isAtWork = false; }

    // In which it arose: for what guards the connection that comes of it.
    std::uint64_t epoch() const { return m_state->epoch; }

private:
    friend class ConnectWishes;
    struct State {
        const ConnectionEpoch& epochs;
        const std::uint64_t epoch;
        const ConnectOrigin origin;
        bool isAtWork = false;
        bool isOvertaken = false;
        bool isCancelled = false;
    };
    explicit ConnectWish(std::shared_ptr<State> state)
        : m_state(std::move(state)) {}

    std::shared_ptr<State> m_state;
};

class ConnectWishes {
public:
    explicit ConnectWishes(const ConnectionEpoch& epochs)
        : m_epochs(epochs) {}

    // One of the user overtakes the others, but not the recovery; the client's own overtake none.
    ConnectWish add(ConnectOrigin origin);
    // By a connect that reaches the core. One that is refused before that leaves the recovery running.
    void overtakeRecovery();
    // Somebody disconnects or signs out.
    void cancelAll();

private:
    void forEach(const std::function<void(ConnectWish::State&)>& change);

    const ConnectionEpoch& m_epochs;
    std::vector<std::weak_ptr<ConnectWish::State>> m_wishes;
};

} // namespace vossik
