// The options that one volume has of its own.
#pragma once

#include <cstddef>

#include "settings/client_options.h"

namespace zar {

// What the option words of INCLUDE.FS and INCLUDE.IMAGE set: options that hold for one
// volume. `values` has the defaults for those that were not given.
struct ieImageOptions {
    clientOptions values;

    bool given(OptionId id) const { return values.setBy[static_cast<std::size_t>(id)] != 0; }
};

}  // namespace zar
