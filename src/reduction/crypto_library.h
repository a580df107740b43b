// The cryptographic library behind AES, digests and random bytes: OpenSSL, reached through
// one table of its calls. Tests put a table of their own in place (Present), in which calls
// fail or algorithms are missing.
#pragma once

#include <openssl/evp.h>

#include <cstdint>

#include "base/current.h"
#include "base/rc.h"

namespace zar {

enum class DigestType : std::int32_t;

// Calls answer 1 on success, as the library's do.
struct VCXlib {
    // For the type bits of a cipher and for a digest; null when the library does not have it.
    const EVP_CIPHER* (*cipher)(std::uint8_t type);
    const EVP_MD* (*digest)(DigestType type);

    decltype(&EVP_CipherInit_ex2) cipherInit;
    decltype(&EVP_CipherUpdate) cipherUpdate;
    decltype(&EVP_CipherFinal_ex) cipherFinal;
    decltype(&EVP_DigestInit_ex2) digestInit;
    decltype(&EVP_DigestUpdate) digestUpdate;
    decltype(&EVP_DigestFinal_ex) digestFinal;
    int (*randomBytes)(unsigned char* bytes, int size);
};

const VCXlib& cryptoLibrary();

// Takes the library's last error off its queue, traces it and gives `rc`. The message of it is
// issued too, unless the caller reports the failure in its own words.
enum class CryptoMessage : bool { no, yes };
Rc mapOSSLError(const char* function, Rc rc, CryptoMessage message = CryptoMessage::yes);

}  // namespace zar
