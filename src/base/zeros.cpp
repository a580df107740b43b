#include "base/zeros.h"

#include <algorithm>
#include <array>

namespace zar {

static std::array<std::uint8_t, 1 << 20> zeros;  // nobody writes there

ByteView knownZeros(std::uint64_t size) {
    return ByteView(zeros).first(static_cast<std::size_t>(std::min<std::uint64_t>(size, zeros.size())));
}

bool areKnownZeros(ByteView bytes) {
    const std::less_equal<> isBefore;
    return isBefore(zeros.data(), bytes.data()) &&
           isBefore(bytes.data() + bytes.size(), zeros.data() + zeros.size());
}

Rc putZeros(std::uint64_t size, const std::function<Rc(ByteView)>& output) {
    Rc rc;
    for (ByteView some; rc.ok() && size > 0; size -= some.size()) {
        some = knownZeros(size);
        rc = output(some);
    }
    return rc;
}

}  // namespace zar
