// RC4 has left OpenSSL's standard provider; the old functions need none.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "platform/security/crypt.h"

#include <openssl/crypto.h>
#include <openssl/md5.h>
#include <openssl/rc4.h>

#include <array>
#include <string>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"

namespace zar {
namespace {

// Each key set is a registry key below this one; only its presence is used here.
constexpr std::u16string_view keySets = ZAR_PRODUCT_KEY u"\\KeySets";

using Digest = std::array<BYTE, MD5_DIGEST_LENGTH>;

// It holds nothing: its handle only shows that a context was acquired.
class Context : public KernelObject {};

// An MD5 sum that takes data until finish() is first called. After that add() refuses, and
// finish() gives the same digest again, so several keys can be derived from one hash.
class Hash : public KernelObject {
public:
    Hash() { MD5_Init(&state_); }
    ~Hash() override {
        OPENSSL_cleanse(&state_, sizeof state_);
        OPENSSL_cleanse(digest_.data(), digest_.size());
    }

    bool add(const BYTE* data, DWORD size) { return !done_ && MD5_Update(&state_, data, size); }
    const Digest& finish() {
        if (!done_) MD5_Final(digest_.data(), &state_);
        done_ = true;
        return digest_;
    }

private:
    MD5_CTX state_;
    Digest digest_{};
    bool done_ = false;
};

// An RC4 stream whose key is the whole MD5 digest, 16 bytes. The digest is kept because the state
// moves on with every byte and can't be wound back.
class Key : public KernelObject {
public:
    explicit Key(const Digest& digest) : digest_(digest) { restart(); }
    ~Key() override {
        OPENSSL_cleanse(&state_, sizeof state_);
        OPENSSL_cleanse(digest_.data(), digest_.size());
    }

    void apply(BYTE* data, DWORD size, bool final) {
        // RC4 combines the data with its key stream, so the same call encrypts and decrypts, in
        // place and without changing the size.
        RC4(&state_, size, data, data);
        // The last piece of a message puts the stream back to its start. Without that, a key that
        // has just encrypted something couldn't decrypt it.
        if (final) restart();
    }

private:
    void restart() { RC4_set_key(&state_, static_cast<int>(digest_.size()), digest_.data()); }

    Digest digest_;
    RC4_KEY state_;
};

template <class Object, class... With>
BOOL give(HANDLE* handle, const With&... with) {
    *handle = openHandle(std::make_shared<Object>(with...));
    return *handle != nullptr;
}

template <class Object>
BOOL closeOf(HANDLE handle) {
    // The type is checked first, so a key's handle given to CryptDestroyHash() stays open.
    return objectOf<Object>(handle) && CloseHandle(handle);
}

BOOL apply(HCRYPTKEY handle, BOOL final, BYTE* data, DWORD size) {
    auto* key = objectOf<Key>(handle);
    if (key) key->apply(data, size, final != 0);
    return key != nullptr;
}

}  // namespace
}  // namespace zar

BOOL CryptAcquireContextW(HCRYPTPROV* context, const WCHAR* keySet, const WCHAR*, DWORD type, DWORD flags) {
    if (type != PROV_RSA_FULL) return zar::failWith(ERROR_INVALID_PARAMETER);
    // With CRYPT_VERIFYCONTEXT no key set is looked up or made.
    if (!(flags & CRYPT_VERIFYCONTEXT)) {
        const std::u16string path = std::u16string(zar::keySets) + u"\\" + (keySet ? keySet : u"default");
        DWORD error = 0;
        // Deleting ends here and gives no context, so `context` stays untouched.
        if (flags & CRYPT_DELETEKEYSET)
            return deleteRegKey(HKEY_LOCAL_MACHINE, path, error) || zar::failWith(NTE_BAD_KEYSET);
        const bool isNew = flags & CRYPT_NEWKEYSET;
        // A new key set must not be there yet, and one to be opened must be. Either way, equality
        // of the two values is the failure.
        if (zar::registryHas(HKEY_LOCAL_MACHINE, path) == isNew)
            return zar::failWith(isNew ? NTE_EXISTS : NTE_BAD_KEYSET);
        using zar::RegKey;
        if (isNew && !RegKey(HKEY_LOCAL_MACHINE, path, KEY_ALL_ACCESS, RegKey::Missing::isMade).get())
            return FALSE;
    }
    return zar::give<zar::Context>(context);
}

BOOL CryptReleaseContext(HCRYPTPROV context, DWORD) {
    return zar::closeOf<zar::Context>(context);
}

BOOL CryptCreateHash(HCRYPTPROV context, DWORD algorithm, HCRYPTKEY, DWORD, HCRYPTHASH* hash) {
    if (!zar::objectOf<zar::Context>(context)) return FALSE;
    return algorithm == CALG_MD5 ? zar::give<zar::Hash>(hash) : zar::failWith(NTE_BAD_ALGID);
}

BOOL CryptHashData(HCRYPTHASH handle, const BYTE* data, DWORD size, DWORD) {
    auto* hash = zar::objectOf<zar::Hash>(handle);
    // It fails with NTE_BAD_HASH_STATE once a key has been derived from the hash.
    return hash && (hash->add(data, size) || zar::failWith(NTE_BAD_HASH_STATE));
}

BOOL CryptDestroyHash(HCRYPTHASH hash) {
    return zar::closeOf<zar::Hash>(hash);
}

BOOL CryptDeriveKey(HCRYPTPROV context, DWORD algorithm, HCRYPTHASH handle, DWORD, HCRYPTKEY* key) {
    auto* hash = zar::objectOf<zar::Hash>(handle);
    if (!hash || !zar::objectOf<zar::Context>(context)) return FALSE;
    // The hash is finished only for RC4; after a refused algorithm it still takes data.
    return algorithm == CALG_RC4 ? zar::give<zar::Key>(key, hash->finish()) : zar::failWith(NTE_BAD_ALGID);
}

BOOL CryptDestroyKey(HCRYPTKEY key) {
    return zar::closeOf<zar::Key>(key);
}

BOOL CryptEncrypt(HCRYPTKEY key, HCRYPTHASH, BOOL final, DWORD, BYTE* data, DWORD* size, DWORD room) {
    // The result is as long as the input, so `size` is left as it is and the room need not be
    // larger.
    return *size <= room ? zar::apply(key, final, data, *size) : zar::failWith(ERROR_MORE_DATA);
}

BOOL CryptDecrypt(HCRYPTKEY key, HCRYPTHASH, BOOL final, DWORD, BYTE* data, DWORD* size) {
    return zar::apply(key, final, data, *size);
}
