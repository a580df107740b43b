// "[" in what people write begins a class, as in "core.[0-9]", or is a letter of a name: "~/Music [FLAC]".
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace zar {

struct ieDirEntry;
struct ieEntry;
struct ieListAnchor;

struct BracketReading {
    // As it was typed, but "[" stands as "[[]" where a file or folder here has it in its name, or had it when
    // the line was read last.
    std::u16string pattern;
    // No name here has these brackets, nor does what they stand for fit any.
    bool fitsNothing = false;
    // They are read as letters, but could as well be a class: "/data/[ab]/*".
    bool mayBeClass = false;
    // So it is, and nothing here has that name.
    bool isNoName = false;
};
BracketReading mxReadBrackets(std::u16string_view typed);

// Whether a statement means an object that its pattern fits. Beside a file that is called as it is written,
// "notes[12].txt", it leaves out that one alone, and no "notes1.txt". From then on it is a name everywhere.
bool mxIsMeant(const ieListAnchor& statements, const ieEntry& entry, std::u16string_view object);
bool mxIsMeant(const ieListAnchor& statements, const ieDirEntry& entry, std::u16string_view object);

// Lines whose brackets nothing here explains mean both readings. Of a name that the backups have they mean it
// alone, but for files to be enciphered. `isStored` is asked for each such name. False when none is.
bool mxTakeStoredNames(ieListAnchor& statements,
                       const std::function<bool(const std::u16string& path)>& isStored);

}  // namespace zar
