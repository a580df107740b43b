/*
 * Makes a server's key and a certificate signed with that same key, and writes both as PEM files.
 * The pair is built and turned into text in memory first, so a failure up to then leaves the files
 * as they were. The certificate may not sign others; a client trusts it by having that very
 * certificate in its key database.
 */
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <memory>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/secret.h"
#include "session/codes.h"
#include "session/transport/tls.h"
#include "session/transport/tls_identity.h"

namespace zar {
namespace {

struct Free {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(X509_EXTENSION* extension) const { X509_EXTENSION_free(extension); }
    void operator()(BIO* bio) const { BIO_free(bio); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// 315360000, which also fits a long of 32 bits. Leap days are not counted.
constexpr long validity = 10L * 365 * 24 * 60 * 60;  // seconds

// `value` is written as in the library's configuration files. The certificate gets a copy of the
// extension, so ours is freed here.
bool extend(X509* certificate, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    const Owned<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()));
    return extension && X509_add_ext(certificate, extension.get(), -1) == 1;
}

Owned<X509> selfSigned(std::span<const std::string> names, EVP_PKEY* key) {
    Owned<X509> certificate(X509_new());
    X509* made = certificate.get();
    std::uint64_t serial = 0;
    if (!made || RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial) != 1) return nullptr;
    std::string alternatives;
    for (const std::string& name : names)
        alternatives +=
            (alternatives.empty() ? "" : ",") + std::string(isNumericAddress(name) ? "IP:" : "DNS:") + name;
    X509_NAME* subject = X509_get_subject_name(made);
    const auto* common = reinterpret_cast<const unsigned char*>(names.front().c_str());
    // The shift leaves 63 random bits, so the encoded serial number takes at most 8 bytes.
    // Validity starts a day back, so a client whose clock is a little slow accepts the certificate
    // at once. Signing comes last because the signature covers all that was set before.
    const bool ok = X509_set_version(made, X509_VERSION_3) &&
                    ASN1_INTEGER_set_uint64(X509_get_serialNumber(made), serial >> 1) &&
                    X509_gmtime_adj(X509_getm_notBefore(made), -24 * 60 * 60) &&
                    X509_gmtime_adj(X509_getm_notAfter(made), validity) &&
                    X509_NAME_add_entry_by_NID(subject, NID_commonName, MBSTRING_UTF8, common, -1, -1, 0) &&
                    X509_set_issuer_name(made, subject) && X509_set_pubkey(made, key) &&
                    extend(made, NID_basic_constraints, "critical,CA:FALSE") &&
                    extend(made, NID_subject_alt_name, alternatives) && X509_sign(made, key, EVP_sha256());
    return ok ? std::move(certificate) : nullptr;
}

// Points into the BIO's own memory and is good only while the BIO lives unchanged.
std::string_view content(BIO* memory) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(memory, &data);
    return {data, static_cast<std::size_t>(size)};
}

}  // namespace

Rc makeServerCertificate(std::span<const std::string> names, std::u16string_view certificate,
                         std::u16string_view key) {
    if (names.empty()) return rc::invalidParameter;
    const Owned<EVP_PKEY> pair(EVP_EC_gen("P-256"));
    const Owned<X509> made = pair ? selfSigned(names, pair.get()) : nullptr;
    const Owned<BIO> certificateText(BIO_new(BIO_s_mem())), keyText(BIO_new(BIO_s_secmem()));
    if (!made || !certificateText || !keyText || !PEM_write_bio_X509(certificateText.get(), made.get()) ||
        !PEM_write_bio_PrivateKey(keyText.get(), pair.get(), nullptr, nullptr, 0, nullptr, nullptr))
        return rc::tlsFailed;
    // The key is written without a password, so only the owner may read its file. It goes first:
    // if that fails, the certificate's file is not touched.
    if (Rc rc = replaceFile(key, content(keyText.get()), FileReplacement::Readers::owner); rc.failed())
        return rc;
    return replaceFile(certificate, content(certificateText.get()));
}

}  // namespace zar
