// Objects that other applications stored at the server through their programming interface:
// what they know of an object stands in its attribute block in a form of their own.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "object/attributes.h"
#include "session/conversation/answer_loop.h"
#include "verbs/backup_answers.h"
#include "verbs/file_space_verbs.h"

namespace zar {

class SessionObject;

struct apiObjInfo_t {
    std::vector<std::uint8_t> content;  // the application's own part
    std::uint64_t sizeEstimate = 0;
    bool compressed = false, clientDedup = false;
    bool ownKey = false;  // encrypted with a key that only the client has
    EncrAlg encryption = EncrAlg::none;
    std::uint8_t build = 0, mod = 0;
};
// rc::attributesUnreadable for a block of an unknown version or of another kind of client, and for one whose
// parts don't fit into it.
Rc ApiNetToAttrib(ByteView block, apiObjInfo_t& info);

struct ApiObject {
    std::uint32_t fsID = 0;
    std::u16string hl, ll, owner;
    std::u16string description;  // of an archived object
    std::uint32_t copyGroup = 0;
    std::uint32_t mgmtClassNumber = 0;
    std::shared_ptr<const MgmtClass> mgmtClass;
    std::uint8_t mediaClass = 0;
    qryRespObj_t record;
    apiObjInfo_t info;
    std::optional<apiObjInfo_t> baseInfo;  // of the base of an image's delta
    bool isGroupLeader = false;
    std::uint8_t tocStatus = 0;
};

// One object for each call, after cuArchQry or a query for backup objects; rc::finished at the
// end. rc::attributesUnreadable ends the call for an object whose block can't be read, not the conversation.
Rc apicuGetArchQryResp(AnswerLoop& answers, SessionObject& session, ApiObject& object);
Rc apicuGetBackQryResp(AnswerLoop& answers, SessionObject& session, ApiObject& object,
                       BackupAnswers::Members members = BackupAnswers::Members::no);

struct ApiFileSpaceRecord {
    FileSpaceRecord record;
    // When this machine has stored there for the last time, as it remembers; none where it doesn't.
    dsDate localBackOpDate, localArchOpDate, localSpMgOpDate;
};
// As cuGetFSQryResp.
Rc apicuGetFSQryResp(AnswerLoop& answers, SessionObject& session, ApiFileSpaceRecord& fileSpace);

}  // namespace zar
