// The exchange of the key that a client seals its queries with.
#include "app/api/action_catalogue.h"
#include "backend.h"

namespace standin {

namespace {
// Issues a random key to a device and stores it with its expiry under the device and a key
// identifier. Newer clients register and refresh through exchangeKey(), which records the outcome
// of each operation so that a repeated request gets the same result; older ones use
// registerOldKey(), which keeps no such record. A registration may show a refresh credential,
// while a refresh must be signed with the current key; both then reach newKey(). Backend::keyOf()
// looks keys up later and passes over expired ones. Lifetimes are in seconds, here 86400.
constexpr int64_t keyLifetime = 24 * 60 * 60;

Json newKey(Backend& backend, const std::string& device, const Json& body) {
    const std::string key = randomBytes(32);
    const auto encrypted = encryptFor(textOf(body, "public_key"), key);
    // Checked before anything is stored, so a request with an unusable public key leaves no key
    // behind.
    if (!encrypted) {
        backend.complain("a key request without a usable public key");
        throw PlainError{4001, "no usable public key"};
    }
    const std::string id = "key-" + toHex(randomBytes(12));
    const int64_t end = backend.now() + keyLifetime;
    // Adds to the keys of the device and replaces none, so an earlier key stays valid until its
    // own end.
    backend.state["keys"][device][id] = {{"key", toBase64(key)}, {"expires_at", end}};
    return {{"encrypted_key", *encrypted}, {"key_id", id}, {"expires_at", end}, {"algorithm", "AES-256-GCM"}};
}

void checkCredential(const Backend& backend, const std::string& device, const Json& body) {
    const std::string held = textOf(body, "refresh_credential");
    // An empty credential passes, as a new device has none yet. One that is given must belong to
    // this device; an unknown one yields an empty name, which cannot match because both callers
    // refuse an empty device.
    if (!held.empty() && backend.state["credentials"].value(held, "") != device) {
        throw PlainError{4007, "invalid refresh credential"};
    }
}

Json registerKey(Backend& backend, const WebRequest& request, const Json& body) {
    const std::string device = request.header("x-device-id");
    checkCredential(backend, device, body);
    Json answer = newKey(backend, device, body);
    // Has to follow newKey(), which throws if the public key is unusable; that is why the result
    // is not tested again here.
    answer["encrypted_refresh_credential"] =
        *encryptFor(textOf(body, "public_key"), backend.newRefreshCredential(device));
    return answer;
}

Json refreshKey(Backend& backend, const WebRequest& request, const Json& body) {
    const std::string device = request.header("x-device-id");
    const std::string current = textOf(body, "current_key_id");
    // An expired key still proves who asks for the next one.
    const auto key =
        fromBase64(textOf(backend.state["keys"].value(device, Json::object()).value(current, Json()), "key"));
    // The signature covers these fields in this order, so client and service must list them alike.
    // With the operation, its creation time and the new public key among them, a signature made
    // for one request does not fit another.
    const std::vector<std::string> fields = {backend.airport,
                                             device,
                                             current,
                                             textOf(body, "public_key"),
                                             request.header("idempotency-key"),
                                             request.header("x-client-operation-created-at"),
                                             std::to_string(numberOf(body, "timestamp"))};
    // The defaults above turn an unknown device or key identifier into absent or empty bytes. Both
    // cases are refused before the signature is computed, which needs a key.
    if (!key || key->empty() ||
        !sameText(refreshSignature(current, *key, VOSSIK_KEY_REFRESH_DOMAIN, fields),
                  textOf(body, "signature"))) {
        throw PlainError{2002, "the current key does not prove this request"};
    }
    return newKey(backend, device, body);
}

WebReply exchangeKey(Backend& backend, const WebRequest& request) {
    const std::string operation = request.header("idempotency-key");
    const Json body = decode(request.body);
    // Comes before the operation is recorded, so a malformed request does not use up its
    // identifier and can be sent again corrected.
    if (operation.empty() || request.header("x-device-id").empty() ||
        textOf(body, "device_id") != request.header("x-device-id")) {
        backend.complain("a key request without an operation or for another device");
        throw PlainError{4001, "malformed request"};
    }
    // The time and what is signed with it are new at every attempt.
    Json lasting = body;
    lasting.erase("timestamp");
    lasting.erase("signature");
    // The path is part of the content, so one identifier cannot stand for both a registration and
    // a refresh. The public key is still in there as well: a retry has to repeat it.
    const std::string content = toHex(sha256(request.path + encode(lasting)));
    if (!backend.state["operations"].contains(operation)) {
        Json outcome = {{"content", content}, {"action", request.path}};
        try {
            outcome["data"] = request.path.ends_with("/register") ? registerKey(backend, request, body)
                                                                  : refreshKey(backend, request, body);
        } catch (const PlainError& error) {
            // A refusal is an outcome too and is stored with its code in place of data, so a retry
            // is refused in the same way. Other exceptions pass through, and the operation stays
            // unrecorded.
            outcome["code"] = error.code;
            outcome["message"] = error.message;
        }
        backend.state["operations"][operation] = outcome;
        // Saved before the reply goes out, and only when there is a new outcome; a repeat changes
        // nothing.
        backend.save();
    }
    const Json& outcome = backend.state["operations"][operation];
    // Equal by construction on the first request. They differ only when an identifier comes back
    // with another path or body.
    if (textOf(outcome, "content") != content) {
        backend.complain("a key request under the identifier of another operation");
        throw PlainError{4090, "the operation was sent with another content"};
    }
    // Turns a stored refusal back into the error it came from, on the first request as on later
    // ones.
    if (outcome.contains("code")) {
        throw PlainError{int(numberOf(outcome, "code")), textOf(outcome, "message")};
    }
    return {encode({{"code", 0}, {"data", outcome["data"]}})};
}

// Older services know no operations, and send the credential as it is.
WebReply registerOldKey(Backend& backend, const WebRequest& request) {
    const std::string device = request.header("x-device-id");
    const Json body = decode(request.body);
    if (device.empty() || textOf(body, "device_id") != device || numberOf(body, "timestamp") == 0) {
        backend.complain("a malformed key request");
        throw PlainError{4001, "malformed request"};
    }
    // Goes before newKey(), so that a wrong credential does not leave a stored key.
    checkCredential(backend, device, body);
    Json answer = newKey(backend, device, body);
    answer["refresh_credential"] = backend.newRefreshCredential(device);
    backend.save();
    return {encode({{"code", 0}, {"data", answer}})};
}

Json expireKeys(Backend& backend, const Json&) {
    for (auto& [device, keys] : backend.state["keys"].items()) {
        for (auto& [id, key] : keys.items()) {
            // Zero lies before the current time, so keyOf() treats the key as expired. The entry
            // itself stays, because refreshKey() still needs its bytes to check the signature.
            key["expires_at"] = 0;
        }
    }
    return Json::object();
}

Json forgetKeys(Backend& backend, const Json&) {
    // Unlike expiry, this removes the bytes too: a refresh signed with a former key is refused
    // with 2002, and the device has to register again. Its refresh credentials are kept.
    backend.state["keys"].clear();
    return Json::object();
}
} // namespace

std::string Backend::keyOf(const std::string& device, const std::string& id) const {
    const Json keys = state["keys"].value(device, Json::object());
    const Json key = keys.value(id, Json::object());
    const auto bytes = fromBase64(textOf(key, "key"));
    // Unknown, unreadable and expired keys all give an empty string. A key whose end is exactly
    // now has already expired.
    return bytes && numberOf(key, "expires_at") > now() ? *bytes : std::string();
}

std::string Backend::newRefreshCredential(const std::string& device) {
    const std::string credential = VOSSIK_REFRESH_CREDENTIAL_PREFIX + toHex(randomBytes(24));
    // Maps the credential to its device, which is what checkCredential() looks up. Earlier
    // credentials of the device remain valid.
    state["credentials"][credential] = device;
    return credential;
}

Subject subjects::keys() {
    // The key and credential maps are separate, so events can expire or drop keys without touching
    // credentials.
    return {.state = {{"keys", Json::object()}, {"credentials", Json::object()}},
            .paths = {{"POST " + std::string(vossik::apiPath::keyRegister), exchangeKey},
                      {"POST " + std::string(vossik::apiPath::keyRefresh), exchangeKey},
                      {"POST " + std::string(vossik::apiPath::legacyKeyRegister), registerOldKey}},
            .events = {{"expire_keys", expireKeys}, {"forget_keys", forgetKeys}}};
}

} // namespace standin
