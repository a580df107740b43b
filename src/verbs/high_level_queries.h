// Questions that callers really have: the newest version of an object, the directories of a
// file space. Each is a transaction of its own on a session that the caller holds, reads all
// answers and keeps what was asked for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "filedata/directory_lists.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/directory_tree.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

struct VersionQuery {
    const fileSpec_t& spec;
    ObjState objState = ObjState::active;
    std::u16string_view node = {}, owner = {};  // empty: the session's, everybody
    std::uint8_t ordering = 0;
    dsDate notAfter = {};                  // later versions don't count; zero: all do
    dsDate pitDate = {};                   // only those that were active at this moment
    ObjType objType = ObjType::directory;  // only of hlQryObjList
};

struct FoundVersion {
    std::u16string hl, ll;  // as the server has them
    attrib_t attrib;
    qryRespObj_t record;
    bool wasDirectory = false;  // this version or another that matched

    bool found() const { return record.objId != 0; }
};

// The newest version of a file or directory. Without an answer the result is the server's:
// abortReason::noMatch for none. With answers that are all too late it is 0 and nothing found().
Rc hlQryNewestBackup(SessionObject& session, const VersionQuery& query, FoundVersion& newest);

// The newest version of a directory or file, and how it stands to a group.
struct GroupCheck {
    enum class Kind : std::uint8_t {
        none,
        ledBy,   // abortReason::noMatch when a version has another group leader
        member,  // rc::groupMember when a version belongs to the group, else 2; all states are asked for
    } kind = Kind::none;
    std::uint64_t groupId = 0;
};
Rc hlQryObjList(SessionObject& session, const VersionQuery& query, GroupCheck group, FoundVersion& newest);
// The question and its answer, for who asks several at once (takesQuestionsAhead).
Rc hlAskObjList(SessionObject& session, const VersionQuery& query, GroupCheck group);
Rc hlTakeObjList(SessionObject& session, const VersionQuery& query, GroupCheck group, FoundVersion& newest);

// The newest active version that belongs to a group. abortReason::noMatch when there is none.
Rc hlQryObjectVersion(SessionObject& session, const VersionQuery& query, std::uint64_t groupId,
                      FoundVersion& version);

// The newest archived version within the query's range of dates; results as hlQryNewestBackup.
Rc hlQryNewestArchive(SessionObject& session, const ArchiveQuery& query, FoundVersion& newest);

// --- Objects that were queried at once, to be found by name ---

using ServerObjectTable = std::multimap<std::uint32_t, FoundVersion>;
std::uint32_t hlServerListKey(std::u16string_view hl, std::u16string_view ll);
// Null when no object of the table has this name.
const FoundVersion* hlFindOneGroupObjInServerList(const ServerObjectTable& table, std::u16string_view hl,
                                                  std::u16string_view ll);

// --- Directory trees; DirTreeWalk goes through them ---

struct ServerDirQuery {
    const fileSpec_t& spec;  // file space and, in `hl`, where to begin; empty for all of it
    ObjState objState = ObjState::active;
    std::u16string_view node = {}, owner = {};
    dsDate pitDate = {};
    bool archived = false;  // the directories of archives, in place of those of backups
};
// Fills the tree with the server's directories. Asks for them alone where everybody's objects
// may be seen; else for all files, whose paths then stand without attributes. Without any there
// abortReason::noMatch. `skipped` counts what nobody could read.
Rc hlQryServerDirs(SessionObject& session, const ServerDirQuery& query, DirTree& tree,
                   std::size_t* skipped = nullptr);

// The same from the disk, with the given directory as the tree's root. What can't be entered
// stands in the tree without anything below it: `skipped` counts it.
Rc hlReadLocalDirs(const DirRequest& root, DirTree& tree, std::size_t* skipped = nullptr);

}  // namespace zar
