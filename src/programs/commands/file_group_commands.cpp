// Files that belong together, wherever they lie: the server keeps, expires and restores them as one. People
// choose a name for them; the groups lie in a file space of their own.
#include <algorithm>
#include <functional>

#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "backup/groups/group_table.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "filespace/registration.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "options/policy/policy_object.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/console.h"
#include "programs/folders_above.h"
#include "programs/stored_run.h"
#include "session/conversation/object_requests.h"
#include "session/conversation/server_clock.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "system/paths/operands.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/backup_updates.h"
#include "verbs/group_queries.h"

namespace zar {
namespace {

std::u16string fileSpaceOf(const CommandLine& line) {
    std::u16string name = toUtf16(line.options.value(u"VIRTUALFSNAME"));
    name.erase(0, name.find_first_not_of(u"/\\"));
    return u'\\' + (name.empty() ? u"GROUPS" : name);
}

// fsID stays 0 while the server has no such file space.
Rc leaderOf(SessionObject& session, const CommandLine& line, std::u16string_view group, bool isNew,
            fileSpec_t& leader) {
    const std::u16string fsName = fileSpaceOf(line);
    gtBuildGroupFileSpec(leader, fsName, {}, group);
    leader.space.edit().origFsName = fsName;
    ServerCorrTable server;
    if (const Rc rc = server.ctGetTable(session); rc.failed()) return rc;
    if (isNew) {
        ClientCorrTable client;
        return fsPrepareFilespace(session, client, server, leader);
    }
    for (const ServerCorrEntryPtr& entry : server.ctGetItems()) {
        if (StriCmp(entry->fsName, fsName) != 0) continue;
        leader.fsID = entry->fsID;
        leader.space.edit().fsCSType = entry->isUnicode();
    }
    return {};
}

std::u16string nameOf(const CommandLine& line) {
    return toUtf16(line.options.value(u"GROUPNAME"));
}

Rc findGroups(SessionObject& session, const fileSpec_t& leader, ObjState state,
              std::vector<BackupObject>& groups) {
    if (leader.fsID == 0) return {};
    if (const Rc rc =
            cuBackQryEnh(session, {.spec = leader, .objType = ObjType::groupLeader, .objState = state});
        rc.failed())
        return rc;
    const Rc rc = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        const bool isWhole =  // and no part of one, which is called like the file space of its files
            object.record.objType == ObjType::groupBase || object.record.objType == ObjType::groupDiff;
        if (object.isGroupLeader && isWhole && !isOpenGroup(object.hl)) groups.push_back(object);
    });
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// A group has one for each file space that its files come from.
Rc forEachMember(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
                 const std::function<void(const BackupObject&)>& use) {
    std::vector<groupEntry_t> parts;
    if (const Rc rc =
            baQueryGroupLeaders(session, {.fsID = fsID, .leader = group, .objState = ObjState::any}, parts);
        rc.failed())
        return rc;
    for (const groupEntry_t& part : parts) {
        const Rc rc = cuBackQryGroups(
            session,
            {.fsID = fsID, .leader = part.id, .objType = ObjType::groupMember, .objState = ObjState::any});
        if (rc.failed()) return rc;
        const Rc told = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
            if (!object.isGroupLeader) use(object);
        });
        if (told.failed() && told != Rc(abortReason::noMatch)) return told;
    }
    return {};
}

Rc findFoldersAbove(SessionObject& session, std::uint32_t fsID, const std::vector<BackupObject>& groups,
                    FoldersAbove& above) {
    FirstFailure failure;
    for (const BackupObject& group : groups)
        failure.note(forEachMember(session, fsID, group.record.objId, [&](const BackupObject& object) {
            if (object.record.objType != ObjType::directory) above.add(typedPathOf(object.hl + object.ll));
        }));
    return failure.result();
}

Rc refuseMissingGroup(Console& console, const std::u16string& name) {
    return console.refuseMissing("There is no group " + toUtf8(name) + ". 'zarc query group' lists all.");
}

Rc askForName(Console& console, std::string_view command) {
    return console.refuse("Which group? For example: zarc " + std::string(command) + " -groupname=shop");
}

