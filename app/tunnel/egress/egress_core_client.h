// The core's part in a switch to another node that keeps running downloads: what it is asked for, and its
// answers, of which each must have exactly the agreed form.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"
#include "tunnel/connect_request.h"
#include "tunnel/core_answer.h"
#include "tunnel/egress/egress_records.h"

namespace vossik {

// The core refuses.
class EgressManagementError : public Error {
public:
    explicit EgressManagementError(const QString& code)
        : Error(QStringLiteral("Transactional egress management error: ") + code) {}
    QString typeName() const override { return QStringLiteral("EgressManagementError"); }
};

// Each call fails with an EgressManagementError, or with a FormatError for an answer of another form.
class EgressCoreClient {
public:
    EgressCoreClient(RustFfiBindings& core, Clock& clock)
        : m_core(core)
        , m_clock(clock) {}

    // Whether the loaded core has this interface, and says that it is whole.
    bool hasHostReplayAbi() const;

    Task<> configure(QString scopeId);
    // Gives the fingerprint of a node's outbounds.
    Task<QString> identity(Json outbounds);

    struct ArmResult {
        bool isCommitted = false; // already: there is nothing to switch
        std::int64_t generation = 0;
    };
    Task<ArmResult> arm(EgressIntent intent);
    Task<SwitchResult> switchEgress(QString operationId, Json outbounds, QString connectionSessionId);
    // Lets the core forget a switch: the client works by it, or it was given up.
    Task<> acknowledge(EgressIntent intent, bool isApplied);

    // Of a switch that the core still remembers.
    struct RecoveryReport {
        bool isCommitted = false; // else it is only prepared
        QString scopeId;
        QString operationId;
        QString configFingerprint;
        std::int64_t generation = 0;
    };
    // None when the core has no switch open.
    Task<std::optional<RecoveryReport>> recovery();

private:
    Json inItsForm(const Json& outbounds) const;
    Task<QString> identityInEitherForm(Json outbounds);
    Task<std::optional<Json>> invoke(const char* function, std::optional<QString> request,
                                     std::chrono::seconds limit = longestCoreChange);
    Task<Json> manage(const char* function, std::optional<QString> request = {});
    bool supportsConnectionSession() const;

    RustFfiBindings& m_core;
    Clock& m_clock;
    // Of a node's outbounds: cores take the whole list or its first element. None until the core has told.
    std::optional<bool> m_takesFirst;
};

} // namespace vossik
