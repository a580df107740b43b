// The tables of contents of sets: the server loads them, and queries and retrieves name what it
// has loaded by a token.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "session/conversation/answer_loop.h"
#include "verbs/backup_answers.h"
#include "verbs/codes.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

// Loads the tables of these sets and waits until they are there. rc::tocNotLoaded when the server gave up,
// rc::invalidParameter for more sets than one verb holds (8190).
Rc loadTables(SessionObject& session, std::span<const std::uint64_t> sets, std::uint32_t& tocSetToken);

// Its verbs.
struct LoadTocRequest {
    enum class Action : std::uint8_t { ask = 2, load = 5 };

    Action action = Action::load;
    std::span<const std::uint64_t> sets = {};
    std::uint32_t tocSetToken = 0;
    std::uint8_t mergeActive = 0;
};
struct LoadTocState {
    static constexpr std::uint8_t complete = 2;

    std::uint32_t tocSetToken = 0;
    std::uint8_t status = 0;
    std::uint16_t abortReason = 0;
    std::uint8_t percentComplete = 0;
    std::uint16_t askAgainAfter = 0;  // seconds
};
Rc cuSendLoadToc(SessionObject& session, const LoadTocRequest& request);
Rc cuLoadTocResp(SessionObject& session, LoadTocState& state);

// An entry of a table, one for each call after cuObjectSetContentsQuery. A file space or group
// has names only.
struct TocEntry {
    std::u16string fsName;
    BackupObject object;
};
Rc cuGetObjectSetTocResp(AnswerLoop& answers, SessionObject& session, TocEntry& entry);

struct ImageRetrieve {
    std::uint32_t fsID = 0;
    ObjType objType = ObjType::image;
    std::u16string_view hl = {}, ll = {};
    std::uint64_t objId = 0;
    ObjState objState = ObjState::active;
    std::uint32_t tocSetToken = 0;
};
// rc::nameInvalid without a name.
Rc cuSendImageObjRtrv(SessionObject& session, const ImageRetrieve& request);

}  // namespace zar
