#include "foundation/failures.h"

namespace vossik {

QString LabelledError::text() const {
    return QStringLiteral("%1: %2").arg(typeName(), message());
}

QString BracketedError::text() const {
    return QStringLiteral("%1(%2)").arg(typeName(), message());
}

CodedError::CodedError(std::int64_t code, QString message)
    : Error(std::move(message))
    , m_code(code) {}

QString CodedError::text() const {
    return QStringLiteral("%1(%2): %3").arg(typeName(), QString::number(m_code), message());
}

bool EncryptedHttpException::settles(const QString& operationId, std::int64_t createdAt) const {
    return isBusinessError && !isIntegrityFailure && code() != stillAtWork && operationReceipt &&
           textOf(member(*operationReceipt, "state")) == u"completed" &&
           textOf(member(*operationReceipt, "id")) == operationId &&
           intOf(member(*operationReceipt, "created_at")) == createdAt;
}

DeviceLimitReached::DeviceLimitReached(QString message, std::optional<Json> data)
    : Error(std::move(message))
    , data(std::move(data)) {}

RhttpNetworkException::RhttpNetworkException(QString method, QString url, std::optional<int> systemError,
                                             bool isTransient, QString socketError)
    : Error(std::move(socketError))
    , method(std::move(method))
    , url(std::move(url))
    , systemError(systemError)
    , isTransient(isTransient) {}

QString RhttpNetworkException::text() const {
    return QStringLiteral("%1(%2 %3, errno=%4, transient=%5): %6")
        .arg(typeName(), method, url, systemError ? QString::number(*systemError) : QStringLiteral("null"),
             isTransient ? QStringLiteral("true") : QStringLiteral("false"), message());
}

HttpOutcomeUnknown::HttpOutcomeUnknown(std::exception_ptr cause)
    : Error(QStringLiteral("HTTP request may have been sent; its outcome is unknown"))
    , cause(std::move(cause)) {}

ClientBootstrapException::ClientBootstrapException(ClientBootstrapFailure failure, const QString& detail)
    : BracketedError(detail.isEmpty() ? name(failure) : name(failure) + QStringLiteral(": ") + detail)
    , m_failure(failure) {}

ApiRealityRequestUncertain::ApiRealityRequestUncertain()
    : Error(QStringLiteral("ApiRealityRequestUncertain")) {}

RequestScopeChanged::RequestScopeChanged()
    : Error(QStringLiteral("Authenticated request discarded because its account or airport changed.")) {}

SessionGenerationChanged::SessionGenerationChanged()
    : Error(QStringLiteral("Authenticated response discarded because the user session changed.")) {}

CoredFailure CoredFailure::http(const QString& message, std::optional<int> code) {
    const QString bracketedCode = code ? QStringLiteral(" [%1]").arg(*code) : QString();
    return CoredFailure(QStringLiteral("cored HTTP error%1: %2").arg(bracketedCode, message));
}

CoredFailure CoredFailure::notRunning(const QString& detail) {
    return CoredFailure(QStringLiteral("cored daemon not running: ") + detail);
}

CoredFailure CoredFailure::capabilityMissing() {
    return CoredFailure(QStringLiteral("embedded cored capability missing"));
}

WindowsTunRequiresAdminException::WindowsTunRequiresAdminException()
    : LabelledError(QStringLiteral(
          "Windows TUN mode requires administrator privileges; current process is asInvoker")) {}

WindowsTunArm64UnsupportedException::WindowsTunArm64UnsupportedException()
    : LabelledError(
          QStringLiteral("TUN mode is not supported on Windows ARM64 (wintun.dll is amd64-only and its "
                         "kernel-mode driver cannot be emulated)")) {}

} // namespace vossik
