/*
 * Reports the progress and results of a backup, restore or query as verbs on the line to whoever
 * asked for the work. The reporting methods build their verb first and take the mutex just for the
 * sending, so threads may share one report without mixing verbs on the line. Failed sends of
 * texts, failures and statistics are remembered in lost_, which silences later ones and makes
 * goesOn() tell the worker to stop. The found() methods stand apart: they hand the send result
 * straight to their caller.
 */
#include "c2c/agent_work.h"

#include "c2c/run_statistics.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"

namespace zar {

// Whoever has asked answers at once as long as it lives. Work for one that has vanished would keep
// others waiting.
AgentReport::AgentReport(CommObject& line, Of what) : line_(line), what_(what) {
    line_.whenSilent(std::chrono::minutes(2), [](const std::stop_token&) { return false; });
}

AgentReport::~AgentReport() {
    // The line is held by reference and has to outlive the report. Clearing the handler keeps the
    // two-minute limit from staying on the line once this work is over.
    line_.whenSilent({}, {});
}

void AgentReport::say(std::string_view text) {
    verb::DiStatsNew news;
    news.funcType = verb::DiStatsNew::texts;
    news.numMiniStat = 1;
    news.miniStat[0].statusMsg = text;
    const std::lock_guard lock(mutex_);
    // The short circuit matters: once lost_ is set nothing more is sent, and it is never reset.
    // The flush pushes the text out now instead of leaving it until later verbs follow.
    lost_ = lost_ || send(line_, news).failed() || line_.flushVerbs().failed();
}

void AgentReport::failed(const ObjectNames& object, Rc why) {
    const auto code = static_cast<std::uint16_t>(why.number());
    const std::lock_guard lock(mutex_);
    // Restores name the object by its destination fields; whatever else what_ holds is answered
    // with the backup verb.
    if (what_ == Of::restore) {
        verb::DiRestoreResp news;
        news.destFS = object.fs;
        news.destHL = object.hl;
        news.destLL = object.ll;
        news.resultCode = code;
        lost_ = lost_ || send(line_, news).failed();
        return;
    }
    verb::DiBackupResp news;
    news.fs = object.fs;
    news.hl = object.hl;
    news.ll = object.ll;
    news.resultCode = code;
    lost_ = lost_ || send(line_, news).failed();
}

// Leaves lost_ alone, so a failed send shows only in the returned code and the caller has to act
// on it.
Rc AgentReport::found(const FoundBackup& backup) {
    verb::DiBackQryResp answer;
    answer.displayStr = backup.path;
    answer.mcName = backup.className;
    answer.type = static_cast<std::uint16_t>(backup.folder ? ObjType::directory : ObjType::file);
    answer.objState = static_cast<std::uint8_t>(backup.active ? ObjState::active : ObjState::inactive);
    answer.fileSize = backup.size;
    answer.insDate = utcFromLocal(backup.date);
    const ServerVersion& stored = backup.stored;
    answer.node = stored.node;
    answer.owner = stored.owner;
    answer.fsName = answer.realFsName = stored.fs;
    answer.hl = stored.hl;
    answer.ll = stored.ll;
    answer.fsID = stored.fsID;
    answer.mgmtClass = stored.mgmtClass;
    answer.copyGroup = stored.copyGroup;
    answer.versId = stored.record.objId;
    answer.restoreOrder = stored.record.restoreOrder;
    answer.baseRestoreOrder = stored.record.baseRestoreOrder;
    answer.groupType = stored.record.groupType;
    answer.groupObjId = stored.record.groupObjId;
    answer.mediaClass = stored.mediaClass;
    answer.isGroupLeader = stored.isGroupLeader;
    answer.expDate = utcFromLocal(stored.record.expDate);
    answer.createDate = utcFromLocal(stored.created);
    answer.lastAccessDate = utcFromLocal(stored.accessed);
    answer.lastModifiedDate = utcFromLocal(stored.modified);
    answer.vmAppProtectType = stored.vmAppProtectType;
    constexpr std::size_t longestInfo = 1536;  // that others have room for
    // Longer information is left out whole, not cut, so the receiver never gets a truncated piece;
    // exactly 1536 bytes still go.
    if (stored.objInfo.size() <= longestInfo) answer.objInfo = stored.objInfo;
    const std::lock_guard lock(mutex_);
    return send(line_, answer);
}

Rc AgentReport::found(const FoundComponent& component) {
    constexpr std::size_t longestList = 6000;
    std::string files;
    for (const std::string& file : component.files) {
        // Stops at the first name that would not fit, so the list holds whole names only, in their
        // order. The 1 counts the separator: "a.edb" and "b.log" become "a.edb|b.log", 11
        // characters.
        if (files.size() + 1 + file.size() > longestList) break;
        files.append(files.empty() ? "" : "|").append(file);
    }
    verb::DiVSSQryComponentsResp answer;
    answer.usage = component.usage;
    answer.level = component.level;
    answer.writerName = component.writer;
    answer.componentName = component.name;
    answer.componentCaption = component.caption;
    answer.componentFullPath = files;
    answer.isWriter = component.wholeWriter;
    answer.componentLogicalPath = component.logicalPath;
    answer.isSelectable = component.selectable;
    answer.request = component.request;
    answer.isDisplayable = true;
    const std::lock_guard lock(mutex_);
    return send(line_, answer);
}

void AgentReport::sent(const ObjEnumRequest::Figures& component) {
    verb::DiStatsNew news;
    news.funcType = verb::DiStatsNew::final;
    news.totalBytesInspected = component.bytes;
    news.objectsExamined = static_cast<std::uint32_t>(component.objects);
    news.objectsCompleted = static_cast<std::uint32_t>(component.sent);
    const std::lock_guard lock(mutex_);
    lost_ = lost_ || send(line_, news).failed();
}

void AgentReport::ended(const AgentProgress& all) {
    verb::DiStatsNew news;
    fillStatistics(all, news);
    const std::lock_guard lock(mutex_);
    lost_ = lost_ || send(line_, news).failed();
}

bool AgentReport::goesOn(const AgentProgress& progress) {
    verb::DiStatsNew news;
    fillStatistics(progress, news);
    // Asked before locking, so a slow check does not hold up other threads' reports. With no
    // right_ set, this never ends the work.
    const bool hasEnded = right_ && !right_();
    const std::lock_guard lock(mutex_);
    refused_ = refused_ || hasEnded;
    if (lost_ || refused_) return false;
    ReceivedVerb verb;
    verb::DiResponse answer;
    // Statistics, question and answer stay under one lock, so no other report gets between the
    // question and its reply. A failed send skips the wait for an answer.
    lost_ = send(line_, news).failed() || send(line_, verb::DiConfirm()).failed() ||
            line_.receiveVerb(verb).failed();
    // Anything but a readable goOn counts as refusal. It sticks: later calls return false without
    // asking again.
    refused_ = verb.read(answer).failed() || answer.resp != verb::DiResponse::goOn;
    return !lost_ && !refused_;
}

}  // namespace zar
