/*
 * Builds, finishes and looks up the groups in which the server keeps a machine's backups. A group
 * begins with a leader that is left open, takes in the snapshot with its disks and jobs, and is
 * finished when its leader is closed or joins another group. Leaders that a broken run left open
 * are found by a query of their own and deleted. Each change is a transaction, so a failure leaves
 * the earlier ones standing. Looking up goes from an active leader down to its members, whose
 * names carry the numbers that tell one backup from another.
 */
#include "vm/mover/server_groups.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/text/digits.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "vm/mover/object_info.h"

namespace zar {
namespace {

using GroupStep = vmAPISendData::GroupStep;

constexpr std::u16string_view fileSpacePrefix = u"\\VMFULL-";

// A file space that the server doesn't know is no failure, there is just nothing in it. Callers
// therefore look at what was found after a success too.
Rc find(vmAPISendData& api, const VmObjectName& name, std::vector<vmQueryEntry>& found) {
    constexpr std::uint8_t active = 1;
    const Rc rc = api.queryAll({.name = name, .objState = active}, found);
    return rc == rc::invalidFileSystem ? rc::success : rc;
}

// One transaction. The first failure is its result; what was sent in it is forgotten then.
Rc changed(vmAPISendData& api, const char* function, const char* what, const VmObjectName& name, auto&& work,
           std::uint64_t* leader = nullptr) {
    ZAR_TRACE(TR_VMGRP, "%s(): %s %s%s%s\n", function, what, name.fs, name.hl, name.ll);
    const Rc rc = api.inTransaction(work, leader);
    if (rc.failed())
        ZAR_TRACE(TR_VMGRP, "%s(): Error %d %s %s%s%s\n", function, rc, what, name.fs, name.hl, name.ll);
    return rc;
}

// No data goes between the two calls, so the object consists of its name, class and objInfo.
Rc sendWithoutData(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
                   ByteView objInfo = {}) {
    const Rc rc = api.initSendData(
        {.name = name, .kind = VmObjectKind::directory, .mgmtClass = mgmtClass, .objInfo = objInfo});
    return rc.ok() ? api.termSendData() : rc;
}

// Opening the group and sending the object of the same name belong together, so callers run this
// as the work of one changed().
Rc beginLeader(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
               ByteView objInfo = {}) {
    const Rc rc = api.openGroup({.step = GroupStep::open, .name = name});
    return rc.ok() ? sendWithoutData(api, name, mgmtClass, objInfo) : rc;
}

// A leader that is complete joins another group. When the line was lost before the answer came, it may have
// done so the first time.
Rc closeInto(vmAPISendData& api, const char* function, const char* what, const VmObjectName& name,
             std::uint64_t closeLeader, std::uint64_t leader, std::uint64_t member) {
    // Closing and assigning share a transaction, so that a leader can't end up closed but outside
    // the group it was meant for.
    const Rc rc = changed(api, function, what, name, [&] {
        const Rc closed = api.openGroup({.step = GroupStep::close, .name = name, .leader = closeLeader});
        return closed.ok() ? api.openGroup({.step = GroupStep::assign,
                                            .name = name,
                                            .kind = VmObjectKind::file,
                                            .leader = leader,
                                            .member = member})
                           : closed;
    });
    // Other errors stand as they are. Here the members of the target group decide: if this one is
    // among them, the first try had worked. If that query fails as well, the first error is given
    // back.
    if (rc != Rc(apiRc::noSuchObject)) return rc;
    std::vector<vmQueryEntry> members;
    (void)vmMembersOf(api, name.fs, leader, members);
    return std::ranges::find(members, member, &vmQueryEntry::objId) != members.end() ? rc::success : rc;
}

// Three transactions: the leader with the machine's own entry, the leader of the snapshot, and the
// joining of the second to the first. The first stays open for what follows, until
// VmCloseFullGroup() or VmCloseIncrGroup().
Rc createGroup(vmAPISendData& api, const char* function, const NewVmGroup& group,
               std::u16string_view leaderHl, VmGroupIds& ids, VmObjectName* groupName) {
    ids = {};
    const std::u16string& vmName = group.snapshot.vmName;
    const std::u16string fs(group.fs);
    // For a machine called web both names end in \web. The leader has leaderHl in the middle, the
    // other one a single backslash.
    const VmObjectName leader = vmLeaderName(fs, leaderHl, vmName), top{fs, u"\\", u'\\' + vmName};
    Rc rc = changed(
        api, function, "Creating group leader", leader,
        [&] {
            const Rc begun = beginLeader(api, leader, group.mgmtClass, group.objInfo);
            return begun.ok() ? sendWithoutData(api, top, group.mgmtClass, group.objInfo) : begun;
        },
        &ids.leader);
    if (rc.failed()) return rc;
    const VmObjectName snapshot{fs, std::u16string(leaderHl) + u'\\' + vmName, group.snapshot.ll()};
    if (groupName) *groupName = snapshot;
    rc = changed(
        api, function, "Sending snapshot group leader", snapshot,
        [&] { return beginLeader(api, snapshot, group.mgmtClass); }, &ids.snapshot);
    return rc.ok() ? closeInto(api, function, "Assigning snapshot group leader", snapshot, ids.leader,
                               ids.leader, ids.snapshot)
                   : rc;
}

// The underscore is written out too, so short names that differ get files that differ: "web 1"
// gives vm-web_00201.lock and "web_1" gives vm-web_005f1.lock.
std::u16string lockFileOf(std::u16string_view vmName) {
    std::u16string name = u"vm-";
    for (const char16_t c : vmName) {
        const bool plain = isAsciiLetterOrDigit(c) || c == u'-';
        name += plain ? std::u16string(1, c) : formatText(u"_%04x", c);
    }
    constexpr std::size_t longest = 200;  // files take 255 bytes
    // The name is ASCII by now, so its characters are bytes. 200 of them, an underscore, eight
    // digits and .lock make 214. The checksum is taken of the whole name, for the sake of long
    // ones that start alike.
    if (name.size() > longest) {
        const std::string whole = toUtf8(vmName);
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(whole.data()), whole.size());
        name = name.substr(0, longest) + formatText(u"_%08x", crc32c(bytes, 0));
    }
    return name + u".lock";
}

}  // namespace

