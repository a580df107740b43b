// "[" in what people write begins a class, as in "core.[0-9]", or is a letter of a name: "~/Music [FLAC]".
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zar {

struct ieListAnchor;

struct BracketReading {
    // As it was typed, but "[" stands as "[[]" where a file or folder here has it in its name, or had it when
    // the line was read last.
    std::u16string pattern;
    // No name here has these brackets, nor does what they stand for fit any.
    bool fitsNothing = false;
    // They are read as letters, but could as well be a class: "/data/[ab]/*".
    bool mayBeClass = false;
};
BracketReading mxReadBrackets(std::u16string_view typed);

// Lines whose brackets nothing here explains mean both readings. Of a name that the backups have they mean it
// alone, but for files to be enciphered. `isStored` is asked for each such name. False when none is.
bool mxTakeStoredNames(ieListAnchor& statements,
                       const std::function<bool(const std::u16string& path)>& isStored);

}  // namespace zar
