// What is found where two snapshots are compared.
#pragma once

#include <string>

namespace zar {

// Something that is not in a later snapshot as it was in an earlier one.
struct Difference {
    enum class What : unsigned char { came, changed, went, replaced };  // replaced: by another kind of object
    std::string path;
    What what = What::changed;
    bool isDirectory = false;  // if it came, went or was replaced, so did what lies below it
    auto operator<=>(const Difference&) const = default;
};

}  // namespace zar
