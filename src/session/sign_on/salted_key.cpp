/*
 * Derives slow scrypt keys from a password key, a salt and a name, and turns them into flat
 * records and back. makeSaltedKey does the work: it hands back a key already at hand where it can,
 * and otherwise computes one and adds it to a list that the whole process shares. makeOwnKey goes
 * the same way with a fresh salt and a name set apart from those of nodes. Records carry no
 * lengths, so record and fromRecord must agree on order and sizes.
 */
#include "session/sign_on/salted_key.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <deque>
#include <memory>
#include <mutex>
#include <semaphore>
#include <string>

#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/digest.h"

namespace zar {
namespace {

// Also the size of madeOf. fromRecord cuts records by it, so another value would misread those
// already written.
constexpr std::size_t keySize = 16;  // of AES-128
// 32 MB and a tenth of a second for each guess.
constexpr std::uint64_t cost = 1 << 15, blockSize = 8, lanes = 1, mostMemory = 64 << 20;

// The digest of secrets, cut to the size of a key.
Secret mixed(std::string_view purpose, std::initializer_list<ByteView> parts) {
    // The purpose goes in first, so the same parts give different results for "made of" and for
    // "bound".
    Digest digest(DigestType::sha256);
    Sha256Value value{};
    FirstFailure failure;
    failure.note(digest.DigestInit());
    failure.note(digest.DigestData({reinterpret_cast<const std::uint8_t*>(purpose.data()), purpose.size()}));
    for (const ByteView part : parts) failure.note(digest.DigestData(part));
    failure.note(digest.DigestFinal(value));
    // Keeps the first 16 of 32 bytes. A failed digest gives an empty secret, which makeSaltedKey
    // tests for.
    const Secret result =
        failure.result().ok() ? Secret(std::span<const std::uint8_t>(value).first(keySize)) : Secret();
    wipe(value.data(), value.size());
    return result;
}

// Those that this process has made last.
class RememberedKeys {
public:
    // Looks for the same madeOf, which the caller must set first, and fills in just the key.
    bool find(SaltedKey& wanted) {
        const std::lock_guard lock(mutex_);
        const auto found = std::ranges::find_if(
            keys_, [&](const SaltedKey& known) { return known.madeOf == wanted.madeOf; });
        if (found == keys_.end()) return false;
        wanted.key = found->key;
        return true;
    }
    void add(const SaltedKey& made) {
        constexpr std::size_t most = 100;
        const std::lock_guard lock(mutex_);
        // The newest stand in front, and the 101st pushes out the oldest. Two threads may add the
        // same key; that does no harm, as equal input gives equal keys.
        keys_.push_front(made);
        if (keys_.size() > most) keys_.pop_back();
    }

private:
    std::mutex mutex_;
    std::deque<SaltedKey> keys_;
};

Secret joined(std::initializer_list<const Secret*> parts) {
    std::size_t size = 0;
    for (const Secret* part : parts) size += part->size();
    std::string whole;
    whole.reserve(size);  // so that no copy is left behind
    for (const Secret* part : parts) whole.append(part->reveal());
    const Secret result(whole);
    wipe(whole.data(), whole.size());
    return result;
}

}  // namespace

Secret SaltedKey::record() const {
    return key.empty() ? Secret() : joined({&madeOf, &key, &ticket});
}

SaltedKey SaltedKey::fromRecord(const Secret& record) {
    // A record of 50 bytes splits into 16 of madeOf, 16 of key and 18 of ticket. The ticket stands
    // last because its length is open; at exactly 32 bytes it is empty.
    if (record.size() < 2 * keySize) return {};
    const std::span<const std::uint8_t> bytes = record.revealBytes();
    return {Secret(bytes.first(keySize)), Secret(bytes.subspan(keySize, keySize)),
            Secret(bytes.subspan(2 * keySize))};
}

Rc makeSaltedKey(const Secret& passwordKey, const verb::KeySalt& salt, std::u16string_view name,
                 SaltedKey& made) {
    static RememberedKeys remembered;
    const std::string ownName = toUtf8(name);
    std::vector<std::uint8_t> salted(salt.begin(), salt.end());
    // The name is part of the salt, so one password gives different keys under different names.
    salted.insert(salted.end(), ownName.begin(), ownName.end());
    const Secret madeOf = mixed("made of", {passwordKey.revealBytes(), salted});
    if (madeOf.empty()) return rc::cryptoFailed;
    if (!made.key.empty() && made.madeOf == madeOf) return {};
    made.madeOf = madeOf;
    if (remembered.find(made)) return {};
    // Many who come at once need it once, and not the memory of all.
    constexpr std::ptrdiff_t atOnce = 4;
    // Shared by all threads: four at 32 MB each keep the peak near 128 MB.
    static std::counting_semaphore<atOnce> turns(atOnce);
    turns.acquire();
    // Gives the turn back on each way out, the failing one included.
    const std::unique_ptr<decltype(turns), void (*)(decltype(turns)*)> turn(
        &turns, [](decltype(turns)* all) { all->release(); });
    // Another thread may have made this very key during the wait.
    if (remembered.find(made)) return {};

    std::array<std::uint8_t, keySize> key;
    const std::string_view text = passwordKey.reveal();
    // These parameters need 128 * 32768 * 8 bytes, or 32 MB; scrypt refuses to run if mostMemory
    // is less than it needs.
    if (EVP_PBE_scrypt(text.data(), text.size(), salted.data(), salted.size(), cost, blockSize, lanes,
                       mostMemory, key.data(), key.size()) != 1)
        return mapOSSLError("EVP_PBE_scrypt", rc::cryptoFailed);
    made.key = Secret(key);
    wipe(key.data(), key.size());
    remembered.add(made);
    return {};
}

Secret OwnKey::record() const {
    return joined({&salt, &key});
}

OwnKey OwnKey::fromRecord(const Secret& record) {
    constexpr std::size_t saltSize = std::tuple_size_v<verb::KeySalt>;
    if (record.size() != saltSize + keySize) return {};
    const std::span<const std::uint8_t> bytes = record.revealBytes();
    return {Secret(bytes.first(saltSize)), Secret(bytes.last(keySize))};
}

std::u16string nameOfOwnKey(std::u16string_view name) {
    // The small letters keep this from matching a node's name, so an own key differs from the
    // node's key even with the same salt.
    return u"own " + std::u16string(name);  // names of nodes are in capitals
}

Rc makeOwnKey(const Secret& passwordKey, std::u16string_view name, OwnKey& made) {
    verb::KeySalt salt;
    SaltedKey salted;
    Rc rc = utRand(salt);
    if (rc.ok()) rc = makeSaltedKey(passwordKey, salt, nameOfOwnKey(name), salted);
    // The salt is kept beside the key, because without it the key cannot be derived again from the
    // password.
    made = {Secret(std::span<const std::uint8_t>(salt)), salted.key};
    return rc;
}

Secret boundKey(const Secret& key, const Secret& lineKey) {
    // Without a line key the key comes back unchanged, and an empty key stays empty.
    return key.empty() || lineKey.empty() ? key : mixed("bound", {key.revealBytes(), lineKey.revealBytes()});
}

}  // namespace zar
