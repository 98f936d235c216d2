/*
 * Turns an error into text for the user, with a trace ID that ties what is on the screen to a
 * journal line and a reported event. describeUserVisibleError() builds and records this; the free
 * functions find the ErrorDisplay through the parents of a widget, up to one that
 * setErrorDisplay() has marked. Translation comes after that, because it recognises some failures
 * by Chinese phrases in the finished message.
 */
#include "ui/common/error_display.h"

#include "base/error.h"
#include "base/error_as.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "foundation/identifiers.h"
#include "foundation/redaction.h"
#include "foundation/refusals.h"
#include "ui/common/error_texts.h"
#include "ui/common/feedback_toast.h"

namespace vossik {

// A text that a screen shows as a failure, without one that was thrown.
class ShownText : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("String"); }
};

static QString orUnknown(const QString& detail) {
    return detail.isEmpty() ? QStringLiteral("未知错误") : detail;
}

ErrorDisplay::ErrorDisplay(ErrorSources& sources, Clock& clock, RandomSource& random)
    : m_sources(sources)
    , m_clock(clock)
    , m_random(random) {}

// Besides building the texts, each call writes to the journal and reports an event. Calling it
// twice for one failure records it twice, and under two IDs unless the error carries its own.
UserVisibleError ErrorDisplay::describeUserVisibleError(const std::exception_ptr& error,
                                                        const QString& scenario, bool withErrorPrefix) {
    using namespace std::chrono_literals;
    const auto* serviceError = errorAs<EncryptedHttpException>(error);
    const QString raw = trimmed(serviceError ? serviceError->message() : errorText(error));
    TextReplacements entries;
    // The replacements are patterns, so a host is escaped; otherwise the dot in "a.example" would
    // match any character.
    for (const auto& [host, label] : m_sources.entryLabels())
        entries.emplace_back(QRegularExpression::escape(host), label);
    const QString shown = friendlyErrorText(raw, entries);
    const QString entry = friendlyErrorHint(raw, entries);

    // An old failover says nothing about this error: one recorded 59 seconds ago is still told,
    // one of 60 seconds is dropped.
    auto attempts = m_sources.lastFailover();
    if (attempts && m_clock.now() - attempts->recordedAt >= 60s)
        attempts.reset();

    UserVisibleError result;
    result.message = m_sources.userFacingApiMessage(error, attempts, withErrorPrefix, raw, shown);
    std::optional<QString> attached;
    try {
        attached = m_sources.traceIdOf(error);
    } catch (const std::exception&) {
        // A fresh one does as well.
    }
    result.traceId = attached ? *attached : newTraceId(scenario);

    const QString name = trimmed(scenario);
    const QString type = errorTypeName(error);
    const QString tag = cutCodePoints(name.isEmpty() ? QStringLiteral("user-visible-error") : name, 96);
    const QString typeTag = cutCodePoints(type, 96);
    const QString detail = cutCodePoints(orUnknown(shown), 512);
    m_sources.appendErrorJournalLine(tag, QStringLiteral("trace_id=") + result.traceId +
                                              QStringLiteral(" type=") + typeTag +
                                              QStringLiteral(" detail=") + detail);
    m_sources.reportErrorEvent(result.traceId, tag, typeTag, detail);

    QStringList lines;
    if (!name.isEmpty())
        lines += QStringLiteral("场景: ") + name;
    if (!entry.isEmpty())
        lines += QStringLiteral("入口: ") + entry;
    lines += QStringLiteral("关联ID: ") + result.traceId;
    lines += QStringLiteral("错误类型: ") + type;
    if (serviceError && serviceError->httpStatus)
        lines += QStringLiteral("status: ") + QString::number(*serviceError->httpStatus);
    // With 2 of 3 entries failed, one of them on DNS, the line ends in "2/3 (DNS 失败 1)".
    if (attempts) {
        QString line =
            QStringLiteral("尝试入口数: %1/%2").arg(attempts->failedAttempts).arg(attempts->candidates);
        if (attempts->dnsFailures > 0)
            line += QStringLiteral(" (DNS 失败 %1)").arg(attempts->dnsFailures);
        lines += line;
    }
    lines += QStringLiteral("详情: ") + orUnknown(shown);
    result.details = lines.join(u'\n');
    return result;
}

