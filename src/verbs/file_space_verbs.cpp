#include "verbs/file_space_verbs.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/query_transaction.h"
#include "verbs/server_names.h"
#include "wire/filespace_verbs.h"

namespace zar {
namespace {

Unicode unicodeIf(SessionObject& session, bool wanted) {
    return wanted && sessTestFuncMap(session, ServerFunction::utf8Names) ? Unicode::yes : Unicode::no;
}

// The server's refusal is the result.
Rc sendAlone(SessionObject& session, const auto& verb, const char* function, Unicode unicode = Unicode::no) {
    Transaction transaction(session);
    if (Rc rc = transaction.begin(); rc.failed()) {
        (void)errorLogWrite(formatNarrow("%s: Received rc: %d from cuBeginTxn\n", function, rc));
        return rc;
    }
    if (Rc rc = send(session, verb, unicode); rc.failed()) return reportSend(rc, function, verb.code);
    const Rc rc = transaction.end();
    if (isCommFailure(rc))
        (void)errorLogWrite(formatNarrow("%s: Received rc: %d trying to read a EndTxn verb\n", function, rc));
    return rc;
}

bool lacksName(const FileSpaceUpdate& update, const char* function) {
    if (!(update.actions & (fsUpdate::name | fsUpdate::renameState)) || !update.fsName.empty()) return false;
    ZAR_TRACE(TR_FS, "%s: an empty filespace name passed!\n", function);
    return true;
}

void fill(auto& verb, const FileSpaceUpdate& update) {
    verb.fsID = update.fsID;
    verb.actionVector = static_cast<decltype(verb.actionVector)>(update.actions);
    verb.fsName = update.fsName;
    verb.fsType = update.fsType;
    verb.fsInfo = update.fsInfo;
    verb.dirDelimiter = static_cast<char>(update.dirDelimiter);
    verb.occupancy = update.occupancy;
    verb.capacity = update.capacity;
}

Rc take(SessionObject& session, const auto& answer, FileSpaceRecord& record) {
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    record.fsName = answer.fsName.text(rules);
    cuDecodeWildcardsW(record.fsName);  // they were encoded on their way to the server
    record.fsID = answer.fsID;
    record.fsType = answer.fsType.text(rules);
    if (answer.fsInfo.size() > FileSpaceRecord::mostInfo) return rc::outOfSequence;
    record.fsInfo.assign(answer.fsInfo.begin(), answer.fsInfo.end());
    record.dirDelimiter = static_cast<unsigned char>(answer.dirDelimiter);
    record.codePage = answer.codePage;
    record.capacity = answer.capacity;
    record.occupancy = answer.occupancy;
    record.backStartDate = answer.backStartDate;
    record.backCompleteDate = answer.backCompleteDate;
    if constexpr (requires { answer.incrImageDate; }) {
        record.incrImageDate = answer.incrImageDate;
        record.deletionDate = answer.deletionDate;
        if (sessTestFuncMap(session, ServerFunction::utf8Names)) record.fsRenameState = answer.fsRenameState;
        record.maxPathLength = answer.maxPathLength;
        record.objectCount = answer.objectCount;
    }
    if constexpr (requires { answer.lastReplStartDate; }) {
        record.lastReplStartDate = answer.lastReplStartDate;
        record.lastReplCmpltDate = answer.lastReplCmpltDate;
        record.lastBackOpDate = answer.lastBackOpDate;
        record.lastArchOpDate = answer.lastArchOpDate;
        record.lastSpMgOpDate = answer.lastSpMgOpDate;
        record.failOverWriteDelay = answer.failOverWriteDelay;
        record.macAddress = answer.macAddress.text(rules);
    }
    return {};
}

void trace(const FileSpaceRecord& record) {
    ZAR_TRACE(TR_VERBINFO,
              "cuGetFSQryResp: fsName: '%s', fsID: %u, fsType: '%s', fsInfo: %d bytes, codePage: 0x%04X, "
              "rename: %s\n",
              record.fsName, record.fsID, record.fsType, record.fsInfo.size(), record.codePage,
              record.fsRenameState ? "Prompt" : "No");
}

template <class Verb>
Rc query(SessionObject& session, const FileSpaceQuery& query, const char* function) {
    const std::u16string node = upperNode(query.node);
    Verb verb;
    verb.node = node;
    verb.fsName = query.fsName;
    if constexpr (requires { verb.tocSetToken; }) verb.tocSetToken = query.tocSetToken;
    return reportSend(sendQuery(session, verb, unicodeIf(session, query.unicode)), function, verb.code);
}

}  // namespace

Rc cuFSAdd(SessionObject& session, const NewFileSpace& fileSpace) {
    if (fileSpace.fsName.empty()) {
        ZAR_TRACE(TR_FS, "cuFSAdd: an empty filespace name passed!\n");
        return rc::nameInvalid;
    }
    verb::FSAdd verb;
    verb.fsName = fileSpace.fsName;
    verb.fsType = fileSpace.fsType;
    verb.fsInfo = fileSpace.fsInfo;
    verb.dirDelimiter = static_cast<char>(fileSpace.dirDelimiter);
    verb.codePage = fileSpace.codePage;
    verb.occupancy = fileSpace.occupancy;
    verb.capacity = fileSpace.capacity;
    return sendAlone(session, verb, "cuFSAdd", unicodeIf(session, fileSpace.codePage == unicodeCodePage));
}

Rc cuFSDel(SessionObject& session, std::uint32_t fsID, Repository repository) {
    verb::FSDel verb;
    verb.fsID = fsID;
    verb.repository = repository;
    return sendAlone(session, verb, "cuFSDel");
}

Rc cuFSUpd(SessionObject& session, const FileSpaceUpdate& update) {
    if (lacksName(update, "cuFSUpd")) return rc::nameInvalid;
    verb::FSUpd verb;
    fill(verb, update);
    return sendAlone(session, verb, "cuFSUpd", unicodeIf(session, update.unicode));
}

Rc cuFSUpdEx(SessionObject& session, const FileSpaceUpdate& update) {
    if (lacksName(update, "cuFSUpdEx")) return rc::nameInvalid;
    verb::FSUpdEx verb;
    fill(verb, update);
    verb.maxPathLength = update.maxPathLength;
    verb.objectCount = update.objectCount;
    return sendAlone(session, verb, "cuFSUpdEx", unicodeIf(session, update.unicode));
}

Rc cuFSUpdEnhanced(SessionObject& session, const FileSpaceUpdate& wanted) {
    if (!sessTestFuncMap(session, ServerFunction::version7_1)) return cuFSUpd(session, wanted);
    FileSpaceUpdate update = wanted;
    if (testFlag(TEST_REPLUPDATEALLSTOREDATES)) {
        update.actions = fsUpdate::backupStored | fsUpdate::archiveStored | fsUpdate::migrationStored;
        ZAR_TRACE(TR_FS,
                  "cuFSUpdEnhanced: testflag REPLUPDATEALLSTOREDATES set. updatint last store date for all "
                  "data types\n");
    }
    if (lacksName(update, "cuFSUpdEnhanced")) return rc::nameInvalid;
    verb::FSUpdEnhanced verb;
    fill(verb, update);
    verb.dateTimeStamp = update.dateTimeStamp;
    verb.maxPathLength = update.maxPathLength;
    verb.objectCount = update.objectCount;
    const bool describes = sessTestFuncMap(session, ServerFunction::version7_1_1);
    if (describes && (update.actions & fsUpdate::entity)) {
        verb.version = 3;
        verb.entityName = update.entityName;
        verb.entityType = update.entityType;
        verb.parentName = update.parentName;
        verb.entityInfoBitMap = update.entityInfoBitMap;
    }
    if (describes && (update.actions & fsUpdate::protectSize)) verb.protectSize = update.protectSize;
    if ((update.actions & fsUpdate::macAddress) && sessTestFuncMap(session, ServerFunction::macAddress))
        verb.macAddress = update.macAddress;

    const Unicode unicode = unicodeIf(session, update.unicode);
    if (update.ownTransaction) return sendAlone(session, verb, "cuFSUpdEnhanced", unicode);
    return reportSend(send(session, verb, unicode), "cuFSUpdEnhanced", verb.code);
}

Rc cuFSQry(SessionObject& session, const FileSpaceQuery& query) {
    return zar::query<verb::FSQry>(session, query, "cuFSQry");
}

Rc cuFSQryEnhanced(SessionObject& session, const FileSpaceQuery& query) {
    return zar::query<verb::FSQryEnhanced>(session, query, "cuFSQryEnhanced");
}

Rc cuGetFSQryResp(AnswerLoop& answers, SessionObject& session, FileSpaceRecord& fileSpace) {
    if (Rc rc = answers.next(); rc.failed()) {
        if (rc.number() > 0 && rc != rc::finished && rc != Rc(abortReason::noMatch))
            (void)errorLogWrite(formatNarrow("cuGetFSQryResp: Server aborted txn, reason: %u\n", rc));
        return rc;
    }
    fileSpace = {};
    Rc rc;
    if (verb::FSQryRespEnhanced2 newest; answers.verb().read(newest).ok())
        rc = take(session, newest, fileSpace);
    else if (verb::FSQryRespEnhanced enhanced; answers.verb().read(enhanced).ok())
        rc = take(session, enhanced, fileSpace);
    else if (verb::FSQryResp plain; answers.verb().read(plain).ok())
        rc = take(session, plain, fileSpace);
    else
        return answers.refuse(verb::FSQryResp::code);
    trace(fileSpace);
    return rc;
}

}  // namespace zar
