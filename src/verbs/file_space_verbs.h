// The file spaces of a node at the server: register, change, list and delete them.
//
//     if (Rc rc = cuFSQry(session, {}); rc.failed()) return rc;
//     AnswerLoop answers(session);
//     FileSpaceRecord fileSpace;
//     Rc rc;
//     while ((rc = cuGetFSQryResp(answers, session, fileSpace)).ok()) ...
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "session/conversation/answer_loop.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

// What the server knows of one.
struct FileSpaceRecord {
    static constexpr std::size_t mostInfo = 512;

    std::u16string fsName;
    std::uint32_t fsID = 0;
    std::u16string fsType;
    std::vector<std::uint8_t> fsInfo;  // at most `mostInfo` bytes, whose form the client knows
    char16_t dirDelimiter = u'\\';
    std::uint16_t codePage = 0;  // unicodeCodePage: names are kept as Unicode
    std::uint64_t capacity = 0, occupancy = 0;
    dsDate backStartDate, backCompleteDate;  // of the last incremental backup
    dsDate incrImageDate, deletionDate;
    std::uint8_t fsRenameState = 0;
    std::uint32_t maxPathLength = 0, objectCount = 0;

    // From servers that replicate
    dsDate lastReplStartDate, lastReplCmpltDate, lastBackOpDate, lastArchOpDate, lastSpMgOpDate;
    std::uint32_t failOverWriteDelay = 0;
    std::u16string
        macAddress;  // of a machine; for a computer's drive, who writes there (filespace/writers.h)

    bool isUnicode() const { return codePage == unicodeCodePage; }
};

// --- Changes: each is a transaction of its own, and a server's refusal is the result.
//     rc::nameInvalid without a name where one is needed. ---

struct NewFileSpace {
    std::u16string_view fsName;
    std::u16string_view fsType = {};
    ByteView fsInfo = {};
    char16_t dirDelimiter = u'\\';
    std::uint16_t codePage = unicodeCodePage;
    std::uint64_t capacity = 0, occupancy = 0;
};
Rc cuFSAdd(SessionObject& session, const NewFileSpace& fileSpace);

Rc cuFSDel(SessionObject& session, std::uint32_t fsID, Repository repository = Repository::all);

struct FileSpaceUpdate {
    std::uint32_t fsID = 0;
    std::uint64_t actions = 0;  // fsUpdate
    bool unicode = true;        // how the name travels
    std::u16string_view fsName = {};
    std::u16string_view fsType = {};
    ByteView fsInfo = {};
    char16_t dirDelimiter = 0;
    std::uint64_t capacity = 0, occupancy = 0;

    // Only cuFSUpdEx and cuFSUpdEnhanced
    std::uint32_t maxPathLength = 0, objectCount = 0;

    // Only cuFSUpdEnhanced
    dsDate dateTimeStamp = {};  // of the `Stored` actions
    std::u16string_view entityName = {}, entityType = {}, parentName = {};
    std::uint32_t entityInfoBitMap = 0;
    std::uint64_t protectSize = 0;
    std::u16string_view macAddress = {};
    bool ownTransaction = true;  // no: the caller's is open
};
Rc cuFSUpd(SessionObject& session, const FileSpaceUpdate& update);
Rc cuFSUpdEx(SessionObject& session, const FileSpaceUpdate& update);
// Falls back to cuFSUpd at servers that don't know it.
Rc cuFSUpdEnhanced(SessionObject& session, const FileSpaceUpdate& update);

// --- Queries: they begin their transaction, the server ends it. ---

struct FileSpaceQuery {
    std::u16string_view node = {};    // empty: the session's
    std::u16string_view fsName = {};  // "*" and "?" are wildcards, so compare the names that come; empty: all
    bool unicode = true;
    std::uint32_t tocSetToken = 0;  // only cuFSQryEnhanced
};
Rc cuFSQry(SessionObject& session, const FileSpaceQuery& query);
Rc cuFSQryEnhanced(SessionObject& session, const FileSpaceQuery& query);

// One for each call; rc::finished at the end, abortReason::noMatch (2) when there is none.
Rc cuGetFSQryResp(AnswerLoop& answers, SessionObject& session, FileSpaceRecord& fileSpace);

}  // namespace zar
