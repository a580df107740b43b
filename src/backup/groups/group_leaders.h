// Backup groups: objects that the server keeps, expires and restores as one. An object of its own
// leads each group; files and other leaders are its members.
//
//     std::uint64_t id = 0;
//     rc = baCreateGroupLeader(session, {.spec = leader, .attrib = attrib}, id);
//     rc = baAssignMembersToGroup(session, groupType::peer, id, members);    // while they are sent
//     rc = baCloseGroupLeader(session, {.spec = leader, .attrib = attrib}, id);
//
// Until it is closed a leader has a name of its own, under which no restore looks: what a backup
// leaves behind that did not finish is removed when the next group of the name begins.
//
// Every change is a transaction of its own; the result is the server's vote.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "verbs/group_queries.h"

namespace zar {

class SessionObject;

struct GroupLeader {
    const fileSpec_t& spec;
    const attrib_t& attrib;             // with its management class
    ObjType type = ObjType::groupBase;  // or groupDiff; a directory in backups of file lists
    std::uint64_t parent = 0;           // the group that it becomes a member of
};

// The leader comes into being under its temporary name, or is found among the members of its
// parent. `prior` gets the members of the last complete group of the name.
Rc beginGroup(SessionObject& session, const GroupLeader& leader, std::uint64_t& id,
              std::vector<groupEntry_t>* prior = nullptr);
// Likewise, and it joins its parent.
Rc baCreateGroupLeader(SessionObject& session, const GroupLeader& leader, std::uint64_t& id);
// From now on restores see the group. rc::groupInconsistent when another leader has the temporary name.
Rc baCloseGroupLeader(SessionObject& session, const GroupLeader& leader, std::uint64_t id);
Rc baUpdateGroupLeader(SessionObject& session, const GroupLeader& leader);
// The last group of the name and type has a successor of another type. None is fine.
Rc baExpireGroup(SessionObject& session, const GroupLeader& leader);

// As many as there are.
Rc baAssignMembersToGroup(SessionObject& session, std::uint8_t groupType, std::uint64_t leader,
                          std::span<const std::uint64_t> members);
Rc baRemoveMemberFromGroup(SessionObject& session, std::uint8_t groupType, std::uint64_t leader,
                           std::uint64_t member);

// Removes a leader that was left behind.
Rc GroupRecoveryProcess(SessionObject& session, std::uint64_t id);

}  // namespace zar
