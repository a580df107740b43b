// The verbs that change something: what each will do when its transaction is committed. Whatever a
// verb holds is copied, and what no record could keep is refused before anything is done.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "vserver/repository/context.h"
#include "vserver/virtual_session.h"

namespace zar {

struct LqTransaction {
    bool open = false;
    std::vector<std::function<Rc(vsLqContext::Node& node)>> changes;
    std::u16string node;   // whose, when a verb has named one
    FirstFailure failure;  // of what can't be done anyway
    std::set<std::uint64_t> stored;
    // The group that objects join from now on.
    GroupAction groupAction{};
    std::uint64_t groupId = 0, leader = 0;
    std::uint8_t groupType = 0;
};

// False for a verb that is no change. The transaction stays where it is until its changes are done.
bool collectChange(vsLqContext& context, const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                   LqTransaction& txn);

}  // namespace zar
