// File spaces from the time before sessions could send Unicode names. The client may move
// such a one aside, to "NAME_OLD"; the next backup then adds a new one under its name.
//
//     fsGetFsRenameState -> fsGetFsRenameId -> (a question, fsMapRenameAnswer) -> fsUpdFilespace
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "filespace/server_corr_table.h"

namespace zar {

enum class FsRename : std::uint32_t {
    neverThisOne = 1,  // answer: leave it, and never ask again
    never = 2,         // the client's decision
    notNow = 3,        // the server's decision
    thisOne = 4,       // answer
    all = 5,           // the client's decision
    allByServer = 6,
    prompt = 7,
    noAnswer = 8,
    // What fsGetFsRenameId finds
    setToNone = 9,   // the client has said no before
    check = 10,      // whether to rename it
    notNeeded = 11,  // its names are Unicode
    undecided = 12,  // nobody decides: the session can't, or nobody is there to ask
};

// What server and options say.
FsRename fsGetFsRenameState(SessionObject& session);

struct FsRenameId {
    bool found = false;  // the server has the file space
    std::uint32_t fsID = 0;
    FsRename state = FsRename::undecided;
};
// Loads the table.
Rc fsGetFsRenameId(SessionObject& session, const fileSpec_t& spec, ServerCorrTable& table, FsRenameId& id);

// From one of the answers about names.
FsRename fsMapRenameAnswer(Rc answer);

// Renames the file space, or marks it so that nobody is asked again.
Rc fsUpdFilespace(SessionObject& session, const fileSpec_t& spec, std::uint32_t fsID,
                  const ServerCorrTable& table, FsRename state);

// "NAME_OLD", or "NAME_OLD0" and so on when the table has that one; a colon at the end stays there.
std::u16string fsPrepareNewFsName(std::u16string_view name, const ServerCorrTable& table);

}  // namespace zar
