#include "filespace/attribute_updates.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filespace/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "system/codes.h"
#include "wire/codes.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::size_t letterAt = 7;  // in the information of a file space

Rc queryInForm(SessionObject& session, std::u16string_view fsName, bool unicode, FileSpaceRecord& record) {
    if (Rc rc = cuFSQry(session, {.fsName = fsName, .unicode = unicode}); rc.failed()) return rc;
    const bool foldsCase = !testFlag(TEST_CASESENSITIVE);
    AnswerLoop answers(session);
    FileSpaceRecord answer;
    bool found = false, exact = false;
    Rc rc;
    while ((rc = cuGetFSQryResp(answers, session, answer)).ok()) {
        const bool same = answer.fsName == fsName;
        if (exact || !(same || (foldsCase && !found && StriCmp(answer.fsName, fsName) == 0))) continue;
        found = true;
        exact = same;
        record = std::exchange(answer, {});
    }
    if (rc != rc::finished) return rc;
    return found ? rc::success : Rc(abortReason::noMatch);
}

// Characters that the server's own character set lacks can only stand in a Unicode name.
bool hasPlainForm(const SessionObject& session, std::u16string_view fsName) {
    std::array<std::uint8_t, maxPlainField> room;
    std::size_t length = 0;
    return cuNameToNet(VF_FS, DOENCODE, fsName, room, length, session.textRules().with(Unicode::no)).ok();
}

Rc findForUpdate(SessionObject& session, std::u16string_view fsName, FileSpaceRecord& record) {
    const Rc rc = fsQueryByName(session, fsName, record);
    return rc == Rc(abortReason::noMatch) ? rc::unknownFileSpace : rc;
}

Rc update(SessionObject& session, const FileSpaceUpdate& change, const char* function) {
    const Rc rc = cuFSUpdEnhanced(session, change);
    if (rc.failed()) {
        ZAR_TRACE(TR_FS, "%s(): file space %u\n", function, change.fsID);
        traceMsg(TR_FS, 21623, rc);
    }
    return rc;
}

}  // namespace

void fsAskByName(SessionObject& session, std::u16string_view fsName) {
    for (const bool unicode : {false, true}) (void)cuFSQry(session, {.fsName = fsName, .unicode = unicode});
}

Rc fsQueryByName(SessionObject& session, std::u16string_view fsName, FileSpaceRecord& record) {
    Rc rc = abortReason::noMatch;
    const bool hasPlain = hasPlainForm(session, fsName);
    if (hasPlain && sessIsUnicodeEnabled(session)) session.askAhead([&] { fsAskByName(session, fsName); });
    if (hasPlain) rc = queryInForm(session, fsName, false, record);
    if (rc == Rc(abortReason::noMatch) && sessIsUnicodeEnabled(session))
        rc = queryInForm(session, fsName, true, record);
    if (rc.failed()) {
        ZAR_TRACE(TR_FS, "fsQueryByName(): '%s'\n", fsName);
        traceMsg(TR_FS, 21612, rc);
    }
    return rc;
}

Rc fsUpdateAndQuery(SessionObject& session, std::uint32_t fsID, std::u16string_view fsName,
                    std::uint64_t action, dsDate* date) {
    const FileSpaceUpdate change{.fsID = fsID, .actions = action};
    if (Rc rc = update(session, change, "fsUpdateAndQuery"); rc.failed() || !date) return rc;
    FileSpaceRecord record;
    if (Rc rc = fsQueryByName(session, fsName, record); rc.failed()) return rc;
    switch (action) {
        case fsUpdate::backupStarts:
            *date = record.backStartDate;
            return {};
        case fsUpdate::backupCompleted:
            *date = record.backCompleteDate;
            return {};
        case fsUpdate::incrementalImage:
            *date = record.incrImageDate;
            return {};
        case fsUpdate::fullImage:  // has no date to ask for
            *date = {};
            return {};
        default:
            return rc::unexpected;
    }
}

Rc fsTypeUpdate(SessionObject& session, std::u16string_view fsName, std::u16string_view fsType) {
    FileSpaceRecord record;
    if (Rc rc = findForUpdate(session, fsName, record); rc.failed()) return rc;
    return update(
        session,
        {.fsID = record.fsID, .actions = fsUpdate::type, .unicode = record.isUnicode(), .fsType = fsType},
        "fsTypeUpdate");
}

Rc fsUpdDriveNumber(SessionObject& session, std::u16string_view fsName, std::uint8_t driveNumber) {
    FileSpaceRecord record;
    if (Rc rc = findForUpdate(session, fsName, record); rc.failed()) return rc;
    // The rest of the record, a base snapshot for one, stays as it is.
    record.fsInfo.resize(std::max<std::size_t>(record.fsInfo.size(), 24));
    if (std::exchange(record.fsInfo[letterAt], driveNumber) == driveNumber) return {};
    return update(session,
                  {.fsID = record.fsID,
                   .actions = fsUpdate::info,
                   .unicode = record.isUnicode(),
                   .fsInfo = record.fsInfo},
                  "fsUpdDriveNumber");
}

Rc fsUpdDelimiter(SessionObject& session, std::u16string_view fsName, char16_t delimiter) {
    FileSpaceRecord record;
    if (Rc rc = findForUpdate(session, fsName, record); rc.failed()) return rc;
    return update(session,
                  {.fsID = record.fsID,
                   .actions = fsUpdate::delimiter,
                   .unicode = record.isUnicode(),
                   .dirDelimiter = delimiter},
                  "fsUpdDelimiter");
}

Rc fsUpdUnicodeName(SessionObject& session, std::uint32_t fsID, std::u16string_view fsName) {
    FileSpaceRecord record;
    const Rc rc = fsQueryByName(session, fsName, record);
    if (rc == Rc(abortReason::noMatch) || (rc.ok() && record.fsID != fsID)) return rc::invalidFileSystem;
    if (rc.failed()) return rc;
    return update(session, {.fsID = fsID, .actions = fsUpdate::name, .fsName = fsName}, "fsUpdUnicodeName");
}

Rc zarUpdateFS(SessionObject& session, std::u16string_view fsName, const FsEntity& entity) {
    ZAR_TRACE(TR_FS, "zarUpdateFS(): '%s' is '%s' of type '%s' in '%s', %llu bytes protected\n", fsName,
              entity.name, entity.type, entity.parentName, entity.protectSize);
    FileSpaceRecord record;
    if (Rc rc = fsQueryByName(session, fsName, record); rc.failed()) return rc;
    return update(session,
                  {.fsID = record.fsID,
                   .actions = fsUpdate::entity | fsUpdate::protectSize,
                   .unicode = record.isUnicode(),
                   .fsName = fsName,
                   .entityName = entity.name,
                   .entityType = entity.type,
                   .parentName = entity.parentName,
                   .entityInfoBitMap = entity.infoBitMap,
                   .protectSize = entity.protectSize},
                  "zarUpdateFS");
}

}  // namespace zar
