// Which names were deleted that could be patterns: see verbs/deleted_names.h.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class DeletedNames {
public:
    explicit DeletedNames(SqlDatabase& sql) : sql_(sql) {}

    Rc note(std::uint64_t version, Seconds now);  // before somebody's will removes it
    Rc list(std::uint32_t fileSpace, std::vector<std::int64_t>& marks);
    Rc forgetOld(Seconds now);

private:
    SqlDatabase& sql_;
};

}  // namespace zar
