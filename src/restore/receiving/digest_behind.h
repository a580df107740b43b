// The digest of an object's data, made by a crew while its owner writes the same bytes. It takes as
// long as both together otherwise.
//
//     rc = digest.begin();
//     digest.add(bytes);          in pieces of any size
//     rc = digest.finish(value);
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/threads/blocks_behind.h"
#include "reduction/digest.h"

namespace zar {

class DigestBehind {
public:
    explicit DigestBehind(Crew& crew)
        : behind_(crew, [this](const Block& block) noexcept {
              if (rc_.ok()) rc_ = md5_.DigestData(block);
          }) {}

    // Whatever became of the object before.
    Rc begin() {
        behind_.wait();
        block_.clear();
        return rc_ = md5_.DigestInit();
    }

    void add(ByteView bytes) {
        while (!bytes.empty()) {
            const ByteView some = bytes.first(std::min(bytes.size(), blockSize - block_.size()));
            block_.insert(block_.end(), some.begin(), some.end());
            bytes = bytes.subspan(some.size());
            if (block_.size() == blockSize) behind_.put(block_);
        }
    }

    Rc finish(Md5Value& value) {
        behind_.wait();
        if (rc_.ok()) rc_ = md5_.DigestData(block_);
        return rc_.ok() ? md5_.DigestFinal(value) : rc_;
    }

private:
    using Block = std::vector<std::uint8_t>;
    static constexpr std::size_t blockSize = 1 << 20;

    Digest md5_{DigestType::md5};
    Rc rc_;
    Block block_;  // is being filled
    BlocksBehind<Block> behind_;
};

}  // namespace zar
