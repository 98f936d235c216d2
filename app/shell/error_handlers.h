// What happens to errors that nobody caught: the client goes on, and the service learns of those that are no
// mere trouble with the network.
#pragma once

#include "foundation/breadcrumbs.h"
#include "foundation/crash_reporter.h"

namespace vossik {

class Engine;

class ErrorHandlers {
public:
    // `isReportingAllowed` asks the user's setting.
    ErrorHandlers(Breadcrumbs& breadcrumbs, CrashReporter& reporter, std::function<bool()> isReportingAllowed)
        : m_breadcrumbs(breadcrumbs)
        , m_reporter(reporter)
        , m_isReportingAllowed(std::move(isReportingAllowed)) {}
    ~ErrorHandlers();

    // For tasks, and for the event handlers of the toolkit.
    void installErrorHandlers(Engine& engine);

    // Of a task that nobody waited for.
    void handleZoneError(const std::exception_ptr& error);
    // Of an event handler, painting and layouts included.
    void handlePlatformError(const std::exception_ptr& error);

private:
    void handle(const std::exception_ptr& error, const char* place, const char* label, const char* report);

    Breadcrumbs& m_breadcrumbs;
    CrashReporter& m_reporter;
    const std::function<bool()> m_isReportingAllowed;
    Engine* m_engine = nullptr;
};

} // namespace vossik