QString ErrorDisplay::newTraceId(const QString& scenario) {
    return makeIdentifier(scenario, m_random, 48);
}

// A message that already names a trace ID comes back unchanged, and nothing is recorded for it.
// Otherwise describeUserVisibleError() runs for its ID and its records, while its own message is
// dropped in favour of `message`.
QString ErrorDisplay::appendTraceIdLine(const std::exception_ptr& error, const QString& scenario,
                                        const QString& message, const QString& label) {
    if (extractTraceId(message))
        return message;
    return message + u'\n' + label + QStringLiteral(": ") + describeUserVisibleError(error, scenario).traceId;
}

void ErrorDisplay::showErrorWithTraceId(const QWidget* context, const QString& text) {
    // The text is wrapped as an exception so that it is journaled and reported the same way as a
    // thrown error.
    showAppSnackBar(context,
                    appendTraceIdLine(std::make_exception_ptr(ShownText(text)), QStringLiteral("ui-snackbar"),
                                      text, traceIdLabel(context)),
                    SnackBarKind::error);
}

static constexpr const char* displayProperty = "vossikErrorDisplay";

// The window keeps a bare pointer and owns nothing, so `errors` has to outlive every lookup that
// can reach this window. The pointer goes in as ErrorDisplay* and must be cast back to exactly
// that type.
void setErrorDisplay(QWidget& window, ErrorDisplay& errors) {
    window.setProperty(displayProperty, QVariant::fromValue(static_cast<void*>(&errors)));
}

// The nearest marked ancestor wins, counting `context` itself. The result is null for a null
// context or when no ancestor is marked, and callers have to handle that.
static ErrorDisplay* errorDisplayOf(const QObject* context) {
    for (; context; context = context->parent())
        if (const QVariant display = context->property(displayProperty); display.isValid())
            return static_cast<ErrorDisplay*>(display.value<void*>());
    return nullptr;
}

// What is told of trouble on the way to the service is Chinese. Who reads another language gets a shorter
// text.
static std::optional<QString> translatedNetworkError(const AppLocalizations& strings,
                                                     const std::exception_ptr& error,
                                                     const QString& message) {
    constexpr int wrongTime = 1003, sessionExpired = 2002, sessionRevoked = 3003;
    const auto* serviceError = errorAs<EncryptedHttpException>(error);
    const auto hasCode = [serviceError](int code) { return serviceError && serviceError->code() == code; };
    if ((serviceError && serviceError->isClockFailure) || hasCode(wrongTime) ||
        message.contains(u"设备时间不正确"))
        return QStringLiteral("The clock of this device is wrong. Correct it, then try again.");
    if (hasCode(sessionExpired) || hasCode(sessionRevoked))
        return sessionAwareErrorMessage(error, strings);
    // Stands before the general network case, which could otherwise claim a request of unknown
    // outcome and lose the advice to check first.
    if (message.contains(u"请求结果尚未确认"))
        return QStringLiteral(
            "The service has not confirmed this. Check whether it was done before you try again.");
    if (message.contains(u"证书验证失败"))
        return QStringLiteral("The service's certificate could not be verified. Check the clock of this "
                              "device, and whether an antivirus program or your network inspects HTTPS.");
    // A sealed refusal does not count as transient here, so that the service's own words can still
    // be shown by failureMessage().
    if (message.contains(u"中间件连接异常") || message.contains(u"请求失败，请稍后重试") ||
        message.contains(u"操作失败，请稍后重试") ||
        (isTransientNetworkError(error) && !(serviceError && isSealedRefusal(*serviceError))))
        return networkErrorMessage(error, strings);
    return std::nullopt;
}

