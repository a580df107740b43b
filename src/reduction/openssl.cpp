// OpenSSL as the cryptographic library.
#include <openssl/err.h>
#include <openssl/rand.h>

#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "reduction/cipher.h"
#include "reduction/crypto_library.h"
#include "reduction/digest.h"

namespace zar {
namespace {

// Algorithms are looked up once: a look-up takes the library's locks.
const EVP_CIPHER* cipherOf(std::uint8_t type) {
    // Both are fetched at the first call, whichever is asked for, and kept until the program ends.
    // A fetch that fails leaves a null pointer for good.
    static const EVP_CIPHER* const aes128 = EVP_CIPHER_fetch(nullptr, "AES-128-CBC", nullptr);
    static const EVP_CIPHER* const aes256 = EVP_CIPHER_fetch(nullptr, "AES-256-CBC", nullptr);
    // Every type other than aes256 gets AES-128.
    return type == cipher::aes256 ? aes256 : aes128;
}

const EVP_MD* digestOf(DigestType type) {
    static const EVP_MD* const md5 = EVP_MD_fetch(nullptr, "MD5", nullptr);
    static const EVP_MD* const sha1 = EVP_MD_fetch(nullptr, "SHA1", nullptr);
    static const EVP_MD* const sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    switch (type) {
        case DigestType::md5:
            return md5;
        case DigestType::sha1:
            return sha1;
        case DigestType::sha256:
            return sha256;
    }
    // Reached for a value outside the enumeration.
    return nullptr;
}

// The entries are matched by position, so their order must be that of the members of VCXlib.
constexpr VCXlib openSsl = {
    cipherOf,           digestOf,         EVP_CipherInit_ex2, EVP_CipherUpdate, EVP_CipherFinal_ex,
    EVP_DigestInit_ex2, EVP_DigestUpdate, EVP_DigestFinal_ex, RAND_bytes,
};

}  // namespace

const VCXlib& cryptoLibrary() {
    // A library that has been put in place goes before OpenSSL; it is looked up again at each
    // call.
    const VCXlib* const inPlace = current<const VCXlib>();
    return inPlace ? *inPlace : openSsl;
}

// Hands rc back unchanged, so that a caller can report and return in one statement. The trace is
// written in either case, the message only on request.
Rc mapOSSLError(const char* function, Rc rc, CryptoMessage message) {
    char text[1024] = "";
    // The newest error is read without removing it, so this must come before the queue is cleared.
    ERR_error_string_n(ERR_peek_last_error(), text, sizeof text);
    ERR_clear_error();  // TLS on this thread would take it for its own
    ZAR_TRACE(TR_ENCRYPT, "mapOSSLError(): function %s failed: '%s'", function, text);
    if (message == CryptoMessage::yes) nlPrintf(7544, function, text);
    return rc;
}

}  // namespace zar
