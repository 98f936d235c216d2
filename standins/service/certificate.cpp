#include "certificate.h"
#include "files.h"
#include "support.h"
#include <memory>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

namespace standin {

namespace {
constexpr long day = 24 * 60 * 60;

using Key = std::shared_ptr<EVP_PKEY>;
using Certificate = std::shared_ptr<X509>;

template <class Write>
std::string pem(Write write) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
    write(memory.get());
    char* text = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &text);
    return {text, static_cast<size_t>(size)};
}

std::string pemOf(const Certificate& certificate) {
    return pem([&](BIO* out) { PEM_write_bio_X509(out, certificate.get()); });
}
std::string pemOf(const Key& key) {
    return pem(
        [&](BIO* out) { PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr); });
}

template <class Read>
auto read(const std::string& text, Read read) {
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new_mem_buf(text.data(), int(text.size())),
                                                           BIO_free);
    return read(memory.get(), nullptr, nullptr, nullptr);
}

void extend(const Certificate& certificate, const Certificate& issuer, int what, const char* value) {
    X509V3_CTX context;
    X509V3_set_ctx_nodb(&context);
    X509V3_set_ctx(&context, issuer.get(), certificate.get(), nullptr, nullptr, 0);
    const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
        X509V3_EXT_conf_nid(nullptr, &context, what, value), X509_EXTENSION_free);
    X509_add_ext(certificate.get(), extension.get(), -1);
}

// Signed by itself without an issuer.
Certificate make(const char* name, const Key& key, int days, const Certificate& issuer,
                 const Key& issuerKey) {
    const Certificate certificate(X509_new(), X509_free);
    X509_set_version(certificate.get(), 2);
    uint32_t serial = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate.get()), uint64_t(serial) + 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -day);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), days * day);
    X509_set_pubkey(certificate.get(), key.get());
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate.get()), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
    const Certificate& signer = issuer ? issuer : certificate;
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(signer.get()));
    extend(certificate, signer, NID_subject_key_identifier, "hash");
    if (issuer) {
        extend(certificate, signer, NID_basic_constraints, "critical,CA:FALSE");
        extend(certificate, signer, NID_authority_key_identifier, "keyid");
        extend(certificate, signer, NID_ext_key_usage, "serverAuth");
        extend(certificate, signer, NID_subject_alt_name, "IP:127.0.0.1,IP:::1,DNS:localhost");
    } else {
        extend(certificate, signer, NID_basic_constraints, "critical,CA:TRUE");
        extend(certificate, signer, NID_key_usage, "critical,keyCertSign,cRLSign");
    }
    X509_sign(certificate.get(), issuerKey.get(), EVP_sha256());
    return certificate;
}
} // namespace

Certificates makeCertificates(const std::filesystem::path& folder) {
    const auto newKey = [] { return Key(EVP_EC_gen("P-256"), EVP_PKEY_free); };
    Key rootKey;
    Certificate root;
    if (!folder.empty()) {
        rootKey = Key(read(contentOf(folder / "root.key"), PEM_read_bio_PrivateKey), EVP_PKEY_free);
        root = Certificate(read(contentOf(folder / "root.pem"), PEM_read_bio_X509), X509_free);
    }
    if (!rootKey || !root || X509_check_private_key(root.get(), rootKey.get()) != 1) {
        rootKey = newKey();
        root = make("Stand-in service", rootKey, 3650, nullptr, rootKey);
        if (!folder.empty()) {
            writeFile(folder / "root.key", pemOf(rootKey));
            writeFile(folder / "root.pem", pemOf(root));
        }
    }
    const Key key = newKey();
    return {pemOf(root), pemOf(make("localhost", key, 365, root, rootKey)), pemOf(key)};
}

} // namespace standin