// --- Names ---

std::u16string vmFileSpaceOf(std::u16string_view vmName) {
    return std::u16string(fileSpacePrefix) += vmName;
}
bool isVmFileSpace(std::u16string_view fs) {
    return fs.starts_with(fileSpacePrefix) || fs.starts_with(vappPrefix) || fs.starts_with(vappMemberPrefix);
}
std::u16string vmNameOf(std::u16string_view fs) {
    if (fs.starts_with(fileSpacePrefix)) return std::u16string(fs.substr(fileSpacePrefix.size()));
    // With the other two prefixes the name follows the last colon. Without a colon npos + 1 is 0,
    // and the whole file space is given. A file space of another kind gives an empty name.
    return std::u16string(isVmFileSpace(fs) ? fs.substr(fs.rfind(u':') + 1) : u"");
}

VmObjectName vmLeaderName(std::u16string_view fs, std::u16string_view leaderHl, std::u16string_view vmName) {
    return {std::u16string(fs), std::u16string(leaderHl), u'\\' + std::u16string(vmName)};
}

// Nine digits with leading zeros, which vmSnapshotNumber() relies on: 3002000 becomes
// \SNAPSHOT_003002000_ followed by the time.
std::u16string VmSnapshotName::ll() const {
    return formatText(u"\\SNAPSHOT_%09d_%s", number, time);
}

std::u16string vmJobLl(std::uint32_t job) {
    return formatText(u"\\JOB%09d", job);
}

// The mark may stand anywhere in the name. Fewer than nine characters behind it mean false, as for
// \SNAPSHOT_12. Nine digits fit into 32 bits. The number counts just when the result is true.
bool vmSnapshotNumber(std::u16string_view ll, std::uint32_t& number) {
    constexpr std::u16string_view mark = u"SNAPSHOT_";
    constexpr std::size_t digits = 9;
    const std::size_t at = ll.find(mark);
    if (at == ll.npos) return false;
    const std::u16string_view text = ll.substr(at + mark.size(), digits);
    return text.size() == digits && readNumber(toUtf8(text), number);
}

// --- Making groups ---

Rc VmCreateFullGroup(vmAPISendData& api, const NewVmGroup& group, VmGroupIds& ids, VmObjectName* groupName) {
    return createGroup(api, "VmCreateFullGroup", group, fullLeaderHl, ids, groupName);
}

