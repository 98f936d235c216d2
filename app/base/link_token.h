// The token of a sign-in link, seen by all work that the link's sign-in starts and by nothing else.
#pragma once

#include "base/async/task_local.h"
#include "base/text.h"

namespace vossik {

class LinkTokenScope {
public:
    // Calls the operation now and gives its task. Without a token it runs in the caller's own scope.
    template <class F>
    auto runWithLinkToken(F&& operation, QStringView token) const {
        QString inner = trimmed(token);
        return inner.isEmpty() ? operation() : m_token.with(std::move(inner), std::forward<F>(operation));
    }

    std::optional<QString> linkTokenInScope() const { return m_token.get(); }

private:
    TaskLocal<QString> m_token;
};

} // namespace vossik
