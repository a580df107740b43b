// What a request has asked the server for. Who answers may be anybody, and an object that goes back to its
// place would go wherever he likes.
//
//     const AskedNames asked(pattern);
//     if (!asked.have(object.hl, object.ll)) return rc::notAskedFor;
#pragma once

#include <string>
#include <string_view>

#include "object/file_spec.h"

namespace zar {

class AskedNames {
public:
    // As the server reads it: "*" and "?" in path and name are wildcards.
    explicit AskedNames(const fileSpec_t& pattern);

    bool have(std::u16string_view hl, std::u16string_view ll) const;
    // In this directory, or deeper.
    bool lieIn(std::u16string_view hl, std::u16string_view ll) const;

private:
    bool fit(std::u16string_view name, std::u16string_view pattern) const;

    const char16_t delimiter_;
    const bool ignoreCase_;
    std::u16string hl_, ll_;
};

}  // namespace zar
