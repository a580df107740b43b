// Requests of one run may name the same object: a pattern and a file that it fits, or two files in a folder
// that the server lacks. It goes once, with the request that comes to it first.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "backup/backup_spec.h"
#include "backup/walk/folders_read.h"
#include "reduction/digest.h"

namespace zar {

class SentNames {
public:
    // False when another request sends it. Any thread.
    bool isFirst(const baSpec& request, const fileSpec_t& object);

private:
    struct Hash {
        std::size_t operator()(const Sha1Value& value) const {
            std::size_t hash = 0;
            std::memcpy(&hash, value.data(), sizeof hash);
            return hash;
        }
    };
    std::mutex mutex_;
    Digest digest_{DigestType::sha1};
    std::unordered_map<Sha1Value, std::uint32_t, Hash> sentBy_;  // numbers of requests
};

// Among the extras of each such request.
struct NamedTwice {
    std::shared_ptr<SentNames> sent;
    bool onlyFolders = false;  // those above the objects: the rest lies apart
    std::shared_ptr<ReadTogether> read = std::make_shared<ReadTogether>();
};

}  // namespace zar
