// What a message can be given.
#pragma once

#include <cstddef>

#include "base/messages/message_number.h"

namespace zar {

std::size_t nlInsertsOf(MessageNumber number);  // how many it has

}  // namespace zar
