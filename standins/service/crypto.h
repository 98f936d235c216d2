// The service's side of the sealed envelope, and what the keys are made and sent with. Bytes are held in
// strings.
#pragma once

#include "support.h"
#include <optional>

namespace standin {

std::string randomBytes(size_t count);
std::string toHex(const std::string& bytes); // in small letters
std::string toBase64(const std::string& bytes);
std::optional<std::string> fromBase64(const std::string& text);
std::string sha256(const std::string& bytes);
std::string hmacSha256(const std::string& key, const std::string& message);
bool sameText(const std::string& a, const std::string& b); // in a time that tells nothing

// The envelope is an object with "encrypted_data", "iv", "tag", "timestamp" and "signature".
Json seal(const std::string& key, const std::string& plain, int64_t timestamp,
          const std::string& nonce = randomBytes(12));
bool isSignedWith(const std::string& key, const Json& envelope);
std::optional<std::string> open(const std::string& key, const Json& envelope);

// What a client signs to have its key replaced, and what an image of the support chat is sent with: every
// field with its length before it, so that no two lists give the same text.
std::string proof(const std::string& secret, const std::string& domain,
                  const std::vector<std::string>& fields);
std::string refreshSignature(const std::string& keyId, const std::string& key, const std::string& domain,
                             const std::vector<std::string>& fields);

std::string signEd25519(const std::string& key, const std::string& message);

// RSA-OAEP with SHA-256; none when the text is no usable public key.
std::optional<std::string> encryptFor(const std::string& publicKey, const std::string& bytes);

} // namespace standin
