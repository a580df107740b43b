// How to reach the management agent of the storage system, as the vendor's provider for
// hardware snapshots recorded it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"

namespace zar {

struct StorageAgent {
    std::u16string cimomHost;
    std::uint32_t cimomPort = 0;
    std::u16string cimomUsername;
    Secret cimomSecret;  // empty when it can't be deciphered
    Secret cimomTrustSecret;
    bool usingSSL = false;
    std::u16string trustStore;
    std::uint32_t cimomCopyRate = 50;  // 1 to 100
};

// -1 when nothing is recorded or the password can't be deciphered; the rest is good then.
Rc psGetOKVPellucidInfo(StorageAgent& agent);

// Deciphers the stored password. The key is the text with which the provider's
// configuration enciphered it: the registry value "ProviderKey" of the backup client.
Rc DecryptQCMAPass(std::u16string_view stored, const Secret& key, Secret& password);

}  // namespace zar
