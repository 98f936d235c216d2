// What a refused call says about the session.
#pragma once

#include "foundation/failures.h"

namespace vossik {

// The service itself refused, in an answer that it sealed. Anybody on the way can make every other failure.
bool isSealedRefusal(const EncryptedHttpException& error);

// The service no longer takes this session or this device.
bool endsSession(const EncryptedHttpException& error);

} // namespace vossik
