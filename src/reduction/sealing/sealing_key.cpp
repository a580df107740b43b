/*
 * Derives keys in two steps: scrypt slowly makes 32 bytes of a text and a salt, and HMAC-SHA256
 * under these quickly makes a key for each object's header. The slow result lives on only as a
 * prepared HMAC context, which copies of a SealingKey share. SealingKeys remembers finished keys
 * under a mutex, so that the slow step is not repeated while a key is kept.
 */
#include "reduction/sealing/sealing_key.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <algorithm>
#include <utility>

#include "platform/text/text_bytes.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"

namespace zar {
namespace {

constexpr std::size_t mostKept = 4096;  // a prepared store may have a salt for each object

using MacContext = std::unique_ptr<EVP_MAC_CTX, decltype(&EVP_MAC_CTX_free)>;

MacContext contextOf(std::span<const std::uint8_t> key) {
    static EVP_MAC* const hmac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    MacContext context(hmac ? EVP_MAC_CTX_new(hmac) : nullptr, &EVP_MAC_CTX_free);
    char digest[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                     OSSL_PARAM_construct_end()};
    if (context && EVP_MAC_init(context.get(), key.data(), key.size(), parameters) != 1) context.reset();
    return context;
}

}  // namespace

Rc SealingKey::of(const Secret& text, const SealSalt& salt, SealingKey& key) {
    // scrypt needs about 128 * 2^logN * blockSize bytes: logN 15 with blocks of 8 takes 32 MiB and
    // fits, logN 20 would take 1 GiB and fails.
    constexpr std::uint64_t mostMemory = 80 << 20;
    const SealCosts& costs = salt.costs;
    SealedKey bytes;
    if (EVP_PBE_scrypt(text.reveal().data(), text.size(), salt.salt.data(), salt.salt.size(),
                       std::uint64_t{1} << costs.logN, costs.blockSize, costs.lanes, mostMemory, bytes.data(),
                       bytes.size()) != 1)
        return mapOSSLError("EVP_PBE_scrypt", rc::cryptoFailed);
    MacContext context = contextOf(bytes);
    // Before the check, so that the bytes go on failure as well.
    wipe(bytes.data(), bytes.size());
    if (!context) return mapOSSLError("EVP_MAC_init", rc::cryptoFailed);
    key.made_ = {context.release(),
                 [](const EVP_MAC_CTX* made) { EVP_MAC_CTX_free(const_cast<EVP_MAC_CTX*>(made)); }};
    // Needs made_. The check is derived like an object's key, so a header that shows it does not
    // show the scrypt result.
    if (const Rc rc = key.ofObject(bytesOf("which key"), bytes); rc.failed()) return rc;
    key.check_ = ByteReader(bytes).u32();
    return {};
}

Rc SealingKey::ofObject(ByteView header, SealedKey& key) const {
    // Works on a duplicate: the shared context stays as it was after its start, ready for the next
    // header and for other threads.
    const MacContext context(EVP_MAC_CTX_dup(made_.get()), &EVP_MAC_CTX_free);
    std::size_t size = 0;
    if (!context || EVP_MAC_update(context.get(), header.data(), header.size()) != 1 ||
        EVP_MAC_final(context.get(), key.data(), &size, key.size()) != 1)
        return mapOSSLError("EVP_MAC", rc::cryptoFailed);
    return {};
}

Rc SealingKeys::find(const Secret& text, const SealSalt& salt, SealingKey& key) {
    const std::lock_guard lock(mutex_);
    const auto known =
        std::ranges::find_if(made_, [&](const Made& one) { return one.salt == salt && one.text == text; });
    if (known != made_.end()) {
        key = known->key;
        return {};
    }
    // Runs with the lock held, so other callers wait, whatever key they want. A failure is not
    // remembered.
    if (const Rc rc = SealingKey::of(text, salt, key); rc.failed()) return rc;
    // The one made first goes, even if used lately; copies handed out stay valid.
    if (made_.size() == mostKept) made_.pop_front();
    made_.push_back({text, salt, key});
    return {};
}

const SealSalt& SealingKeys::saltOfProcess() {
    const std::lock_guard lock(mutex_);
    if (!std::exchange(hasSalt_, true)) static_cast<void>(utRand(salt_.salt));
    return salt_;
}

}  // namespace zar
