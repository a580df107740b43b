// A local file as one object of a machine's backup: lists of blocks, bitmaps, descriptions.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "vm/mover/data_mover.h"

namespace zar {

struct LocalFileObject {
    const VmObjectName& name;
    std::u16string_view mgmtClass, localPath;
    // Its group, when it goes in a transaction of its own; null: in the one that is open.
    const VmObjectName* group = nullptr;
    std::uint64_t groupLeader = 0;
};
// -1 for a file that is empty or can't be read, or whose size changes meanwhile: it is not kept then.
Rc vmSendViaFile(vmAPISendData& api, const LocalFileObject& object, vmAPISendData::Sent& sent);

}  // namespace zar
