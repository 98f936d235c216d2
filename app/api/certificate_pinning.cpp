/*
 * Compares the SHA-256 of a server's certificate with a fixed list, and reports a certificate that
 * is not on it. accepts() does not ask isPinned() itself, so the caller has to do that first. The
 * count of failures in a row is shared with the report, which runs on its own and has no influence
 * on the verdict.
 */
#include "api/certificate_pinning.h"

#include "base/error.h"

#include <QDateTime>

namespace vossik {

CertificatePinning::CertificatePinning(QStringList hosts, QStringList fingerprints, Report report,
                                       LogLine log)
    : m_hosts(std::move(hosts))
    , m_fingerprints(std::move(fingerprints))
    , m_report(std::move(report))
    , m_log(std::move(log)) {}

bool CertificatePinning::isPinned(const QString& host) const {
    return !m_fingerprints.isEmpty() && std::ranges::any_of(m_hosts, [&](const QString& pinned) {
        // The dot keeps strangers out: "api.example" covers "eu.api.example" but not
        // "myapi.example". Upper and lower case are told apart.
        return host == pinned || host.endsWith(u'.' + pinned);
    });
}

bool CertificatePinning::accepts(const QString& host, const QSslCertificate& certificate) {
    // Counts as a failure but starts no report, as there is no fingerprint to tell.
    if (certificate.isNull()) {
        log(QStringLiteral("无法获取 %1 的证书").arg(host));
        ++m_failures;
        return false;
    }
    log(QStringLiteral("验证 %1 的证书").arg(host));
    const QString fingerprint =
        QStringLiteral("sha256/") +
        QString::fromLatin1(certificate.digest(QCryptographicHash::Sha256).toBase64());
    if (m_fingerprints.contains(fingerprint)) {
        log(QStringLiteral("证书验证通过"));
        m_failures = 0;
        return true;
    }
    log(QStringLiteral("证书验证失败！"));
    ++m_failures;
    if (!m_reporting || m_reporting->isFinished())
        m_reporting = reportFailure(host, fingerprint, certificate);
    return false;
}

// Takes its arguments by value, because it may go on after accepts() has returned and the caller's
// references have ended.
Task<> CertificatePinning::reportFailure(QString host, QString fingerprint, QSslCertificate certificate) {
    const auto time = [](const QDateTime& time) { return time.toUTC().toString(Qt::ISODateWithMs); };
    try {
        co_await m_report({{"host", host},
                           {"actual_fingerprint", fingerprint},
                           {"failure_count", m_failures},
                           {"cert_subject", certificate.subjectDisplayName()},
                           {"cert_issuer", certificate.issuerDisplayName()},
                           {"cert_valid_from", time(certificate.effectiveDate())},
                           {"cert_valid_to", time(certificate.expiryDate())}});
        log(QStringLiteral("证书固定失败事件已上报"));
    } catch (const Error& error) {
        log(QStringLiteral("上报异常: ") + error.text());
    }
}

} // namespace vossik
