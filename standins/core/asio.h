// Boost.Asio with its coroutines.
#pragma once

#include <utility> // Asio 1.74 needs it and does not include it

#include <boost/asio.hpp>

namespace standin {

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;
template <class Result = void>
using Async = asio::awaitable<Result>;
inline constexpr asio::use_awaitable_t<> awaited;

// Lets a failed operation come back with its error instead of throwing it.
inline auto into(error_code& error) {
    return asio::redirect_error(awaited, error);
}

} // namespace standin
