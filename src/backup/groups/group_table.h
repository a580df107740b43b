// The groups of a request: the one that it opens and closes around its objects, and those that
// the objects of a list belong to.
//
//     RequestGroups groups;
//     rc = baOpenGroup(session, request, leader, groups);       983: nothing that it could differ from
//     rc = gtCheckAddGroup(session, request, groups, object, attrib);      for each object of a list
//     rc = baCloseGroup(session, request, leader, groups);
//
// Several producers may ask at the same time.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/groups/group_leaders.h"
#include "base/rc.h"
#include "system/paths/file_list.h"

namespace zar {

struct groupMemberRec {
    std::u16string name;
    std::uint64_t parent = 0, id = 0;
};

// The objects of a list as they were when the group was opened.
struct ListedAttributes {
    std::u16string name;
    attrib_t attrib;
};
Rc BuildAttribList(FileList& list, std::vector<ListedAttributes>& attributes);
// rc::groupInconsistent when some came, went or changed; each is named in the log.
Rc gtCheckGroupAttribs(std::vector<ListedAttributes> before, std::vector<ListedAttributes> now);

struct RequestGroups {
    std::mutex mutex;                           // guards the tables; taken after the session
    std::vector<groupMemberRec> groups, prior;  // prior: members of the last complete group of the name
    std::uint64_t id = 0;                       // of the request's own group, while it is open
    std::vector<ListedAttributes> files;        // empty: they need not stay as they are
};

// One of several that a run closes together, when all else is done.
struct OpenGroup {
    fileSpec_t leader;
    attrib_t attrib;
    ObjType type = ObjType::groupBase;
    RequestGroups groups;
};

// By its id when that is known, else by its name, whatever its case. Null when there is none.
const groupMemberRec* gtFindGroup(const std::vector<groupMemberRec>& table, std::uint64_t id,
                                  std::u16string_view name);

// The leader of a group in a file space. Servers keep its name in upper case.
void gtBuildGroupFileSpec(fileSpec_t& spec, std::u16string_view fsName, std::u16string_view hl,
                          std::u16string_view groupName);

// Makes sure that the group which an object of a list belongs to is a member of the request's.
Rc gtCheckAddGroup(SessionObject& session, RequestGroups& groups, const fileSpec_t& group,
                   const attrib_t& attrib, std::uint64_t& id);

Rc baOpenGroup(SessionObject& session, baSpec& request, const GroupLeader& leader, RequestGroups& groups);
// `now`: the files of the group as they are, where RequestGroups::files has them from before.
Rc baCloseGroup(SessionObject& session, const GroupLeader& leader, RequestGroups& groups,
                std::vector<ListedAttributes> now = {});
// Those that are open; the first failure. What can't be closed stays open, and goes with the next
// group of its name.
Rc gtCloseOpenGroups(SessionObject& session, std::list<OpenGroup>& groups);

}  // namespace zar
