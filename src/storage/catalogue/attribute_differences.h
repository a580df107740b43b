// The attributes of a file as what they differ in from those of another one: mostly its size and times.
//
//     number   when it was created, as the difference to when it was changed last (folded)
//     number   when it was read last, in the same way
//     number   when it was changed last, as the difference to the sample (folded): twice the steps of
//              100 ns, or twice the seconds and 1
//     number   quarters of an hour by which its local time was ahead (folded)
//     then, again and again until the end:
//     number   of bytes that are the same as in the sample
//     number   of bytes that follow, and stand in their place
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

// Where the three times stand, and the last of them once more as old systems have it: in local time.
inline constexpr std::size_t timesInAttributes = 51;

// Behind what is there. False for attributes that are not like the sample; they need another form.
bool putAttributeDifferences(ByteView attributes, ByteView sample, std::vector<std::uint8_t>& packed);
// False for damaged ones.
bool takeAttributeDifferences(ByteView packed, ByteView sample, std::vector<std::uint8_t>& attributes);

}  // namespace zar
