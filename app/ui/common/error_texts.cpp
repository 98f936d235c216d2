/*
 * Sorts failures by type and by words in their message, to pick a short localized text or to tell
 * whether the network was only briefly away. For texts, sessionAwareErrorMessage looks for an
 * ended session first and then hands over to networkErrorMessage, which asks knownNetworkError and
 * falls back to a general text. isTransientNetworkError goes by the exception's type first and its
 * text second. Nothing here keeps state between calls.
 */
#include "ui/common/error_texts.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/failures.h"

#include <QSet>

namespace vossik {

// Compares with case, so callers that pass lower-cased text need lower-case parts.
static bool containsAny(const QString& text, std::initializer_list<QStringView> parts) {
    return std::ranges::any_of(parts, [&text](QStringView part) { return text.contains(part); });
}

bool isOfMissingCore(QStringView message) {
    return message.contains(u"provider_v3_response_validator_unavailable");
}

std::optional<QString> knownNetworkError(const std::exception_ptr& error, const AppLocalizations& strings) {
    const QString text = errorText(error).toLower();
    const QString type = errorTypeName(error);
    // The first match wins, so the order decides. An RhttpNetworkException with "connection timed
    // out" gets the text for trying later, since the timeout is looked for before the type.
    if (isOfMissingCore(text))
        return strings.bundledEngineStartFailed();
    if (containsAny(text, {u"timed out", u"timeout"}))
        return strings.networkErrorTryLater();
    if (type == u"RhttpNetworkException" ||
        containsAny(text, {u"failed host lookup", u"socketexception", u"connection reset",
                           u"connection refused", u"dns"}))
        return strings.networkError();
    // "http 5" covers the whole range of server errors, such as "http 503".
    if (type == u"FormatError" || containsAny(text, {u"formatexception", u"unexpected character", u"http 5"}))
        return strings.serverError();
    return std::nullopt;
}

QString networkErrorMessage(const std::exception_ptr& error, const AppLocalizations& strings) {
    return knownNetworkError(error, strings).value_or(strings.networkErrorTryLater());
}

QString sessionAwareErrorMessage(const std::exception_ptr& error, const AppLocalizations& strings) {
    // Comes before the network checks: a message with both "3003" and "timeout" asks the user to
    // sign in. The text keeps its case here.
    if (containsAny(errorText(error), {u"2002", u"3003", u"请重新登录", u"尚未同步", u"登录已过期"}))
        return strings.loginSessionExpired();
    return networkErrorMessage(error, strings);
}

QString ellipsize(const QString& text, qsizetype units) {
    // A limit of 0 or less means no limit. The ellipsis is added after the cut, so a limit of 160
    // can give 161 units.
    return units <= 0 || text.size() <= units ? text : cutUnits(text, units) + u'…';
}

QString shortErrorText(const std::exception_ptr& error) {
    return ellipsize(errorText(error), 160);
}

void recordNetworkEvent(Breadcrumbs& diagnostics, const QString& text) {
    diagnostics.record(text, QStringLiteral("network"));
}

constexpr std::initializer_list<QStringView> lookupFailures{
    u"failed host lookup", u"no address associated with hostname", u"temporary failure in name resolution",
    u"name or service not known"};

// Expects text that is lower-cased already.
static bool saysUnreachable(const QString& lowerText) {
    return containsAny(lowerText, lookupFailures) ||
           containsAny(lowerText, {u"operation not permitted", u"nodename nor servname",
                                   u"network is unreachable", u"host is unreachable", u"no route to host",
                                   u"connection refused", u"network is down", u"host is down"});
}

bool isTransientNetworkError(const std::exception_ptr& error) {
    try {
        // Rethrowing is the way to reach the concrete type behind the pointer, which therefore
        // must not be null.
        std::rethrow_exception(error);
    } catch (const EncryptedHttpException& failure) {
        const QString text = failure.text().toLower();
        return failure.isClockFailure || failure.isIntegrityFailure || failure.code() == 0 ||
               failure.code() == 2001 || containsAny(text, lookupFailures) ||
               containsAny(text, {u"all middleware attempts failed", u"no middleware available",
                                  u"subscription", u"订阅内容失败", u"获取订阅"});
    } catch (const RhttpNetworkException& failure) {
        static const QSet<int> codes{1234, 10050, 10051, 10057, 10061, 10064, 10065};
        return failure.isTransient || saysUnreachable(failure.message().toLower()) ||
               (failure.systemError && codes.contains(*failure.systemError));
    } catch (const SystemError& failure) { // of a WebSocket
        return saysUnreachable(failure.message().toLower());
    } catch (const ArgumentError& failure) {
        // A WebSocket was closed with a code that programs may not send.
        const QString& text = failure.message();
        // All three parts are required, so that other argument errors do not count as transient.
        return text.contains(u"close code") && text.contains(u"1000") && text.contains(u"3000-4999");
    } catch (...) {
        return false;
    }
}

} // namespace vossik
