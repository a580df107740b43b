// Whoever has had a disk in his hands can put a link or a pipe where a store has a file. It would lead to
// other files of this computer, or wait for ever: a store has none, and is refused before anything of it is
// read.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// Names the first one among the files that a store has, and says what to do; nothing when there is none.
std::string strangePartText(std::u16string_view store);

// The same of a key or catalogue of ours that somebody else could read or change from outside. What lies
// there can still be read; nothing is stored with it.
std::string heldPartText(std::u16string_view store);

// What gives somebody a folder of his own beside that one, which is another person's, or another computer's.
std::string ownFolderText(const std::string& store);

}  // namespace zar
