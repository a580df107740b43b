#include "platform/snapshots/provider_id.h"

#include <openssl/sha.h>

#include <cstring>

#include "platform/snapshots/snapshot_maker.h"

namespace zar {

GUID idOf(std::string_view kind, std::string_view name) {
    const std::string text = std::string(kind) + '\n' + std::string(name);
    unsigned char digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    GUID id;
    std::memcpy(&id, digest, sizeof id);
    return id;
}

std::string textOf(const GUID& id) {
    const unsigned char bytes[16] = {static_cast<unsigned char>(id.Data1 >> 24),
                                     static_cast<unsigned char>(id.Data1 >> 16),
                                     static_cast<unsigned char>(id.Data1 >> 8),
                                     static_cast<unsigned char>(id.Data1),
                                     static_cast<unsigned char>(id.Data2 >> 8),
                                     static_cast<unsigned char>(id.Data2),
                                     static_cast<unsigned char>(id.Data3 >> 8),
                                     static_cast<unsigned char>(id.Data3),
                                     id.Data4[0],
                                     id.Data4[1],
                                     id.Data4[2],
                                     id.Data4[3],
                                     id.Data4[4],
                                     id.Data4[5],
                                     id.Data4[6],
                                     id.Data4[7]};
    return guidText(bytes);
}

GUID providerIdOf(std::string_view maker) {
    return maker.empty() || maker == "btrfs" ? systemProvider : idOf("provider", maker);
}

}  // namespace zar
