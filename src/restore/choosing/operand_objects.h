// Whether there is anything at the server that people mean, before a request is made of it.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "system/paths/known_file_spaces.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

enum class OperandObjects : std::uint8_t { some = 0, noFileSpace = 1, none = 2, notAnswered = 3, noName = 4 };

// "*" stands for everything, and nothing is asked.
OperandObjects baQueryOperandObjects(SessionObject& session, KnownFileSpaces& server, Repository repository,
                                     std::u16string_view operand);

}  // namespace zar
