/*
 * Enciphers secrets with AES-256 under one installation key and derives values from that key that
 * come out the same again. open has to fetch the key before the vault's other methods can use it.
 * Beside the vault, makeNodeKeys turns a password into one key for each session cipher, and
 * nodeKey cuts a single one out of that record again.
 */
#include "storage/catalogue/key_vault.h"

#include <algorithm>
#include <array>
#include <memory>
#include <string>

#include "base/installation_key.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/digest.h"
#include "session/sign_on/password_cipher.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::size_t saltSize = 16;
// Their order is the layout of a node's record: makeNodeKeys writes by it and nodeKey counts by
// it, so another order makes stored records unreadable.
constexpr std::uint8_t sessionCiphers[] = {cipher::des56, cipher::aes128};

}  // namespace

Rc KeyVault::open(std::u16string_view path) {
    return installationKey(path, key_);
}

// Random bytes in front make equal secrets look different.
Rc KeyVault::seal(const Secret& clear, std::vector<std::uint8_t>& sealed) const {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::aes256, rc);
    if (!crypto) return rc;
    std::array<std::uint8_t, saltSize> salt;
    if (rc = utRand(salt); rc.failed()) return rc;
    std::string salted(reinterpret_cast<const char*>(salt.data()), salt.size());
    salted += clear.reveal();
    const Secret whole(salted);
    wipe(salted.data(), salted.size());
    // Padding can add as much as one block; the size is cut to what was written, or to nothing on
    // failure.
    sealed.resize(whole.size() + crypto->getBlockSize());
    std::size_t written = 0;
    rc = crypto->cipherData(CipherMode::encrypt, key_.revealBytes(), whole.revealBytes(), sealed, written);
    sealed.resize(rc.ok() ? written : 0);
    return rc;
}

Rc KeyVault::unseal(ByteView sealed, Secret& clear) const {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::aes256, rc);
    if (!crypto) return rc;
    Secret whole;
    if (rc = crypto->cipherData(CipherMode::decrypt, key_.revealBytes(), sealed, whole); rc.failed())
        return rc;
    // Shorter than the random bytes in front, it can't be one of seal's; exactly 16 bytes are an
    // empty secret.
    if (whole.size() < saltSize) return rc::decryptFailed;
    clear = Secret(whole.revealBytes().subspan(saltSize));
    return {};
}

Rc KeyVault::mark(std::uint32_t number, std::span<std::uint8_t, 16> mark) const {
    std::array<std::uint8_t, 8> purpose{'m', 'a', 'r', 'k'};
    // Eight bytes go in front of the key: four letters and the number, so that another number
    // gives another mark. The first half of the 32-byte digest is the answer.
    ByteWriter(std::span(purpose).last<4>()).u32(number);
    Sha256Value value;
    const Rc rc = Digest(DigestType::sha256).of({purpose, key_.revealBytes()}, value);
    std::copy_n(value.begin(), mark.size(), mark.begin());
    return rc;
}

Rc makeNodeKeys(const Secret& password, Secret& keys) {
    std::string all;
    for (const std::uint8_t type : sessionCiphers) {
        Rc rc;
        const std::unique_ptr<Crypto> crypto = new_Crypto(type, rc);
        if (!crypto) return rc;
        Secret key;
        if (rc = passwordKey(*crypto, password, CS_ASCII, KeyType::authentication, key); rc.failed())
            return rc;
        all += key.reveal().substr(0, crypto->getKeyLength());
    }
    keys = Secret(all);
    wipe(all.data(), all.size());
    return {};
}

Secret nodeKey(const Secret& keys, std::uint8_t cipherType) {
    std::size_t at = 0;
    for (const std::uint8_t type : sessionCiphers) {
        const std::size_t size = cryptoKeySize(type);
        // A record that is too short for the cipher gives an empty key.
        if (at + size > keys.size()) break;
        if (type == cipherType) return Secret(keys.revealBytes().subspan(at, size));
        at += size;
    }
    return {};
}

}  // namespace zar
