#include "api/request_proof.h"

#include "foundation/crypto.h"

namespace vossik {

QString requestProof(QStringView domain, const QStringList& fields, const QByteArray& key) {
    QByteArray message = domain.toUtf8();
    for (const QString& field : fields) {
        const QByteArray bytes = field.toUtf8();
        if (bytes.size() > std::numeric_limits<std::uint32_t>::max())
            throw StateError(QStringLiteral("proof field too long"));
        message += uint32BigEndian(static_cast<std::uint32_t>(bytes.size())) + bytes;
    }
    const QByteArray hashText = CryptoService::sha256(key).toHex();
    return QString::fromLatin1(CryptoService::hmacSha256(message, hashText).toHex());
}

void markBinaryContent(HttpRequest& request) {
    request.headers += {QStringLiteral("content-type"), QStringLiteral("application/octet-stream")};
}

} // namespace vossik
