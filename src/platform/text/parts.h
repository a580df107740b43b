// Texts that are rows of parts with a character between them: lines, fields, paths.
#pragma once

#include <algorithm>
#include <string_view>
#include <type_traits>
#include <vector>

namespace zar {

// What stands in front of the next separator, or all that is left. The text goes on behind it.
template <class Char>
std::basic_string_view<Char> takePart(std::basic_string_view<Char>& text,
                                      std::type_identity_t<Char> separator) {
    const std::basic_string_view<Char> part = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(part.size() + 1, text.size()));
    return part;
}

// The names of a path, in which "." and ".." go by their spelling.
template <class Char>
std::vector<std::basic_string_view<Char>> namesOfPath(std::basic_string_view<Char> path,
                                                      std::type_identity_t<Char> separator) {
    std::vector<std::basic_string_view<Char>> names;
    while (!path.empty()) {
        const std::basic_string_view<Char> name = takePart(path, separator);
        const bool isStep = name.size() <= 2 && name.find_first_not_of(Char{'.'}) == name.npos;
        if (!isStep)
            names.push_back(name);
        else if (name.size() == 2 && !names.empty())
            names.pop_back();
    }
    return names;
}

}  // namespace zar
