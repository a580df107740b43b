// Where a service of this user has its pipes, and keeps what it must know after it was restarted:
// /run/zarjournal-USER. Nobody else can write there, so nobody poses as the service. It is gone when the
// machine starts anew.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// Empty when there is none and none can be made.
std::string serviceFolder();

// A file there that goes by this name, which may hold anything.
std::string serviceFile(std::u16string_view name);

}  // namespace zar