// Built like a full group under another name. It is tied to the full backup later, by
// VmCloseIncrGroup().
Rc VmCreateIncrGroup(vmAPISendData& api, const NewVmGroup& group, std::uint64_t, VmGroupIds& ids) {
    return createGroup(api, "VmCreateIncrGroup", group, incrLeaderHl, ids, nullptr);
}

// The full leader joins no other group. Its id serves to recognise it when the answer to an
// earlier try was lost.
Rc VmCloseFullGroup(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                    std::uint64_t leader) {
    return CloseGroup(api, vmLeaderName(fs, fullLeaderHl, vmName), leader);
}

// Finishing an incremental backup makes its leader a member of the full one's group, so the full
// leader has to exist by then.
Rc VmCloseIncrGroup(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                    std::uint64_t fullLeader, std::uint64_t incrLeader) {
    return closeInto(api, "VmCloseIncrGroup", "Assigning INCR top group leader",
                     vmLeaderName(fs, incrLeaderHl, vmName), fullLeader, fullLeader, incrLeader);
}

// Needs the snapshot leader that createGroup() made. The disk's directory joins that group in the
// first transaction and stays there if the job fails after it.
Rc VmCreateDiskGroup(vmAPISendData& api, const NewDiskGroup& group, std::uint64_t& jobLeader) {
    constexpr const char* function = "VmCreateDiskGroup";
    const std::u16string fs(group.fs), disk(group.diskName);
    const VmObjectName directory{fs, group.snapshot.hl(), u'\\' + disk};
    Rc rc = changed(api, function, "Sending VM hard disk directory", directory, [&] {
        const Rc added =
            api.openGroup({.step = GroupStep::add, .name = directory, .leader = group.snapshotLeader});
        return added.ok() ? sendWithoutData(api, directory, group.mgmtClass, group.objInfo) : added;
    });
    if (rc.failed()) return rc;
    // Snapshot number 3002000 with offset 1 gives \JOB003002001.
    const VmObjectName job{fs, group.snapshot.hlOfDisk(disk),
                           vmJobLl(group.snapshot.number + group.jobOffset)};
    rc = changed(
        api, function, "Sending the JOB group leader object", job,
        [&] { return beginLeader(api, job, group.mgmtClass); }, &jobLeader);
    // A closeLeader of 0 means that the snapshot leader serves for closing as well as for joining.
    return rc.ok() ? closeInto(api, function, "Assigning JOB group leader", job,
                               group.closeLeader ? group.closeLeader : group.snapshotLeader,
                               group.snapshotLeader, jobLeader)
                   : rc;
}

// The group stays open afterwards; CloseGroup() or VmCloseAcmGroup() finishes it with the id given
// here.
Rc CreateGroupObject(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
                     ByteView objInfo, std::uint64_t& leader) {
    return changed(
        api, "CreateGroupObject", "Creating group leader", name,
        [&] { return beginLeader(api, name, mgmtClass, objInfo); }, &leader);
}

Rc CloseGroup(vmAPISendData& api, const VmObjectName& name, std::uint64_t leader) {
    const Rc rc = changed(api, "CloseGroup", "Closing group leader", name,
                          [&] { return api.openGroup({.step = GroupStep::close, .name = name}); });
    // The server may have closed it the first time and the answer was lost. An active object of
    // this name with the same id shows that; one with another id doesn't, and the error stands.
    if (rc != Rc(apiRc::noSuchObject)) return rc;
    std::vector<vmQueryEntry> found;
    (void)find(api, name, found);
    return !found.empty() && found.back().objId == leader ? rc::success : rc;
}

Rc VmCreateAcmGroup(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
                    std::uint64_t& leader) {
    return CreateGroupObject(api, name, mgmtClass, {}, leader);
}

Rc VmCloseAcmGroup(vmAPISendData& api, const VmObjectName& name, std::uint64_t acmLeader,
                   std::uint64_t targetLeader) {
    // The 0 means that closing names no leader. The target comes in with the joining that follows.
    return closeInto(api, "VmCloseAcmGroup", "Closing ACM group leader", name, 0, targetLeader, acmLeader);
}

// --- Leftovers ---

