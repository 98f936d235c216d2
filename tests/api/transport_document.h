// The service's word on the core's way to it, as its clients are built with it.
#pragma once

#include "base/json.h"

#include <QByteArray>

namespace vossik {

inline Json transportPayload(const Json& scope, const Json& origins, int revision = 1) {
    // 32 bytes make 44 Base64 characters with padding and 43 without; this field takes the URL
    // alphabet and no padding.
    const QByteArray key =
        QByteArray(32, 'k').toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
    Json entry{{"address", "one.example"},        {"port", 443},      {"server_name", "www.example"},
               {"public_key", key.toStdString()}, {"short_id", "ab"}, {"fingerprint", "chrome"}};
    // The entries differ in address alone, so a test can tell by it which one was chosen.
    Json second = entry;
    second["address"] = "two.example";
    return {{"schema", "api-transport@1"}, {"scope", scope},          {"revision", revision},
            {"expires_at", 4'000'000'000}, {"enabled", true},         {"origins", origins},
            {"entries", {entry, second}},  {"platforms", {"windows"}}};
}

// The payload is embedded as text, not as an object, so its exact bytes survive. The signature is
// the same for any payload.
inline Json signedDocument(const Json& payload) {
    return {{"payload", payload.dump()}, {"signature", "c2lnbmVk"}};
}

inline QString builtInTransport(const Json& payload) {
    // Unlike the entry's key, this one uses the standard Base64 alphabet with padding.
    const Json builtIn{{"document", signedDocument(payload)},
                       {"public_key", QByteArray(32, 'p').toBase64().toStdString()}};
    return QString::fromLatin1(jsonBytes(builtIn).toBase64());
}

} // namespace vossik
