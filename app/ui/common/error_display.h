// How failures reach the user: as a short text without host names or personal data, with a trace identifier
// under which the error journal and the service's reports have the same failure.
#pragma once

#include "base/async/clock.h"
#include "base/random.h"
#include "foundation/failover_summary.h"
#include "ui/common/trace_id.h"
#include "ui/common/ui_text.h"

#include <QList>
#include <exception>

namespace vossik {

// What the display of errors needs of the transport, the journal and the reports.
class ErrorSources {
public:
    virtual ~ErrorSources() = default;

    struct EntryLabel {
        QString host;
        QString label; // "mw#1"
    };
    virtual QList<EntryLabel> entryLabels() const = 0;
    virtual std::optional<FailoverSummary> lastFailover() const = 0;
    // The identifier that the transport gave the failure, if it did.
    virtual std::optional<QString> traceIdOf(const std::exception_ptr& error) const = 0;
    // `rawText` is the failure's message, `shownDetail` the same as it may be shown.
    virtual QString userFacingApiMessage(const std::exception_ptr& error,
                                         const std::optional<FailoverSummary>& attempts, bool withErrorPrefix,
                                         const QString& rawText, const QString& shownDetail) const = 0;

    // Both return at once and keep their own failures to themselves.
    virtual void appendErrorJournalLine(const QString& tag, const QString& text) = 0;
    virtual void reportErrorEvent(const QString& traceId, const QString& context, const QString& errorType,
                                  const QString& message) = 0;
};

struct UserVisibleError {
    QString message;
    QString traceId;
    QString details; // several lines
};

class ErrorDisplay {
public:
    ErrorDisplay(ErrorSources& sources, Clock& clock, RandomSource& random);

    // Writes the failure into the journal and the reports. The scenario names what failed: "device-list".
    UserVisibleError describeUserVisibleError(const std::exception_ptr& error, const QString& scenario,
                                              bool withErrorPrefix = false);
    QString newTraceId(const QString& scenario);

    // The message with a line "label: identifier", unless it has one.
    QString appendTraceIdLine(const std::exception_ptr& error, const QString& scenario,
                              const QString& message, const QString& label);

    // Shows a text in the window of `context`, with a trace identifier.
    void showErrorWithTraceId(const QWidget* context, const QString& text);

private:
    ErrorSources& m_sources;
    Clock& m_clock;
    RandomSource& m_random;
};

// All screens in this window show their failures through the display.
void setErrorDisplay(QWidget& window, ErrorDisplay& errors);

// The message of a described failure for whoever reads it later, in his language.
UiText failureMessage(std::exception_ptr error, QString message);

// A failure as the screen of `context` tells it, its message with the trace identifier below.
UserVisibleError describeFailure(const QWidget* context, const std::exception_ptr& error,
                                 QStringView scenario, bool withErrorPrefix = false);
// A failure as a screen tells it: the message, or the failure's own where there is none, and below it the
// trace identifier. The scenario says what failed: u"device-list".
QString failureText(const QWidget* context, const std::exception_ptr& error, QStringView scenario,
                    const UiText& message = {});
// The same as a notice:
//
//   } catch (const std::exception&) {
//       showFailure(this, std::current_exception(), u"device-list", &AppLocalizations::networkError);
//   }
void showFailure(const QWidget* context, const std::exception_ptr& error, QStringView scenario,
                 const UiText& message = {});

} // namespace vossik
