// A service that takes reports, and a client that has something to tell.
#pragma once

#include "foundation/report_context.h"
#include "tests/identity/fake_service_calls.h"

namespace vossik {

// Answers from plain fields that a test can change between two reports, and from fixed values for
// the rest.
struct FakeReportContext final : ReportContext {
    std::optional<QString> device = QStringLiteral("device");
    std::optional<QString> user;
    std::int64_t sequence = 0;
    // Completed by the test, which can thus hold a report at the question whether the tunnel is
    // connected.
    Completer<bool> tunnel;

    std::optional<QString> deviceId() const override { return device; }
    std::optional<QString> userId() const override { return user; }
    std::optional<QString> connectionSessionId() const override { return QStringLiteral("session"); }
    // Counts 0, 1, 2 without gaps, so a test can tell how many numbers were drawn.
    std::optional<std::int64_t> nextEventSequence() override { return sequence++; }
    Json recentFlows() const override { return Json::array({{{"host", "a.test"}}}); }
    Task<bool> isTunnelConnected() override { return tunnel.task(); }
    Json connection() const override { return {{"tunnel_mode", "tun"}, {"protocol", "vless"}}; }
    int socksPort() const override { return 21080; }
    int httpPort() const override { return 21081; }
};

// Takes everything, unless told to refuse it for good or to fail.
struct ReportingService {
    ReportingService() {
        // The handler keeps a pointer to this object, so a ReportingService must stay where it was
        // built. It reads the newest entry of calls.sent and leaves its answer under the action's
        // name.
        calls.onRequest = [this](const QString& action) {
            // Thrown before anything is counted, so a failed call does not use up a refusal.
            if (isDown)
                throw TimeoutError(QStringLiteral("down"));
            // A body without "events" counts as one event. With three events and refused at 1, the
            // answer is 2 accepted and 1 rejected, and the next call is accepted in full.
            const Json* const events = member(calls.sent.back().second, "events");
            const std::int64_t count = events ? static_cast<std::int64_t>(events->size()) : 1;
            const std::int64_t rejected = refused > 0 ? 1 : 0;
            refused -= static_cast<int>(rejected);
            calls.answers[action] = {{"acknowledged", true},
                                     {"retryable", false},
                                     {"accepted", count - rejected},
                                     {"rejected", rejected},
                                     {"permanently_rejected", rejected > 0}};
        };
    }
    FakeServiceCalls calls;
    bool isDown = false;
    int refused = 0; // of the next calls, one event each
};

} // namespace vossik
