// What client and service must agree on, as the service knows it.
#pragma once

#include <string>
#include <vector>

namespace standin {

inline const std::string keyRefreshDomain = "tolvenar/client-key-refresh/v3";
inline const std::string refreshCredentialPrefix = "trc_";
inline const std::string linkScheme = "tolvenarx";

struct ActionRow {
    std::string name;
    std::string path;
    bool needsSession = true;
    bool isEffect = false; // sent as an operation that must happen once
};

// The reads that a signed-in client may send without a word in the contract.
const std::vector<std::string>& readActions();
// What changes something, and is sent only when the contract advertises it.
const std::vector<ActionRow>& mutations();
int maxResponseBytes(const std::string& action);

} // namespace standin