// Whether the service refused it in Chinese, which it does whatever language the client has.
static bool isChineseRefusal(const std::exception_ptr& error, QStringView message) {
    // Both are needed: an error of a refusing kind, and at least one Han character in the text.
    const auto* refusal = errorAs<EncryptedHttpException>(error);
    return ((refusal && isSealedRefusal(*refusal)) || errorAs<DeviceLimitReached>(error) ||
            errorAs<DeviceRefused>(error)) &&
           std::ranges::any_of(message, [](QChar c) { return c.script() == QChar::Script_Han; });
}

// Secure storage on a disk that takes nothing. It tells more than what a page could not do then.
static bool isOfFullDisk(QStringView message) {
    return message.contains(u"storage recovery write failed");
}
static const UiText fullDisk(u"无法写入磁盘。请释放磁盘空间后重试",
                             u"Nothing can be written to the disk. Free some space, then try again.");

// The result is worked out when a language is asked for, so it captures the error and the message
// by value. The missing core and the full disk come first because they replace the message in
// Chinese too; after them, Chinese gets the message as it is.
UiText failureMessage(std::exception_ptr error, QString message) {
    return [error, message](const AppLocalizations& strings) {
        if (isOfMissingCore(message))
            return strings.bundledEngineStartFailed();
        if (isOfFullDisk(message))
            return fullDisk.in(strings);
        if (localeIsChinese(strings))
            return message;
        if (const std::optional<QString> translated = translatedNetworkError(strings, error, message))
            return *translated;
        // The prefix is cut off before the check for Chinese, since its own Han characters would
        // make an English refusal pass as a Chinese one. Without a refusal, "错误: X" becomes X
        // under the translated label.
        constexpr QStringView prefix = u"错误: ";
        const bool isPrefixed = message.startsWith(prefix);
        const QString text = isPrefixed ? message.sliced(prefix.size()) : message;
        if (isChineseRefusal(error, text))
            return QStringLiteral("The service refused this:\n") + text;
        return isPrefixed ? labelledValue(strings.errorLabel(), text) : text;
    };
}

// Without an ErrorDisplay above `context`, only the redacted message is filled in: there is no
// trace ID, and nothing is recorded.
UserVisibleError describeFailure(const QWidget* context, const std::exception_ptr& error,
                                 QStringView scenario, bool withErrorPrefix) {
    ErrorDisplay* errors = errorDisplayOf(context);
    if (!errors)
        return {.message = redactSensitiveText(errorText(error))};
    UserVisibleError failure = errors->describeUserVisibleError(error, scenario.toString(), withErrorPrefix);
    if (const AppLocalizations* strings = appStringsOf(context))
        failure.message = failureMessage(error, failure.message).in(*strings);
    // Checked after translation, which may have replaced the whole message and an ID within it.
    if (!extractTraceId(failure.message))
        failure.message += u'\n' + traceIdLabel(context) + QStringLiteral(": ") + failure.traceId;
    return failure;
}

// An empty `message` means that the error is described in full. A given one is shown instead of
// the cause, except on a full disk, whose text tells the user what to do.
QString failureText(const QWidget* context, const std::exception_ptr& error, QStringView scenario,
                    const UiText& message) {
    if (message.isEmpty())
        return describeFailure(context, error, scenario).message;
    const QString text = (isOfFullDisk(errorText(error)) ? fullDisk : message).in(context);
    ErrorDisplay* errors = errorDisplayOf(context);
    // Without an ErrorDisplay the text is shown with no ID line.
    return errors ? errors->appendTraceIdLine(error, scenario.toString(), text, traceIdLabel(context)) : text;
}

void showFailure(const QWidget* context, const std::exception_ptr& error, QStringView scenario,
                 const UiText& message) {
    showAppSnackBar(context, failureText(context, error, scenario, message), SnackBarKind::error);
}

} // namespace vossik
