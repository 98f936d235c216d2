/*
 * Builds X.509 certificates with OpenSSL and carries each with its key over to Qt as PEM text in
 * memory. makeTestCertificate fills a certificate in and signs it last, with its own key or with
 * the issuer's, which comes back from Qt by the same PEM route. Serial numbers come from one
 * counter that the calls share, and the common name is made from the number. An issuer therefore
 * has to exist before the certificates it signs.
 */
#include "tests/support/test_certificates.h"

#include <functional>
#include <memory>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <stdexcept>

namespace vossik {

namespace {

QByteArray pemOf(const std::function<void(BIO* memory)>& write) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
    write(memory.get());
    char* bytes = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &bytes);
    // The bytes belong to the BIO, so they are copied before it is freed on return.
    return QByteArray(bytes, size);
}

std::shared_ptr<EVP_PKEY> readKey(const QSslKey& key) {
    const QByteArray pem = key.toPem();
    // The BIO reads from pem without copying it, so pem is declared first and outlives it.
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new_mem_buf(pem.data(), int(pem.size())),
                                                           BIO_free);
    return {PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr), EVP_PKEY_free};
}

void addExtension(X509* certificate, int id, const char* value) {
    X509V3_CTX context;
    // The certificate stands as issuer and subject alike, which is enough for the two extensions
    // used here.
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
        X509V3_EXT_conf_nid(nullptr, &context, id, value), X509_EXTENSION_free);
    // -1 appends. The certificate takes a copy, so the extension here is still ours to free.
    if (X509_add_ext(certificate, extension.get(), -1) != 1)
        throw std::runtime_error("the certificate takes no such extension");
}

} // namespace

QSslConfiguration TestCertificate::serverConfiguration() const {
    QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
    configuration.setLocalCertificate(certificate);
    configuration.setPrivateKey(key);
    configuration.setPeerVerifyMode(QSslSocket::VerifyNone);
    return configuration;
}

TestCertificate makeTestCertificate(const TestCertificate* issuer, const TestCertificateWishes& wishes) {
    static long serial = 0;
    const std::shared_ptr<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509_set_version(certificate.get(), X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), ++serial);
    // Days become seconds from now: firstDay -1 is 86400 seconds ago, and a negative lastDay gives
    // a certificate that has already expired.
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 86'400L * wishes.firstDay);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 86'400L * wishes.lastDay);
    X509_set_pubkey(certificate.get(), key.get());

    const auto setName = [&](auto set, const QByteArray& name) {
        const std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)> entry(X509_NAME_new(), X509_NAME_free);
        X509_NAME_add_entry_by_txt(entry.get(), "CN", MBSTRING_UTF8,
                                   reinterpret_cast<const unsigned char*>(name.data()), -1, -1, 0);
        set(certificate.get(), entry.get());
    };
    const QByteArray name = "Test " + QByteArray::number(int(serial));
    setName(X509_set_subject_name, name);
    // A verifier finds the issuer by its name, so this has to equal the issuer's subject: "Test 2"
    // made by "Test 1" names "Test 1" here.
    setName(X509_set_issuer_name,
            issuer ? issuer->certificate.subjectInfo(QSslCertificate::CommonName).value(0).toUtf8() : name);
    // Only a certificate without an issuer may sign others; one issued here breaks a chain when it
    // is used as an issuer.
    addExtension(certificate.get(), NID_basic_constraints, issuer ? "critical,CA:FALSE" : "critical,CA:TRUE");
    addExtension(certificate.get(), NID_subject_alt_name, wishes.names.constData());

    const std::shared_ptr<EVP_PKEY> signer = issuer ? readKey(issuer->key) : key;
    // The signature covers the fields and extensions, so nothing may be set after this.
    X509_sign(certificate.get(), signer.get(), EVP_sha256());
    return {QSslCertificate(pemOf([&](BIO* memory) { PEM_write_bio_X509(memory, certificate.get()); })),
            QSslKey(pemOf([&](BIO* memory) {
                        PEM_write_bio_PrivateKey(memory, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
                    }),
                    QSsl::Ec)};
}

} // namespace vossik