// All backups of one group. What fits a pattern can only be listed.
Rc findOneGroup(SessionObject& session, Console& console, const CommandLine& line, fileSpec_t& leader,
                std::vector<BackupObject>& groups) {
    if (const Rc rc = leaderOf(session, line, nameOf(line), false, leader); rc.failed()) return rc;
    if (const Rc rc = findGroups(session, leader, ObjState::any, groups); rc.failed()) return rc;
    if (groups.empty()) return refuseMissingGroup(console, nameOf(line));
    const auto isIt = [&](const BackupObject& group) { return StriCmp(group.ll, leader.ll) == 0; };
    if (std::ranges::all_of(groups, isIt)) return {};
    return console.refuse(toUtf8(nameOf(line)) +
                          " may mean several groups. Name one, as 'zarc query group' lists them.");
}

}  // namespace

Rc backUpFileGroup(Client& client, Console& console, const CommandLine& line) {
    const std::string mode = line.options.value(u"MODE");
    const bool isFull = mode.empty() || StriCmp(mode, "full") == 0;
    if (nameOf(line).empty()) return askForName(console, "backup group ~/shop");
    if (!isFull && StriCmp(mode, "differential") != 0)
        return console.refuse("-mode is full, or differential: then only what has changed is sent.");
    if (clmHasWildcards(nameOf(line)) || clmHasWildcards(fileSpaceOf(line)))  // it would replace others
        return console.refuse("A group's name has no * and ? in it, nor has that of its file space.");
    if (line.operands.empty() && !line.options.has(u"FILELIST"))
        return console.refuse("Which files? Name them, or a list with -filelist=FILE.");

    std::shared_ptr<SessionObject> session;
    fileSpec_t leader;
    attrib_t attrib;
    RequestGroups groups;
    baSpec opened;
    const GroupLeader group{
        .spec = leader, .attrib = attrib, .type = isFull ? ObjType::groupBase : ObjType::groupDiff};
    BackupCommand command{isFull ? RequestType::groupSelective : RequestType::groupIncremental,
                          RunKind::selective};
    command.prepare = [&](const std::shared_ptr<SessionObject>& own, const std::vector<std::u16string>&) {
        session = own;
        const SessionLock lock(*session);
        if (const Rc rc = leaderOf(*session, line, nameOf(line), true, leader); rc.failed()) return rc;
        pbFileBind(*session->policy->rules(), fmGetFullName(leader), attrib, OperationKind::backup);
        if (attrib.mgmtClass && attrib.mgmtClass->backup) attrib.cgNum = attrib.mgmtClass->backup->number;
        const Rc rc = baOpenGroup(*session, opened, group, groups);
        if (rc == rc::noGroupBase)
            return console.refuse(rc,
                                  "There is no full backup of the group yet: leave -mode=differential out.");
        return rc;
    };
    command.choose = [&](baSpec& request) {
        request.extras.get<GroupRequest>() = opened.extras.get<GroupRequest>();
        request.journaled = false;
    };
    std::int32_t status = 0;
    command.status = &status;
    const Rc rc = runBackup(client, console, line, command);
    const bool isTold = rc == rc::abortedByUser || rc == rc::noGroupBase || isCommFailure(rc);
    if (groups.id == 0 || isTold) return rc;
    // What lacks a file would take the place of a whole one.
    constexpr std::string_view stays =
        "Not all of its files could be read, so the group stays as it was backed up last.";
    if (rc.failed()) {
        console.complain(stays);
        return rc;
    }
    if (status > 0) return console.refuse(rc::groupInconsistent, stays);
    const SessionLock lock(*session);
    const Rc closed = baCloseGroup(*session, group, groups);
    if (closed.failed() || !isFull) return closed;
    // Else a differential one from before would count as there for good.
    return baExpireGroup(*session, {.spec = leader, .attrib = attrib, .type = ObjType::groupDiff});
}

