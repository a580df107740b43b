// Among the extras of a request whose objects somebody here only reads.
#pragma once

#include <functional>
#include <memory>

#include "restore/object_place.h"
#include "restore/restore_list.h"

namespace zar {

struct ReadObjects {
    std::function<std::unique_ptr<ObjectPlace>(const restListEntry&)> placeOf;
};

}  // namespace zar
