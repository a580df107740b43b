/*
 * Collects bytes into blocks of 1 MiB that a crew digests in the background, while finish()
 * digests the remainder itself.
 */
#include "restore/receiving/digest_behind.h"

#include <algorithm>

namespace zar {
namespace {

constexpr std::size_t blockSize = 1 << 20;

}  // namespace

DigestBehind::DigestBehind(Crew& crew)
    : behind_(crew, [this](const Block& block) noexcept {
          if (rc_.ok()) rc_ = md5_.DigestData(block);
      }) {}

Rc DigestBehind::begin() {
    behind_.wait();
    block_.clear();
    return rc_ = md5_.DigestInit();
}

void DigestBehind::add(ByteView bytes) {
    while (!bytes.empty()) {
        const ByteView some = bytes.first(std::min(bytes.size(), blockSize - block_.size()));
        block_.insert(block_.end(), some.begin(), some.end());
        bytes = bytes.subspan(some.size());
        if (block_.size() == blockSize) behind_.put(block_);
    }
}

Rc DigestBehind::finish(Md5Value& value) {
    // The crew's job writes rc_ and md5_, so both may be touched only after this wait, and the
    // remainder must come after all full blocks.
    behind_.wait();
    if (rc_.ok()) rc_ = md5_.DigestData(block_);
    return rc_.ok() ? md5_.DigestFinal(value) : rc_;
}

}  // namespace zar
