// Commands for Windows guests: names with blanks or signs that its shell knows get their quotes here, and
// nowhere else.
//
//     guest.StartProgram("cmd.exe", cmdParameters({"rmdir", "/S", "/Q", folder}), "", true, process);
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace zar {

// Words with "<" or ">" are no names: they say where output goes.
std::string guestCommand(std::initializer_list<std::string_view> words);
// The same behind "/c".
std::string cmdParameters(std::initializer_list<std::string_view> words);

// Whether a guest's variable can be the name of a folder there.
bool isGuestFolder(std::string_view text);

}  // namespace zar