Rc VmBackupTurn::take(std::u16string_view vmName) {
    const std::u16string& folder = optGetCurrentOptions()->configDir;
    if (const Rc rc = lock_.open(folder + u'\\' + lockFileOf(vmName)); rc.failed()) return rc;
    // Doesn't wait: when somebody else has this machine's turn, the caller hears of it at once.
    const Rc rc = lock_.lock(psLockFile::Wait::no);
    isTaken_ = rc.ok();
    return rc;
}

// Adds to ids without emptying it, and what was found before a failure is added too. An unknown
// file space is a success without any.
Rc VmFindOpenGroups(vmAPISendData& api, std::uint8_t queryType, const VmObjectName& name,
                    std::vector<std::uint64_t>& ids) {
    ZAR_TRACE(TR_VMGRP, "VmFindOpenGroups(): Performing query for open active group leaders %s%s%s\n",
              name.fs, name.hl, name.ll);
    std::vector<vmQueryEntry> found;
    const Rc rc = api.queryAll({.type = queryType, .name = name}, found);
    if (rc == rc::invalidFileSystem) return {};
    for (const vmQueryEntry& entry : found) ids.push_back(entry.objId);
    return rc;
}

Rc VmVddkCleanupGroups(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                       const VmBackupTurn* turn) {
    VmBackupTurn own;
    // Open groups of a backup that still runs look like leftovers, so nothing is deleted without
    // the machine's turn. A caller that has it hands it in, and no second one is taken.
    if (!turn)
        if (const Rc rc = own.take(vmName); rc.failed()) return rc;
    // The name and the kind of query change together: the temporary name is looked for among the
    // backups, the usual leader among the open groups.
    const bool byName = testFlag(TEST_GLTEMPNAMECLEANUP);
    const VmObjectName name = byName ? VmObjectName{std::u16string(fs), u"\\*\\\\\\KRV_TEMP_GROUP_LEADER",
                                                    u'\\' + std::u16string(vmName)}
                                     : vmLeaderName(fs, fullLeaderHl, vmName);
    return VmDeleteOpenGroups(api, byName ? apiQuery::backups : apiQuery::openGroups, name);
}

Rc VmDeleteOpenGroups(vmAPISendData& api, std::uint8_t queryType, const VmObjectName& name) {
    std::vector<std::uint64_t> ids;
    if (const Rc rc = VmFindOpenGroups(api, queryType, name, ids); rc.failed()) return rc;
    // Each is deleted in a transaction of its own, so one that has gone already undoes none of the
    // others. Another failure ends the loop, and what was deleted before it stays deleted.
    for (const std::uint64_t id : ids) {
        const Rc rc = changed(api, "VmDeleteOpenGroups", "Deleting open group leader", name,
                              [&] { return api.deleteObject(id); });
        // It may have gone with another one, or before the line was lost that should have told it.
        if (rc.failed() && rc != Rc(apiRc::noMatch)) return rc;
    }
    return {};
}

// --- What there is ---

namespace {

// The millions of a number are the full backup and the thousands the incremental one: 3002001
// belongs to full 3000000 and incremental 2000.
constexpr std::uint32_t fullStep = 1000000, incrStep = 1000;

}  // namespace

// The names below the file space stay empty, as the members are picked by the id of their leader.
Rc vmMembersOf(vmAPISendData& api, std::u16string_view fs, std::uint64_t leader,
               std::vector<vmQueryEntry>& members) {
    const VmObjectName inFileSpace{std::u16string(fs), {}, {}};
    return api.queryAll({.type = apiQuery::groupMembers, .name = inFileSpace, .leader = leader}, members);
}

