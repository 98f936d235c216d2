#include "shell/error_handlers.h"

#include "base/async/run_queue.h"
#include "engine/engine.h"
#include "foundation/redaction.h"
#include "foundation/refusals.h"
#include "ui/common/error_texts.h"

namespace vossik {

ErrorHandlers::~ErrorHandlers() {
    if (!m_engine)
        return;
    m_engine->setUncaughtErrorHandler({});
    setUnobservedFailureHandler({});
}

void ErrorHandlers::installErrorHandlers(Engine& engine) {
    m_engine = &engine;
    engine.setUncaughtErrorHandler([this](const std::exception_ptr& error) { handlePlatformError(error); });
    setUnobservedFailureHandler([this](const std::exception_ptr& error) { handleZoneError(error); });
}

void ErrorHandlers::handleZoneError(const std::exception_ptr& error) {
    handle(error, "zone", "ZoneError: ", "zone_error");
}

void ErrorHandlers::handlePlatformError(const std::exception_ptr& error) {
    handle(error, "platform", "PlatformError: ", "platform_error");
}

void ErrorHandlers::handle(const std::exception_ptr& error, const char* place, const char* label,
                           const char* report) {
    // Work for an account or airport that is no longer the present one.
    if (isCancellation(error))
        return;
    if (isTransientNetworkError(error)) {
        recordNetworkEvent(m_breadcrumbs, QStringLiteral("Suppressed transient %1 error: %2")
                                              .arg(QString::fromLatin1(place), shortErrorText(error)));
        return;
    }
    m_breadcrumbs.error(QString::fromLatin1(label) + ellipsize(redactSensitiveText(error), 120));
    if (m_isReportingAllowed())
        m_reporter.recordCrash(QString::fromLatin1(report), errorText(error)).detach();
}

} // namespace vossik
