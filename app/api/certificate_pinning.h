// Holds the servers that matter most to certificates that were known when the client was built.
#pragma once

#include "base/async/task.h"
#include "base/json.h"
#include "base/log_line.h"

#include <QSslCertificate>

namespace vossik {

class CertificatePinning {
public:
    // Tells the service at once that a server showed a wrong certificate; not again before that has ended,
    // since the report itself may meet the same server.
    using Report = std::function<Task<>(Json details)>;

    // Hosts stand for their subdomains too. A fingerprint is "sha256/" and the base64 of the certificate's
    // SHA-256. Without fingerprints no host is pinned.
    CertificatePinning(QStringList hosts, QStringList fingerprints, Report report, LogLine log);

    bool isPinned(const QString& host) const;
    // Whether a pinned host may show this certificate.
    bool accepts(const QString& host, const QSslCertificate& certificate);

private:
    Task<> reportFailure(QString host, QString fingerprint, QSslCertificate certificate);
    void log(const QString& line) const { m_log(QStringLiteral("CertificatePinning: ") + line); }

    const QStringList m_hosts;
    const QStringList m_fingerprints;
    const Report m_report;
    const LogLine m_log;
    int m_failures = 0; // since the last right certificate
    std::optional<Task<>> m_reporting;
};

} // namespace vossik
