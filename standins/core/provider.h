// Decides, from the service's contract document, which version of its API the client may speak.
#pragma once

#include "support.h"

namespace standin {

Json selectContract(const std::string& contract);
Json selectMutation(const std::string& action, const std::string& manifest);
Json validateResponse(int status, const std::string& body, bool fallbackAllowed);

// True when the Ed25519 signature in {"key", "payload", "signature"} holds.
bool verifySignature(const std::string& text);

} // namespace standin
