#include "journal/operations.h"

#include <ctime>

#include "base/files/log_file.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "journal/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "system/codes.h"

namespace zar {
namespace {

using Responses = JnlConnection::Responses;

template <class... Values>
void log(const char* format, const Values&... values) {
    (void)errorLogWrite(formatNarrow(format, values...));
}

template <class Request>
Rc ask(JnlConnection& session, Responses& responses, Request request) {
    if (!responses.isOpen()) return rc::pipeFailed;
    request.responsePipe = responses.name();
    if (const Rc rc = session.jnlWrite(jnlBytes(request)); rc.failed()) return rc;
    return responses.accept().ok() ? Rc() : rc::pipeFailed;
}

template <class Request, class Answer>
Rc askOnce(JnlConnection& session, std::u16string_view base, Request request, Answer& answer) {
    Responses responses(session, base);
    if (const Rc rc = ask(session, responses, std::move(request)); rc.failed()) return rc;
    std::vector<std::uint8_t> verb;
    if (const Rc rc = responses.jnlRead(verb); rc.failed()) return rc;
    return jnlRead(verb, answer) ? Rc() : rc::unexpected;
}

JnlVerbEventType eventTypeOf(JnlEventCode event) {
    switch (event) {
        case JnlEventCode::successfulFilespaceIncr:
            return JnlVerbEventType::fullIncr;
        case JnlEventCode::addJournalEntry:
            return JnlVerbEventType::addEntry;
        case JnlEventCode::deleteJournalEntry:
            return JnlVerbEventType::delEntry;
        case JnlEventCode::deleteRestoreEntry:
            return JnlVerbEventType::delRestoreEntry;
        case JnlEventCode::resetJournal:
            return JnlVerbEventType::resetJournal;
        case JnlEventCode::addExpireDirEntry:
            return JnlVerbEventType::addIncNeeded;
        case JnlEventCode::deleteExpireDirEntry:
            return JnlVerbEventType::delIncNeeded;
        case JnlEventCode::deleteAllExpireDir:
            return JnlVerbEventType::restartIncDB;
        case JnlEventCode::startingInitialBackup:
            return JnlVerbEventType::startingBackup;
        default:
            return JnlVerbEventType::none;
    }
}

// noMoreEntries ends the answers, others than changes only tell how the query goes.
JnlEventCode codeOf(const JnlQueryObjResp& response) {
    switch (response.action) {
        case JnlVerbEventType::none:
            return JnlEventCode::noMoreEntries;
        case JnlVerbEventType::renameDirOld:
            return JnlEventCode::renameDirOldName;
        case JnlVerbEventType::renameDirNew:
            return JnlEventCode::renameDirNewName;
        case JnlVerbEventType::del:
            return JnlEventCode::expireObject;
        case JnlVerbEventType::add:
        case JnlVerbEventType::fileChange:
            return JnlEventCode::backupFileorDir;
        case JnlVerbEventType::attrib:
            return JnlEventCode::attribChange;
        case JnlVerbEventType::queryInProgress:
            return JnlEventCode::journalQueryInProgress;
        case JnlVerbEventType::queryResults:
            return JnlEventCode::journalQueryResults;
        case JnlVerbEventType::queryHeartbeat:
            return JnlEventCode::journalQueryHeartbeat;
        case JnlVerbEventType::queryFailed:
            return JnlEventCode::journalQueryFailure;
        default:
            return JnlEventCode::journalReadError;
    }
}

}  // namespace

Rc jnlContact(JnlConnection& session, const JnlOwner& owner, const std::u16string& folder, bool entire,
              JnlEventCode& state) {
    const JnlEventCode code =
        entire ? JnlEventCode::isEntireFilespaceIncr : JnlEventCode::isNotEntireFilespace;
    JnlFileSpaceIDResp answer;
    const Rc rc = askOnce(
        session, u"jnlFsIdResp",
        JnlFileSpaceID{JnlVerbId::fileSpaceID, {}, static_cast<std::uint32_t>(code), folder, owner}, answer);
    if (rc.ok())
        state = JnlEventCode{answer.state};
    else
        log("jnlContact(): rc=%d .\n", rc);
    return rc;
}

Rc JnlNotify(JnlConnection& session, const JnlOwner& owner, JnlNotification notification) {
    JnlNotifyVerb verb;
    verb.event = eventTypeOf(notification.event);
    const unsigned kind = notification.objectKind & 7;
    verb.objectType = kind <= 2 ? kind : 0;
    verb.insertTime = notification.insertTime ? notification.insertTime : std::time(nullptr);
    verb.objectTime = notification.objectTime;
    verb.name = std::move(notification.name);
    if (verb.name.size() > 1 && verb.name.ends_with(u'\\')) verb.name.pop_back();
    verb.owner = owner;
    return session.jnlWrite(jnlBytes(verb));
}

Rc jnlQuery(JnlConnection& session, const JnlOwner& owner, const std::u16string& folder, bool subdirs,
            std::vector<JnlChange>& changes, std::int64_t& lastBackup, const std::function<Rc()>& progress) {
    Responses responses(session, u"jnlQryResp");
    const auto action = subdirs ? JnlVerbEventType::subDirsYes : JnlVerbEventType::subDirsNo;
    if (const Rc rc =
            ask(session, responses,
                JnlFileSpaceID{JnlVerbId::queryObj, {}, static_cast<std::uint32_t>(action), folder, owner});
        rc.failed())
        return rc;
    for (std::vector<std::uint8_t> verb;;) {
        JnlQueryObjResp response;
        if (const Rc rc = responses.jnlRead(verb); rc.failed()) {
            if (rc == rc::pipeTimedOut) return rc;
            log("JnlNextQueryResp(): Error reading query response, jnlRead() rc=%d.\n", rc);
            return rc::pipeTransferFailed;
        }
        if (!jnlRead(verb, response)) {
            log("jnlQuery(): protocol violation - expected QueryRespVerb, received verb id=%d.\n",
                unsigned{verb[4]});
            return rc::pipeTransferFailed;
        }
        const JnlEventCode event = codeOf(response);
        if (event == JnlEventCode::noMoreEntries) return {};
        if (event == JnlEventCode::journalQueryFailure) return rc::journalQueryFailed;
        if (event == JnlEventCode::journalReadError) {
            log("JnlNextQueryResp(): Unknown Response action: action type = %d.\n",
                static_cast<std::uint32_t>(response.action));
            return rc::pipeTransferFailed;
        }
        if (event == JnlEventCode::journalQueryResults) lastBackup = response.objectTime;
        if (response.entryType != 0)
            changes.push_back(
                {event, std::move(response.name), response.entryType == 2, response.insertTime});
        else if (const Rc rc = progress(); rc.failed())
            return rc;
    }
}

Rc jnlQueryExpireDirs(JnlConnection& session, const JnlOwner& owner, const std::u16string& fsName,
                      std::vector<std::u16string>& folders) {
    Responses responses(session, u"jnlExpResp");
    JnlQueryIncNeeded question;
    question.name = fsName;
    question.owner = owner;
    if (const Rc rc = ask(session, responses, std::move(question)); rc.failed()) return rc;
    for (std::vector<std::uint8_t> verb;;) {
        JnlQueryIncNeededResp response;
        if (const Rc rc = responses.jnlRead(verb); rc.failed()) return rc;
        if (!jnlRead(verb, response)) return rc::unexpected;
        if (response.name.empty()) return {};
        folders.push_back(std::move(response.name));
    }
}

namespace {

Rc lockOrUnlock(JnlConnection& session, JnlVerbId what, std::uint16_t seconds, const std::u16string& fsName) {
    JnlLockJournalResp answer;
    const Rc rc =
        askOnce(session, u"jnlLockResp", JnlLockVerb{what, {}, std::time(nullptr), seconds, fsName}, answer);
    return rc.ok() ? Rc(answer.result) : rc;
}

}  // namespace

Rc JnlLock(JnlConnection& session, std::uint16_t seconds, const std::u16string& fsName) {
    const bool isSet = testFlag(TEST_JNLLOCKDURATION);
    return lockOrUnlock(session, JnlVerbId::lockJournal,
                        isSet ? static_cast<std::uint16_t>(testFlagNumber(TEST_JNLLOCKDURATION)) : seconds,
                        fsName);
}
Rc JnlUnlock(JnlConnection& session, const std::u16string& fsName) {
    return lockOrUnlock(session, JnlVerbId::unlockJournal, 0, fsName);
}

}  // namespace zar
