// The form in which the service gets the client's public keys.
#pragma once

#include "foundation/crypto.h"

namespace vossik {

// A DER SubjectPublicKeyInfo, and the same in base64 without PEM lines.
QByteArray encodeRsaPublicKeySpkiBytes(const RsaPublicKey& key);
QString encodeRsaPublicKeySpki(const RsaPublicKey& key);
// None for anything else.
std::optional<RsaPublicKey> parseRsaPublicKeySpki(const QString& text);

} // namespace vossik
