// The policy bundles that the service has published, and its kill switch, of which there is one at a time.
// All of it lies in one JSON object, which is empty at first.
#pragma once

#include <nlohmann/json.hpp>
#include <string>

namespace standin {

struct PolicyClient {
    std::string airport;
    std::string account; // as the core knows it
};

// Replaces the bundle of the same name and kind; without a payload it goes.
void publishBundle(nlohmann::json& policies, const std::string& kind, const std::string& bundle,
                   const nlohmann::json& payload);
// `policy` as the core shows it: "switch_id", "scope", "scope_value", "user_message" and so on.
void engageKillSwitch(nlohmann::json& policies, nlohmann::json policy);
void clearKillSwitch(nlohmann::json& policies);

// Whether it holds for the client, at whatever node.
bool stopsClient(const nlohmann::json& policies, const PolicyClient& client);
// What "user.bundle_runtime_fetch" answers: each kind that has changed since the client asked, as a whole.
nlohmann::json answerBundles(const nlohmann::json& policies, const nlohmann::json& request,
                             const PolicyClient& client);

} // namespace standin
