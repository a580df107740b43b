// The digest of an object's data, made by a crew while its owner writes the same bytes. It takes as
// long as both together otherwise.
//
//     rc = digest.begin();
//     digest.add(bytes);          in pieces of any size
//     rc = digest.finish(value);
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/threads/blocks_behind.h"
#include "reduction/digest.h"

namespace zar {

class DigestBehind {
public:
    explicit DigestBehind(Crew& crew);

    Rc begin();  // whatever became of the object before
    void add(ByteView bytes);
    Rc finish(Md5Value& value);

private:
    using Block = std::vector<std::uint8_t>;

    Digest md5_{DigestType::md5};
    Rc rc_;
    Block block_;  // is being filled
    BlocksBehind<Block> behind_;
};

}  // namespace zar
