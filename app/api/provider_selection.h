// Lets the native core decide which form of the API an airport's service speaks, which changes it takes, and
// whether its answers may be believed.
#pragma once

#include "api/action_catalogue.h"
#include "core_bridge/rust_ffi_bindings.h"
#include "foundation/http_client.h"

namespace vossik {

// The record of a decision has "decision" ("use_v3", "use_v2" or "blocked") and "reason_code"; further
// members say for which airport and device it was made, and which changes the service takes.
class ProviderSelection {
public:
    // Gets the opened text of an answer and fails with a ProviderV3ContractIncompatibility. Any thread may
    // call it.
    using AnswerCheck = std::function<void(const QByteArray& text)>;

    ProviderSelection(RustFfiBindings& core, Clock& clock);

    // Fails with a ProviderV3ContractIncompatibility when the core contradicts itself.
    Task<Json> providerV3Decision(std::optional<Json> contract, QString airportId, QString installationId);

    // Fails the same way without a core that can check answers.
    Task<AnswerCheck> answerCheck(QString action);

    // Tells whether a read that was answered like this may be asked again in the older form. Any thread may
    // call it.
    using FallbackCheck = std::function<bool(int status, const QByteArray& body)>;
    Task<FallbackCheck> fallbackCheck(QString action);

    // Tell the service which forms of answers the core understands; none before the core is loaded.
    const HttpHeaders& capabilityHeaders();

private:
    Json selectProviderV3Contract(const Json& contract);
    Json selectProviderV3Mutation(std::string_view action, const QString& manifest);
    Task<Json> advertisedIdentityMutations(std::optional<QString> manifest);
    bool accepts(const char* action, const Json& answer);

    RustFfiBindings& m_core;
    Clock& m_clock;
    std::optional<HttpHeaders> m_capabilityHeaders;
    std::optional<CoreLibrary> m_library; // once it is loaded
};

// Whether it lets changes through.
bool takesChanges(const Json& decision);

// How the service takes this change; none when it does not take it in a form that this client can send.
std::optional<ActionDescriptor> advertisedMutation(const Json& decision, QStringView action);
bool isIdentityMutationAdvertised(const Json& decision, QStringView action);

// Whether the record names the paths that a decision for the new form has.
bool hasContractPaths(const Json& record);

} // namespace vossik
