/*
 * Makes ids from names by hashing, so that nothing has to be stored for them to stay the same.
 */
#include "platform/snapshots/provider_id.h"

#include <openssl/sha.h>

#include <cstring>

namespace zar {

GUID idOf(std::string_view kind, std::string_view name) {
    // The line break keeps "ab" with "c" apart from "a" with "bc".
    const std::string text = std::string(kind) + '\n' + std::string(name);
    unsigned char digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    GUID id;
    // Takes the digest's first bytes, as many as a GUID has.
    std::memcpy(&id, digest, sizeof id);
    return id;
}

GUID providerIdOf(std::string_view maker) {
    return maker.empty() || maker == "btrfs" ? systemProvider : idOf("provider", maker);
}

}  // namespace zar
