// A file that is read at once.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// With what it grows by meanwhile; pipes, which have no size, as well. rc::limitReached, and no bytes, when
// there are more than `most`.
Rc psReadWholeFile(std::u16string_view path, std::string& bytes,
                   std::uint64_t most = std::numeric_limits<std::uint64_t>::max());
Rc psReadWholeFile(std::u16string_view path, std::vector<std::uint8_t>& bytes,
                   std::uint64_t most = std::numeric_limits<std::uint64_t>::max());

// The same of what people write for this program: lines that can't be understood are told, maybe to somebody
// whom root lets run it. So no link that others have made leads root elsewhere.
Rc psReadTextOfPeople(std::u16string_view path, std::string& bytes,
                      std::uint64_t most = std::numeric_limits<std::uint64_t>::max());

}  // namespace zar
