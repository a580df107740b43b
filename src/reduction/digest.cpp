/*
 * Computes message digests through OpenSSL's EVP interface, reached by way of cryptoLibrary(). A
 * constructor can't return an Rc, so a failure there is kept in made_, and the init, data and
 * final steps hand it back before they touch the context. The steps go in that order, and a new
 * DigestInit starts the next value on the same object.
 */
#include "reduction/digest.h"

#include <openssl/evp.h>

#include <cstring>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"

namespace zar {

void Digest::FreeContext::operator()(evp_md_ctx_st* context) const {
    EVP_MD_CTX_free(context);
}

Digest::Digest(DigestType type) {
    if (type != DigestType::md5 && type != DigestType::sha1 && type != DigestType::sha256) {
        ZAR_TRACE(TR_DIGEST, "Digest(): Invalid digest %d received", static_cast<int>(type));
        made_ = rc::refused;
        return;
    }
    // The algorithm is borrowed: this class frees the context alone.
    algorithm_ = cryptoLibrary().digest(type);
    if (!algorithm_) {
        made_ = mapOSSLError("EVP_MD_fetch", rc::cryptoMissing);
        return;
    }
    context_.reset(EVP_MD_CTX_new());
    if (!context_) made_ = rc::noMemory;
}

Digest::~Digest() = default;
Digest::Digest(Digest&&) noexcept = default;
Digest& Digest::operator=(Digest&&) noexcept = default;

std::size_t Digest::size() const {
    return algorithm_ ? static_cast<std::size_t>(EVP_MD_get_size(algorithm_)) : 0;
}

Rc Digest::DigestInit() {
    if (made_.failed()) return made_;
    if (cryptoLibrary().digestInit(context_.get(), algorithm_, nullptr) != 1)
        return mapOSSLError("EVP_DigestInit", rc::digestFailed);
    return {};
}

Rc Digest::DigestData(ByteView data) {
    if (made_.failed()) return made_;
    if (cryptoLibrary().digestUpdate(context_.get(), data.data(), data.size()) != 1)
        return mapOSSLError("EVP_DigestUpdate", rc::digestFailed);
    return {};
}

Rc Digest::DigestFinal(std::span<std::uint8_t> value) {
    if (made_.failed()) return made_;
    // digestFinal is told no length, so the room is checked first: SHA-1 writes 20 bytes and would
    // run past a 16-byte value.
    if (value.size() < size()) return rc::invalidParameter;
    if (cryptoLibrary().digestFinal(context_.get(), value.data(), nullptr) != 1)
        return mapOSSLError("EVP_DigestFinal", rc::digestFailed);
    return {};
}

Rc Digest::of(std::initializer_list<ByteView> parts, std::span<std::uint8_t> value) {
    Rc rc = DigestInit();
    // After a failure the remaining parts are skipped and the first error is returned.
    for (const ByteView part : parts)
        if (rc.ok()) rc = DigestData(part);
    return rc.ok() ? DigestFinal(value) : rc;
}

Rc digestOf(DigestType type, ByteView data, std::span<std::uint8_t> value) {
    return Digest(type).of({data}, value);
}

std::uint64_t shortDigestOf(std::string_view text) {
    Sha256Value value{};
    static_cast<void>(digestOf(DigestType::sha256,
                               {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, value));
    std::uint64_t first;
    // Copied in the machine's own byte order, so the number for one text differs between
    // little-endian and big-endian machines.
    std::memcpy(&first, value.data(), sizeof first);
    return first;
}

}  // namespace zar
