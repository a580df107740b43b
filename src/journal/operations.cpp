#include "journal/operations.h"

#include <ctime>

#include "base/files/log_file.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "journal/codes.h"
#include "platform/table.h"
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

Rc ask(JnlConnection& session, Responses& responses, auto request) {
    if (!responses.isOpen()) return rc::pipeFailed;
    request.responsePipe = responses.name();
    if (const Rc rc = session.jnlWrite(jnlBytes(request)); rc.failed()) return rc;
    return responses.accept().ok() ? Rc() : rc::pipeFailed;
}

Rc askOnce(JnlConnection& session, std::u16string_view base, auto request, auto& answer) {
    Responses responses(session, base);
    if (const Rc rc = ask(session, responses, std::move(request)); rc.failed()) return rc;
    std::vector<std::uint8_t> verb;
    if (const Rc rc = responses.jnlRead(verb); rc.failed()) return rc;
    return jnlRead(verb, answer) ? Rc() : rc::unexpected;
}

constexpr std::pair<JnlEventCode, JnlVerbEventType> eventTypes[] = {
    {JnlEventCode::successfulFilespaceIncr, JnlVerbEventType::fullIncr},
    {JnlEventCode::addJournalEntry, JnlVerbEventType::addEntry},
    {JnlEventCode::deleteJournalEntry, JnlVerbEventType::delEntry},
    {JnlEventCode::deleteRestoreEntry, JnlVerbEventType::delRestoreEntry},
    {JnlEventCode::resetJournal, JnlVerbEventType::resetJournal},
    {JnlEventCode::addExpireDirEntry, JnlVerbEventType::addIncNeeded},
    {JnlEventCode::deleteExpireDirEntry, JnlVerbEventType::delIncNeeded},
    {JnlEventCode::deleteAllExpireDir, JnlVerbEventType::restartIncDB},
    {JnlEventCode::startingInitialBackup, JnlVerbEventType::startingBackup}};

// noMoreEntries ends the answers, others than changes only tell how the query goes.
constexpr std::pair<JnlVerbEventType, JnlEventCode> codes[] = {
    {JnlVerbEventType::none, JnlEventCode::noMoreEntries},
    {JnlVerbEventType::renameDirOld, JnlEventCode::renameDirOldName},
    {JnlVerbEventType::renameDirNew, JnlEventCode::renameDirNewName},
    {JnlVerbEventType::del, JnlEventCode::expireObject},
    {JnlVerbEventType::add, JnlEventCode::backupFileorDir},
    {JnlVerbEventType::fileChange, JnlEventCode::backupFileorDir},
    {JnlVerbEventType::attrib, JnlEventCode::attribChange},
    {JnlVerbEventType::queryInProgress, JnlEventCode::journalQueryInProgress},
    {JnlVerbEventType::queryResults, JnlEventCode::journalQueryResults},
    {JnlVerbEventType::queryHeartbeat, JnlEventCode::journalQueryHeartbeat},
    {JnlVerbEventType::queryFailed, JnlEventCode::journalQueryFailure}};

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

Rc JnlNotify(JnlConnection& session, const JnlOwner& owner, JnlNotification notification,
             JnlConnection::Waits waits) {
    JnlNotifyVerb verb;
    verb.event = valueIn(eventTypes, notification.event, JnlVerbEventType::none);
    const unsigned kind = notification.objectKind & 7;
    verb.objectType = kind <= 2 ? kind : 0;
    verb.insertTime = notification.insertTime ? notification.insertTime : std::time(nullptr);
    verb.objectTime = notification.objectTime;
    verb.name = std::move(notification.name);
    if (verb.name.size() > 1 && verb.name.ends_with(u'\\')) verb.name.pop_back();
    verb.owner = owner;
    if (testFlag(TEST_JNLENABLEASYNCNOTIFY)) waits = JnlConnection::Waits::no;
    return session.jnlWrite(jnlBytes(verb), JnlConnection::Retry::yes, waits);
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
        const JnlEventCode event = valueIn(codes, response.action, JnlEventCode::journalReadError);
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