Rc VmVddkGetLastBackupInfo(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                           VmLastBackup& last) {
    last = {};
    VmObjectName name = vmLeaderName(fs, fullLeaderHl, vmName);
    std::vector<vmQueryEntry> found;
    // No full backup is a success that leaves the result as emptied above, so callers have to look
    // at it and not just at the code.
    if (const Rc rc = find(api, name, found); rc.failed() || found.empty()) return rc;
    VmObjInfo info;
    // Copied out now, because the same vector takes the members next.
    last.full = found.back().objId;
    last.fullClass = found.back().mgmtClass;
    last.objInfo = found.back().objInfo;
    if (const Rc rc = vmGetObjInfoVM(last.objInfo, info); rc.failed()) return rc;

    std::uint32_t number = 0;
    if (const Rc rc = vmMembersOf(api, fs, last.full, found); rc.failed()) return rc;
    // These two types have no separate full number, so the thousands are kept: 3002001 gives
    // 3002000 here and 3000000 for the others.
    const bool isForever =
        info.backupType == VmInfoBackupType::ifFull || info.backupType == VmInfoBackupType::ifIncr;
    for (const vmQueryEntry& member : found) {
        if (!vmSnapshotNumber(member.ll, number)) continue;
        // Without the leading backslash.
        last.snapshotName = member.ll.substr(1);
        last.fullJob = number - number % (isForever ? incrStep : fullStep);
        ZAR_TRACE(TR_VMGRP, "VmVddkGetLastBackupInfo(): Last full (type %d) %s has job number%d\n",
                  info.backupType, last.snapshotName, last.fullJob);
    }
    // Other types have no incremental leader beside the full one, so the search ends here.
    if (info.backupType != VmInfoBackupType::full) return {};

    name = vmLeaderName(fs, incrLeaderHl, vmName);
    if (const Rc rc = find(api, name, found); rc.failed() || found.empty()) return rc;
    // A copy and not a reference, since the next query fills the vector again while id, class and
    // objInfo are still needed.
    const vmQueryEntry incr = found.back();
    if (const Rc rc = vmMembersOf(api, fs, incr.objId, found); rc.failed()) return rc;
    for (const vmQueryEntry& member : found) {
        if (member.ll.find(u".ovf") != member.ll.npos) last.ovf = member.objId;
        if (!vmSnapshotNumber(member.ll, number)) continue;
        // Full 3000000 with a snapshot 2005000 means that no incremental backup has followed the
        // new full one yet. The ovf id is reset because a member before this one may have set it.
        if (last.fullJob > number) {  // of an older full one
            last.ovf = 0;
            return {};
        }
        last.snapshotName = member.ll.substr(1);
        // 3002001 % 1000000 is 2001, and dividing and multiplying by 1000 leaves 2000.
        last.incrJob = number % fullStep / incrStep * incrStep;
        ZAR_TRACE(TR_VMGRP, "VmVddkGetLastBackupInfo(): Last incr %s has job number%d\n", last.snapshotName,
                  last.incrJob);
    }
    // Set after the loop, so that the return within it leaves the full backup as the last one,
    // with its own objInfo.
    last.incr = incr.objId;
    last.incrClass = incr.mgmtClass;
    last.objInfo = incr.objInfo;
    return {};
}

// Goes from the full leader to its snapshot and on to the disks. Both of the first two have to be
// single, as nothing here could choose between several. No full backup at all is a success without
// disks.
Rc VmVddkGetLastDiskObjInfo(vmAPISendData& api, std::u16string_view fs, std::u16string_view vmName,
                            std::vector<vmQueryEntry>& disks) {
    const VmObjectName name = vmLeaderName(fs, fullLeaderHl, vmName);
    std::vector<vmQueryEntry> found;
    if (const Rc rc = find(api, name, found); rc.failed() || found.empty()) return rc;
    if (found.size() > 1) return rc::notUsable;
    if (const Rc rc = vmMembersOf(api, fs, found.front().objId, found); rc.failed()) return rc;
    std::uint32_t number = 0;
    std::erase_if(found, [&](const vmQueryEntry& member) { return !vmSnapshotNumber(member.ll, number); });
    // A leader without a snapshot is refused like one with two.
    if (found.size() != 1) return rc::notUsable;
    // The id is passed by value, so the vector it comes from can take the result of the same call.
    if (const Rc rc = vmMembersOf(api, fs, found.front().objId, found); rc.failed()) return rc;
    // Disks are added to what the caller has, and a snapshot without any is still a success.
    for (vmQueryEntry& member : found)
        if (member.ll.find(u"Hard Disk") != member.ll.npos) disks.push_back(std::move(member));
    return {};
}

Rc vmQueryVMObjInfoSnapshot(vmAPISendData& api, const VmObjectName& leader,
                            std::vector<std::uint8_t>& objInfo, std::uint64_t& sizeEstimate) {
    std::vector<vmQueryEntry> found;
    const Rc rc = find(api, leader, found);
    // Nothing found is a success that leaves both results untouched, so a caller that needs to
    // tell has to set them beforehand.
    if (rc.failed() || found.empty()) return rc;
    objInfo = found.back().objInfo;
    sizeEstimate = found.back().sizeEstimate;
    return {};
}

}  // namespace zar
