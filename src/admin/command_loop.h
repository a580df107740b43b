// The conversation: commands are typed, piped or read from macro files, joined where they go on in
// the next line, and carried out one by one.
//
// Commands that are typed are committed each by itself. What a macro changes is committed at its
// end; the first failure undoes it and gives up the macro, unless ITEMCOMMIT is on.
#pragma once

#include "admin/state.h"

namespace zar {

void admCommandLoop(admState& state);

}  // namespace zar
