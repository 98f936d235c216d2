// Signs this desktop in through a phone: makes the code that the phone scans, and asks whether it was
// confirmed.
#pragma once

#include "account/identity_actions.h"
#include "base/error.h"

namespace vossik {

// One code, good for the device, airport and session for which it was made.
struct QrLoginOperation {
    DeviceScope scope;
    RequestScope begun;
    QString sid;
    QString content; // of the picture
    QString channelSecret;
    std::chrono::seconds lifetime;
};

VOSSIK_ENUMERATION(DesktopQrLoginStatusKind, pending, confirmed, consumed, expired, unknown, notFound);

struct QrLoginStatus {
    DesktopQrLoginStatusKind outcome = DesktopQrLoginStatusKind::pending;
    QString sessionToken; // these two of a confirmed login
    Json user = Json::object();
};

// The message is for the user; `english` is the same for those who read no Chinese.
class QrLoginFailure : public Error {
public:
    enum class Kind {
        other,
        superseded,  // device, airport or session are no longer those of the code
        keyReplaced, // the client has a new key now, and a new code will work
    };

    QrLoginFailure(Kind kind, QString message, QString english)
        : Error(std::move(message))
        , kind(kind)
        , english(std::move(english)) {}
    QString typeName() const override { return QStringLiteral("QrLoginFailure"); }

    const Kind kind;
    const QString english;
};

class DesktopQrLogin {
public:
    struct Services {
        ClientIdentity& identity;
        IdentityStorage& storage;
        IdentityActions& actions;
        SealedQuery& service;
        const SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
        RandomSource& random;
        std::function<bool()> isOnline;
    };

    explicit DesktopQrLogin(Services services);

    // These two fail with a QrLoginFailure. After a crash or a lost answer the same code comes again.
    Task<QrLoginOperation> initQrLogin(QString deviceName);
    Task<QrLoginStatus> pollQrStatus(QrLoginOperation operation);
    // When the code is used up.
    Task<> clearQrOperation(QrLoginOperation operation);

    // Fails with a QrLoginFailure when the code belongs to another device, airport or session.
    Task<> ensureCurrent(QrLoginOperation operation);

private:
    struct Identity {
        QString id;
        QString createdAt; // Unix seconds
    };

    Task<QrLoginOperation> requestCode(DeviceScope scope, RequestScope begun, QString deviceName);
    Task<QrLoginStatus> requestStatus(QrLoginOperation operation);
    Task<Json> ask(QrLoginOperation operation);
    Task<Json> record(DeviceScope scope);
    Task<> write(DeviceScope scope, Json record);
    Task<Json> query(QString action, Json parameters, Identity identity);
    QrLoginOperation operationIn(const Json& answer, DeviceScope scope, RequestScope begun) const;
    enum class Step { init, poll };
    Task<QrLoginFailure> describe(std::exception_ptr failure, Step step, DeviceScope scope,
                                  RequestScope begun);

    const Services m_services;
    QString m_answered; // the last question about a code that got an answer
};

} // namespace vossik
