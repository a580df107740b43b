// Groups that come into being with their members: each transaction of a request becomes one.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

class SessionObject;

// Among the extras of such a request: who leads each of its groups.
struct FuncSpecGroup {
    fileSpec_t funcSpecFs;
    attrib_t funcSpecAttr;  // with its management class
};

// Ends the group that the open transaction forms. `size`: of all its members.
Rc sdSendGroupLeader(SessionObject& session, const FuncSpecGroup& group, std::uint64_t size);

}  // namespace zar
