#include "system/paths/known_file_spaces.h"

#include <utility>

namespace zar {

KnownPrefix longestKnownPrefix(KnownFileSpaces& known, std::u16string_view path) {
    for (std::size_t end = path.size(); end > 0; --end) {
        const bool boundary = end == path.size() || path[end] == u'\\' || path[end] == u'*';
        if (!boundary) continue;
        if (auto local = known.localForm(path.substr(0, end))) return {end, std::move(*local)};
    }
    return {};
}

}  // namespace zar
