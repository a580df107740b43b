// A sum of rows, whatever their order: each change carries it on. Every row counts as a number of 1024 bits
// that follows from its bytes. Whoever looks for other rows with the same sum has as much to do as for one
// that fits the eight bytes that sealed notes have of it (sealed_states.h); with a shorter one he would soon
// be done.
#pragma once

#include <array>
#include <cstdint>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

class RowSum {
public:
    RowSum() = default;  // of none
    explicit RowSum(ByteView bytes);

    enum class Row { comes, goes };
    Rc add(ByteView row, Row how);
    void add(const RowSum& others);
    ByteView bytes() const;

private:
    std::array<std::uint64_t, 16> numbers_{};
};

}  // namespace zar
