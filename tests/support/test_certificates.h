// Certificates that are made on the spot, good ones and bad ones. #include
// "tests/support/test_certificates.h"
#pragma once

#include <QSslCertificate>
#include <QSslConfiguration>
#include <QSslKey>

namespace vossik {

struct TestCertificate {
    QSslCertificate certificate;
    QSslKey key;

    // For a server that shows it.
    QSslConfiguration serverConfiguration() const;
};

struct TestCertificateWishes {
    QByteArray names = "IP:127.0.0.1,DNS:localhost";
    int firstDay = -1; // counted from today
    int lastDay = 30;
};

// Without an issuer it vouches for itself, as a root does.
TestCertificate makeTestCertificate(const TestCertificate* issuer, const TestCertificateWishes& wishes = {});

} // namespace vossik
