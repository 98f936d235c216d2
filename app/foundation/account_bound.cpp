/*
 * Objects enter the list when they are built and leave it when they are destroyed.
 */
#include "foundation/account_bound.h"

#include <ranges>

namespace vossik {

AccountBound::AccountBound(AccountBoundList& all)
    : m_list(all) {
    m_list.m_all.push_back(this);
}

AccountBound::~AccountBound() {
    std::erase(m_list.m_all, this);
}

Task<> AccountBoundList::leaveAccount() {
    std::exception_ptr failure;
    // The loop suspends at co_await, and an object built meanwhile may make m_all reallocate; the
    // copy's iterators stay valid.
    const auto all = m_all;
    for (AccountBound* const one : std::views::reverse(all)) {
        try {
            co_await one->leaveAccount();
        } catch (const std::exception&) {
            if (!failure)
                failure = std::current_exception();
        }
    }
    if (failure)
        std::rethrow_exception(failure);
}

} // namespace vossik
