#include "c2c/remote_backup.h"

#include <algorithm>

#include "base/codes.h"
#include "c2c/component_text.h"
#include "c2c/request_end.h"
#include "c2c/run_statistics.h"
#include "c2c/wishes.h"
#include "platform/text/text.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

void take(const verb::DiStatsNew& statistics, RemoteNews& news) {
    const bool texts = statistics.funcType == verb::DiStatsNew::texts;
    news.kind = texts                                            ? RemoteNews::Kind::text
                : statistics.funcType == verb::DiStatsNew::final ? RemoteNews::Kind::component
                                                                 : RemoteNews::Kind::progress;
    news.figures = {statistics.objectsExamined, statistics.totalBytesInspected, statistics.objectsCompleted};
    news.progress = {};
    news.text.clear();
    if (news.kind == RemoteNews::Kind::progress) news.progress = readStatistics(statistics);
    if (!texts) return;
    const std::size_t count = std::min<std::size_t>(statistics.numMiniStat, statistics.miniStat.size());
    for (std::size_t i = 0; i < count; ++i) {
        if (i > 0) news.text += '\n';
        news.text += toUtf8(statistics.miniStat[i].statusMsg.text({}));
    }
}

// Many rules travel ahead, in verbs that name no files. An older agent takes those for files without a
// snapshot, and refuses.
Rc sendRules(CommObject& line, std::u16string& rules) {
    constexpr std::size_t longest = 8000;  // beside all else that a verb holds
    if (rules.size() <= longest) return {};
    for (std::size_t size; !rules.empty(); rules.erase(0, size)) {
        size = rules.size() <= longest ? rules.size() : rules.rfind(u'\n', longest) + 1;
        if (size == 0) return rc::invalidParameter;
        verb::DiBackup piece;
        piece.isRemoteNode = true;
        piece.overrideInclExclList = std::u16string_view(rules).substr(0, size);
        if (const Rc rc = send(line, piece); rc.failed()) return rc;
    }
    return {};
}

// Options without a place of their own travel ahead as well, so that an older agent refuses.
template <class Verb>
Rc sendMore(CommObject& line, const std::vector<std::string>& more, Text<VF_WIDE> Verb::*place) {
    if (more.empty()) return {};
    std::u16string words;
    for (const std::string& word : more) words += toUtf16(word) + u'\n';
    Verb ahead;
    ahead.*place = words;
    return send(line, ahead);
}

}  // namespace

Rc askForBackup(CommObject& line, const AgentBackup& backup) {
    if (backup.operands.empty()) return rc::invalidParameter;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    const std::u16string description = toUtf16(backup.description);
    std::u16string rules, component;
    if (backup.lent) {
        for (const std::u16string& line : backup.lent->rules) rules += line + u'\n';
        if (backup.lent->component) component = toUtf16(componentText(*backup.lent->component));
    }
    if (const Rc rc = sendRules(line, rules); rc.failed()) return rc;
    if (const Rc rc = sendMore(line, backup.more, &verb::DiBackup::vmOptionStr); rc.failed()) return rc;
    for (const AgentOperand& operand : backup.operands) {
        verb::DiBackup request;
        putWishes(backup.more, request);
        request.fs = operand.names.fs;
        request.hl = operand.names.hl;
        request.ll = operand.names.ll;
        request.backupType = static_cast<std::uint8_t>(backup.type);
        request.isSubdirsIncluded = operand.subfolders;
        request.filesOnly = backup.filesOnly;
        request.dirsOnly = backup.dirsOnly;
        request.journaled = backup.journaled;
        request.archDescription = description;
        const std::u16string snapshot = toUtf16(operand.snapshot);
        if (backup.lent) {
            request.isRemoteNode = true;
            request.remoteNodeName = backup.lent->node;
            request.backupXML = snapshot;
            request.overrideInclExclList = rules;
            request.request = component;
        }
        request.finished = &operand == &backup.operands.back();
        if (const Rc rc = send(line, request); rc.failed()) return rc;
    }
    return line.flushVerbs();
}

Rc askForRestore(CommObject& line, const AgentRestore& restore) {
    if (restore.operands.empty()) return rc::invalidParameter;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = sendMore(line, restore.more, &verb::DiRestore::vssRestOpts); rc.failed()) return rc;
    for (const AgentOperand& operand : restore.operands) {
        verb::DiRestore request;
        putWishes(restore.more, request);
        request.restoreType = static_cast<std::uint8_t>(restore.type);
        request.fsName = operand.names.fs;
        request.hl = operand.names.hl;
        request.ll = operand.names.ll;
        request.destination = restore.destination;
        request.procSubDirs = operand.subfolders;
        request.objState = static_cast<std::uint8_t>(restore.latest ? ObjState::any : ObjState::active);
        request.restoreIfNewer = restore.ifNewer;
        request.filesOnly = restore.filesOnly;
        request.dirsOnly = restore.dirsOnly;
        request.replaceFile = static_cast<std::uint8_t>(restore.replace);
        request.pitDate = utcFromLocal(restore.pitDate);
        request.finished = &operand == &restore.operands.back();
        if (const Rc rc = send(line, request); rc.failed()) return rc;
    }
    return line.flushVerbs();
}

Rc hearOfBackup(CommObject& line, RemoteNews& news) {
    ReceivedVerb received;
    const Rc rc = line.receiveVerb(received);
    return rc.ok() ? readNews(line, received, news) : rc;
}

Rc readNews(CommObject& line, const ReceivedVerb& received, RemoteNews& news) {
    verb::DiStatsNew statistics;
    verb::DiBackupResp object;
    verb::DiRestoreResp restored;
    verb::DiEndTxn end;
    if (received.is<verb::DiConfirm>()) {
        news.kind = RemoteNews::Kind::mayItGoOn;
    } else if (received.read(statistics).ok()) {
        take(statistics, news);
    } else if (received.read(object).ok()) {
        news.kind = RemoteNews::Kind::failed;
        news.object = {object.fs.text({}), object.hl.text({}), object.ll.text({})};
        news.result = Rc(static_cast<std::int16_t>(object.resultCode));
    } else if (received.read(restored).ok()) {
        news.kind = RemoteNews::Kind::failed;
        news.object = {restored.destFS.text({}), restored.destHL.text({}), restored.destLL.text({})};
        news.result = Rc(static_cast<std::int16_t>(restored.resultCode));
    } else if (received.read(end).ok()) {
        news.kind = RemoteNews::Kind::ended;
        news.result = resultOf(end);
        news.exitStatus = static_cast<int>(std::min<std::uint32_t>(end.errorCode, 12));
        news.text = toUtf8(end.errorMsg.text({}));
    } else {
        return refuseVerb(line, received, verb::DiEndTxn::code);
    }
    return {};
}

Rc letGoOn(CommObject& line, bool yes) {
    verb::DiResponse answer;
    answer.resp = yes ? verb::DiResponse::goOn : verb::DiResponse::stop;
    if (const Rc rc = send(line, answer); rc.failed()) return rc;
    return line.flushVerbs();
}

}  // namespace zar
