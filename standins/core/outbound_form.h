// Holds an outbound against the form that the core's configuration has for its protocol.
#pragma once

#include "support.h"

namespace standin {

// Fails with a text that names the first wrong member.
void checkOutbound(const Json& outbound);

} // namespace standin
