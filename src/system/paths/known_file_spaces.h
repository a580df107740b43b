// The question that names ask of lists which a higher room keeps.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// File spaces that somebody knows (the correlation tables of src/filespace/): the
// server's, for a node, are handed to psParseFileSpecPattern; this machine's network
// drives are Present where there are any.
class KnownFileSpaces {
public:
    virtual ~KnownFileSpaces() = default;

    // Brings the list up to date; answers at once when it is.
    virtual Rc load() = 0;

    // What opens the file space of exactly this name here: "C:" or "\\host\share".
    // Nothing when it is not in the list.
    virtual std::optional<std::u16string> localForm(std::u16string_view fsName) = 0;

    // What the server calls it. Lists of this machine's own file spaces have no answer.
    struct Known {
        std::uint32_t fsID = 0;
        std::uint8_t csType = 0;  // FileSpaceFacts::fsCSType
    };
    virtual std::optional<Known> find(std::u16string_view) { return std::nullopt; }
};

// The longest beginning of a path, up to a backslash, a '*' or the end, that is the name
// of such a file space.
struct KnownPrefix {
    std::size_t length = 0;  // 0: there is none
    std::u16string localForm;
};
KnownPrefix longestKnownPrefix(KnownFileSpaces& known, std::u16string_view path);

}  // namespace zar
