// A change to the service as it is written down before it goes out, so that a repeat after a crash or a lost
// answer is the same operation.
#pragma once

#include "api/action_catalogue.h"
#include "base/json.h"

namespace vossik {

struct PersistedMutation {
    QString airportId;
    QString deviceId;
    QString accountOwner; // empty for a change without a session
    QString action;
    QString fingerprint; // of the request; the journal's key
    QString operationId;
    std::int64_t createdAt = 0;                      // Unix seconds
    std::optional<Json> parameters = Json::object(); // none where they are long
    // Tells changes apart that are alike on purpose, such as two equal messages; empty where equal parameters
    // mean the same change.
    QString occasion;
    bool isSessionBound = false;
    // The rights with which it was first sent
    QString keyId;
    QByteArray key;
    QString sessionToken;

    // Fails with a FormatError when a member is missing or of another type, else as validate() does.
    static PersistedMutation fromJson(const Json& record);
    Json toJson() const;
    // Fails with an ArgumentError or StateError that names what is wrong.
    void validate() const;
    // The same for the same request. The parameters come as canonicalJsonBytes() gives them.
    QString requestFingerprint(const QByteArray& parametersText) const;
    // {"id", "created_at"}, as the service gets it.
    Json operation() const;
};

} // namespace vossik