Rc queryFileGroups(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    fileSpec_t leader;
    std::vector<BackupObject> groups;
    const std::u16string name = nameOf(line);
    Rc rc = leaderOf(*session, line, name.empty() ? u"*" : name, false, leader);
    if (rc.ok())
        rc = findGroups(*session, leader, line.options.has(u"INACTIVE") ? ObjState::any : ObjState::active,
                        groups);
    if (rc.failed()) return rc;
    if (groups.empty() && !name.empty()) return refuseMissingGroup(console, name);
    if (groups.empty()) console.say("No files have been backed up as a group yet.");
    const ServerClock clock(*session);
    for (const BackupObject& group : groups) {
        console.say(dateToString(clock.toOurs(group.record.insDate)) +
                    (group.record.objState == ObjState::active ? "  A  " : "  I  ") +
                    toUtf8(group.ll.substr(1)));
        if (line.options.has(u"SHOWMEMBERS"))
            if (rc = forEachMember(*session, leader.fsID, group.record.objId,
                                   [&](const BackupObject& object) {
                                       console.say("    " + typedPathOf(object.hl + object.ll));
                                   });
                rc.failed())
                return rc;
    }
    return {};
}

Rc restoreFileGroup(Client& client, Console& console, const CommandLine& line) {
    if (nameOf(line).empty()) return askForName(console, "restore group");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    fileSpec_t leader;
    std::vector<BackupObject> groups;
    const std::string place = line.operands.empty() ? "" : typedPathOf(changedPath(line.operands[0]));
    FoldersAbove above;
    const std::optional<dsDate> pitDate = momentAtServer(*session, line.options.pitDate);
    {
        const SessionLock lock(*session);
        if (const Rc rc = findOneGroup(*session, console, line, leader, groups); rc.failed()) return rc;
        const auto isLater = [&](const BackupObject& group) { return group.record.insDate > *pitDate; };
        if (pitDate && std::ranges::all_of(groups, isLater))
            return console.refuseMissing("There is no backup of the group " + toUtf8(nameOf(line)) +
                                         noneUntilThen(line.options, "query group"));
        if (place.empty())
            if (const Rc rc = findFoldersAbove(*session, leader.fsID, groups, above); rc.failed()) return rc;
    }
    std::optional<fileSpec_t> folder;
    if (line.operands.empty())
        if (const Rc rc = refuseOldPlacesOfOthers(client, console); rc.failed()) return rc;
    if (!line.operands.empty())
        if (const Rc rc = parseDestOperand(changedPath(line.operands[0] + '/'), nullptr, folder.emplace());
            rc.failed())
            return console.refuse(rc, line.operands[0]);
    const auto request = std::make_shared<restoreSpec>();
    request->initSpec(*session, leader, folder, RestoreFunc::restore);
    request->subdir = request->keepDuplicates = true;
    request->pitDate = pitDate;
    if (place.empty()) above.stay(*request);
    GoesOn begun = restoreToGoOnWith();
    if (!begun) {
        const SourceAndPlace group{"the group " + toUtf8(nameOf(line)), place.empty() ? above.top() : place};
        begun = std::make_shared<BegunRestore>(toGoOn(typedForLater(line), {&group, 1}, place));
    }
    noteBegin(console, *begun);
    RunOutput output(console, client.store(), place);
    QzcRestoreController::Run run;
    run.session = session;
    const Rc rc = runRequests(output, run, [&](QzcRestoreController& controller) {
        return controller.addRequest(request, LastOfUnit::yes);
    });
    endRestore(client, console, *begun, rc);
    return rc;
}

Rc deleteFileGroup(Client& client, Console& console, const CommandLine& line) {
    if (nameOf(line).empty()) return askForName(console, "delete group");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const std::string name = toUtf8(nameOf(line));
    fileSpec_t leader;
    std::vector<BackupObject> groups;
    const SessionLock lock(*session);
    if (const Rc rc = findOneGroup(*session, console, line, leader, groups); rc.failed()) return rc;
    if (!line.options.has(u"NOPROMPT") &&
        !(console.isAttended() && console.agrees("Delete all backups of the group " + name + " for good?")))
        return console.refuse(rc::abortedByUser, "Nothing was deleted. -noprompt deletes without asking.");
    for (const BackupObject& group : groups) {
        Transaction transaction(*session);
        Rc rc = transaction.begin();
        if (rc.ok()) rc = cuObjectDel(*session, Repository::backup, group.record.objId);
        if (const Rc ended = transaction.end(); rc.ok()) rc = ended;
        if (rc.failed()) return rc;
    }
    console.say(name + " is deleted.");
    return {};
}

}  // namespace zar
