#include "system/plugins/storage_agent.h"

#include <cstring>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/registry/registry.h"
#include "platform/security/crypt.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::u16string_view providerKey = u"SOFTWARE\\OKV\\OKV Pellucid QZN Hardware Provider for VSS VDS";
constexpr std::u16string_view clientKey = u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\BackupClient";
constexpr const WCHAR* keySet = u"JSS_PIN_IUO_VZYILCSXD";

std::u16string textOf(std::u16string_view name) {
    return registryText(HKEY_LOCAL_MACHINE, providerKey, name).value_or(u"");
}

std::uint32_t numberOf(std::u16string_view name) {
    RegValueNode node;
    std::uint32_t number = 0;
    const std::u16string path = std::u16string(providerKey) + u'\\' + std::u16string(name);
    if (RegGetSingleValue(HKEY_LOCAL_MACHINE, path, node) && node.data.size() == sizeof number)
        std::memcpy(&number, node.data.data(), sizeof number);
    return number;
}

Secret secretOf(std::u16string text) {
    std::string narrow = toUtf8(text);
    Secret secret(narrow);
    wipe(narrow.data(), narrow.size());
    wipe(text.data(), text.size() * sizeof(char16_t));
    return secret;
}

Rc failed(const char* step) {
    const DWORD error = GetLastError();
    nlMsgTextLog(5250, "DecryptQCMAPass", formatNarrow("%s() failed with return code '%u'", step, error),
                 error, __FILE__, __LINE__);
    return rc::refused;
}

// The provider, the digest and the key of one password.
struct Cipher {
    ~Cipher() {
        if (key) CryptDestroyKey(key);
        if (hash) CryptDestroyHash(hash);
        if (context) CryptReleaseContext(context, 0);
    }
    HCRYPTPROV context = nullptr;
    HCRYPTHASH hash = nullptr;
    HCRYPTKEY key = nullptr;
};

}  // namespace

Rc DecryptQCMAPass(std::u16string_view stored, const Secret& keyText, Secret& password) {
    password.clear();
    Cipher cipher;
    if (!CryptAcquireContextW(&cipher.context, keySet, nullptr, PROV_RSA_FULL, CRYPT_MACHINE_KEYSET)) {
        const bool missing = GetLastError() == NTE_BAD_KEYSET;
        if (!missing || !CryptAcquireContextW(&cipher.context, keySet, nullptr, PROV_RSA_FULL,
                                              CRYPT_MACHINE_KEYSET | CRYPT_NEWKEYSET))
            return failed("CryptAcquireContext");
    }
    std::u16string text = toUtf16(keyText.reveal());
    const auto* bytes = reinterpret_cast<const BYTE*>(text.data());
    const auto size = static_cast<DWORD>(text.size() * sizeof(char16_t));
    const bool hashed = CryptCreateHash(cipher.context, CALG_MD5, nullptr, 0, &cipher.hash) &&
                        CryptHashData(cipher.hash, bytes, size, 0);
    wipe(text.data(), size);
    if (!hashed) return failed("CryptHashData");
    if (!CryptDeriveKey(cipher.context, CALG_RC4, cipher.hash, CRYPT_EXPORTABLE, &cipher.key))
        return failed("CryptDeriveKey");

    std::u16string clear(stored);
    auto length = static_cast<DWORD>(clear.size() * sizeof(char16_t));
    if (!CryptDecrypt(cipher.key, nullptr, true, 0, reinterpret_cast<BYTE*>(clear.data()), &length))
        return failed("CryptDecrypt");
    password = secretOf(std::move(clear));
    return {};
}

Rc psGetOKVPellucidInfo(StorageAgent& agent) {
    agent = {};
    if (const RegKey key(HKEY_LOCAL_MACHINE, providerKey); !key.get()) {
        ZAR_TRACE(TR_GENERAL, "psGetOKVPellucidInfo: no provider is configured, error %u\n", key.error());
        return rc::refused;
    }
    agent.cimomHost = textOf(u"cimomHost");
    agent.cimomPort = numberOf(u"cimomPort");
    agent.cimomUsername = textOf(u"username");
    agent.cimomTrustSecret = secretOf(textOf(u"trustsecret"));
    agent.usingSSL = numberOf(u"usingSSL") != 0;
    agent.trustStore = textOf(u"truststore");
    if (const std::uint32_t rate = numberOf(u"backgroundCopy"); rate >= 1 && rate <= 100)
        agent.cimomCopyRate = rate;

    const std::u16string stored = textOf(u"secret");
    if (stored.empty()) return {};
    const Secret keyText =
        secretOf(registryText(HKEY_LOCAL_MACHINE, clientKey, u"ProviderKey").value_or(u""));
    return DecryptQCMAPass(stored, keyText, agent.cimomSecret);
}

}  // namespace zar
