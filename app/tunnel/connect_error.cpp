/*
 * Picks the words in which a failure is reported, by rethrowing it and catching the types that
 * carry a message of their own.
 */
#include "tunnel/connect_error.h"

#include "base/command_runner.h"
#include "foundation/failures.h"
#include "proxy_config/proxy_config.h"

namespace vossik {

QString summarizeError(const std::exception_ptr& failure) {
    QString text = errorText(failure);
    // For these two types the bare message replaces what errorText() gave; `failure` must not be
    // null.
    try {
        std::rethrow_exception(failure);
    } catch (const StateError& error) {
        text = error.message();
    } catch (const CommandFailure& error) {
        text = error.message();
    } catch (...) {
    }
    text = text.simplified();
    // A text of 221 characters or more keeps its first 220 and gains three dots, so it comes out
    // 223 long.
    return text.size() <= 220 ? text : text.left(220) + QStringLiteral("...");
}

std::optional<QString> userTextOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const ConnectError& error) {
        return error.message();
    } catch (const RoutingRegexUnsupported& error) {
        return error.message();
    } catch (const LabelledError& error) {
        return error.text();
    } catch (const BracketedError& error) {
        return error.text();
    } catch (...) {
        return std::nullopt;
    }
}

QString pausedByServiceText(const std::optional<QString>& reason) {
    const QString text = QStringLiteral("已被远程停用");
    return reason && !reason->isEmpty() ? text + QStringLiteral("：") + *reason : text;
}

} // namespace vossik
