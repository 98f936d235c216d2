// Failures whose text form is fixed, because logs and error screens show it and some code recognises it.
#pragma once

#include "base/error.h"
#include "base/json.h"
#include "foundation/enumerations.h"

#include <optional>

namespace vossik {

// Reads as "Type: message".
class LabelledError : public Error {
public:
    using Error::Error;
    QString text() const override;
};

// Reads as "Type(message)".
class BracketedError : public Error {
public:
    using Error::Error;
    QString text() const override;
};

// Reads as "Type(code): message".
class CodedError : public Error {
public:
    CodedError(std::int64_t code, QString message);
    QString text() const override;
    std::int64_t code() const { return m_code; }

private:
    std::int64_t m_code;
};

// --- The service's API ---

// A call of the encrypted API that failed or was refused.
class EncryptedHttpException : public CodedError {
public:
    using CodedError::CodedError;
    QString typeName() const override { return QStringLiteral("EncryptedHttpException"); }

    // The code of a refusal while the service is busy with the same operation.
    static constexpr std::int64_t stillAtWork = 4091;

    // Whether the service is done with this operation, so that a repeat would only get the same refusal.
    bool settles(const QString& operationId, std::int64_t createdAt) const;

    bool isBusinessError = false;         // the service understood the call and refused it
    std::optional<Json> operationReceipt; // came with such a refusal
    bool isClockFailure = false;          // the answer's time is too far from ours
    bool isIntegrityFailure = false;      // the answer is not what the service sealed
    std::optional<int> httpStatus;        // of an answer other than 200
    std::optional<QString> httpBody;      // of such an answer, when it is small
};

// The account has as many devices as it may have.
class DeviceLimitReached : public Error {
public:
    DeviceLimitReached(QString message, std::optional<Json> data);
    QString typeName() const override { return QStringLiteral("DeviceLimitReached"); }

    const std::optional<Json> data; // what the service tells beside the message
};

// The service does not serve this device.
class DeviceRefused : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("DeviceRefused"); }
};

// A socket that could not be opened.
class RhttpNetworkException : public Error {
public:
    RhttpNetworkException(QString method, QString url, std::optional<int> systemError, bool isTransient,
                          QString socketError);
    QString typeName() const override { return QStringLiteral("RhttpNetworkException"); }
    QString text() const override;

    const QString method;
    const QString url;
    const std::optional<int> systemError;
    const bool isTransient;
};

// TLS could not be agreed on: a certificate that nobody vouches for, or a broken handshake.
class TlsError : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("TlsError"); }
};

// A request that changes something went out, and no answer came.
class HttpOutcomeUnknown : public Error {
public:
    explicit HttpOutcomeUnknown(std::exception_ptr cause = {});
    QString typeName() const override { return QStringLiteral("HttpOutcomeUnknown"); }
    const std::exception_ptr cause; // as it would be told of a read; may be null
};

class ClientBootstrapException : public BracketedError {
public:
    explicit ClientBootstrapException(ClientBootstrapFailure failure, const QString& detail = {});
    QString typeName() const override { return QStringLiteral("ClientBootstrapException"); }
    ClientBootstrapFailure failure() const { return m_failure; }

private:
    ClientBootstrapFailure m_failure;
};

class AirportBootstrapUnsupportedException : public BracketedError {
public:
    using BracketedError::BracketedError;
    QString typeName() const override { return QStringLiteral("AirportBootstrapUnsupportedException"); }
};

// The contract in force does not allow an action; the message is a reason code.
class ProviderV3ContractIncompatibility : public BracketedError {
public:
    using BracketedError::BracketedError;
    QString typeName() const override { return QStringLiteral("ProviderV3ContractIncompatibility"); }
};

// The request may have reached the service, so it must not be sent again unasked.
class ApiRealityRequestUncertain : public Error {
public:
    ApiRealityRequestUncertain();
    QString typeName() const override { return QStringLiteral("ApiRealityRequestUncertain"); }
};

// --- Work whose scope has changed meanwhile: callers take these as a cancellation, not as a failure ---

// The account or the airport is another than when the request began.
class RequestScopeChanged : public Error {
public:
    RequestScopeChanged();
    QString typeName() const override { return QStringLiteral("RequestScopeChanged"); }

protected:
    // For those who can tell what it was about.
    explicit RequestScopeChanged(QString message)
        : Error(std::move(message)) {}
};

// The user has signed in or out since.
class SessionGenerationChanged : public Error {
public:
    SessionGenerationChanged();
    QString typeName() const override { return QStringLiteral("SessionGenerationChanged"); }
};

// --- The core and the system ---

// The core's local daemon did not do what it was asked.
class CoredFailure : public BracketedError {
public:
    static CoredFailure http(const QString& message, std::optional<int> code = {});
    static CoredFailure notRunning(const QString& detail);
    static CoredFailure capabilityMissing();
    QString typeName() const override { return QStringLiteral("CoredFailure"); }

private:
    using BracketedError::BracketedError;
};

class BundleException : public LabelledError {
public:
    using LabelledError::LabelledError;
    QString typeName() const override { return QStringLiteral("BundleException"); }
};

class WindowsRegistryException : public CodedError {
public:
    using CodedError::CodedError;
    QString typeName() const override { return QStringLiteral("WindowsRegistryException"); }
};

class WindowsWinInetException : public LabelledError {
public:
    using LabelledError::LabelledError;
    QString typeName() const override { return QStringLiteral("WindowsWinInetException"); }
};

class WindowsCertStoreException : public LabelledError {
public:
    using LabelledError::LabelledError;
    QString typeName() const override { return QStringLiteral("WindowsCertStoreException"); }
};

class WindowsTunRequiresAdminException : public LabelledError {
public:
    WindowsTunRequiresAdminException();
    QString typeName() const override { return QStringLiteral("WindowsTunRequiresAdminException"); }
};

class WindowsTunArm64UnsupportedException : public LabelledError {
public:
    WindowsTunArm64UnsupportedException();
    QString typeName() const override { return QStringLiteral("WindowsTunArm64UnsupportedException"); }
};

} // namespace vossik
