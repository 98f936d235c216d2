// Seals what goes to the service's query paths and opens what comes back. The form is set in
// api/action_catalogue.h.
#pragma once

#include "foundation/failures.h"

namespace vossik {

// An answer that is not what the service sealed just now.
class EnvelopeRefused final : public EncryptedHttpException {
public:
    enum class Reason { integrity, clock, malformedClock };
    EnvelopeRefused(QString message, Reason reason, QString logLine = {});

    const QString logLine; // tells more than the message; may be empty
};

// The nonce is fresh for each envelope: the service refuses one that comes again.
Json sealMessage(const Json& message, const QByteArray& key, const QByteArray& nonce, std::int64_t now);

// The UTF-8 text of the message. Fails with an EnvelopeRefused.
QByteArray openMessage(const Json& envelope, const QByteArray& key, std::int64_t now);

} // namespace vossik
