#include "vm/groups/group_backup.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace_flags.h"
#include "options/policy/policy_object.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "platform/text/letters.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/step_news.h"
#include "vm/backup/codes.h"
#include "vm/backup/side_objects.h"
#include "vm/chains/backup_check.h"
#include "vm/groups/codes.h"
#include "vm/groups/group_contents.h"
#include "vm/machine/work_folders.h"
#include "vm/model/codes.h"
#include "vm/model/machine_folder.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/codes.h"
#include "vm/mover/sealed_objects.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/mover/vapp_info.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

using GroupStep = vmAPISendData::GroupStep;

constexpr std::u16string_view fileSpaceType = u"VCDVAPP";
constexpr std::uint32_t isGroup = 16;

}  // namespace

GroupBackup::GroupBackup(std::shared_ptr<SessionObject> session, MachineGroup& group)
    : session_(std::move(session)), group_(group), time_(VmFormatTimeStamp()) {
    api_.reopensBy([this] { return VmRestartAPISession(api_, session_, group_.name()); });
    for (const std::u16string& name : group.machines()) members_.push_back({name, group.fileSpaceOf(name)});
}

GroupBackup::~GroupBackup() {
    static_cast<void>(group_.DisableMaintenance());
    api_.reopensBy({});  // nobody waits any more
    if (leader_ != 0) static_cast<void>(VmDeleteOpenGroups(api_, apiQuery::openGroups, leaderName()));
    static_cast<void>(api_.endSession());
}

VmObjectName GroupBackup::leaderName() const {
    return {group_.fileSpace(), u"\\VAPP", u"\\::" + group_.name()};
}

VmObjectName GroupBackup::memberName(const VappMachine& member, std::u16string_view ll) const {
    return {group_.fileSpace(), u"\\::" + group_.name() + u"::" + member.name, std::u16string(ll)};
}

// --- Begin ---

Rc GroupBackup::BackupVAppInfo() {
    static_cast<void>(cuLogEvent(eventTo::server, session_.get(), 14324, group_.organization(),
                                 group_.datacenter(), group_.name(), u"Incremental Forever",
                                 session_->attr.names.node()));
    tellStep(2099);
    if (VmIsEncryptionEnabled(*session_)) return rc::enciphered;
    if (const Rc rc = VmStartAPISession(session_, api_); rc.failed()) return rc;
    if (const Rc rc = addOrUpdateVappFilespace(); rc.failed()) return rc;
    if (const Rc rc = createVAppTopLevelObjects(); rc.failed()) return rc;
    if (const Rc held = group_.EnableMaintenance(); held.failed()) return held;
    return BackupVAppInfoProperties();
}

Rc GroupBackup::addOrUpdateVappFilespace() {
    const std::u16string fs = group_.fileSpace();
    std::vector<vmQueryEntry> found;
    const VmObjectName name{fs, {}, {}};
    if (const Rc rc = api_.queryAll({.type = apiQuery::fileSpaces, .name = name}, found); rc.failed())
        return rc;
    std::erase_if(found, [&](const vmQueryEntry& entry) { return entry.hl != fs; });
    if (found.empty())
        if (const Rc rc = api_.registerFilespace(fs, {}, fileSpaceType); rc.failed()) return rc;
    static_cast<void>(api_.updateFilespace(fs, {.backupStart = true}));
    return {};
}

Rc GroupBackup::GetVAppMC() {
    const PolicySetPtr policy = session_->policy->psqGetPolicySet();
    if (!policy) return rc::systemError;
    std::u16string name = group_.path();
    for (int i = 0; i < 2; ++i) name.replace(name.find(u"::"), 2, u"&&");
    const std::shared_ptr<const ieListAnchor> statements = session_->policy->rules()->statements;
    const ieEntry* const included =
        mxFindOptionEntry(*statements, u"\\\\\\\\" + name, IeKind::vapp, MatchCase::ignore, IeMode::include);
    const Options options = session_->options();
    const bool isIncluded = included && !included->details().mgmtClass.empty();
    const std::u16string& wanted = isIncluded ? included->details().mgmtClass : options->vappMc;
    mgmtClass_ = folded(wanted.empty() ? policy->defaultClassName : wanted);
    const MgmtClass* const found = psqGetMCByName(policy.get(), mgmtClass_);
    if (found && found->backup) return {};
    nlPrintf(9388, mgmtClass_, isIncluded ? "INCLUDE.VAPP" : "VAPPMC");
    return rc::classUnusable;
}

Rc GroupBackup::GetMCOfObj(const VmObjectName& name, std::u16string& mgmtClass) {
    std::vector<vmQueryEntry> found;
    const Rc rc = api_.queryAll({.name = name, .objState = 1}, found);
    if (!found.empty()) mgmtClass = found.front().mgmtClass;
    return rc;
}

Rc GroupBackup::createLeader(const VmObjectName& name, ByteView info, std::uint64_t& leader) {
    if (rebinds_) {
        const Rc rc = api_.inTransaction([&] {
            return api_.updateObject(
                {.name = name, .kind = VmObjectKind::directory, .mgmtClass = mgmtClass_});
        });
        if (rc.failed() && rc != Rc(apiRc::noMatch)) return rc;
    }
    return CreateGroupObject(api_, name, mgmtClass_, info, leader);
}

Rc GroupBackup::createMember(const VmObjectName& name, ByteView info) {
    std::uint64_t member = 0;
    const Rc rc = createLeader(name, info, member);
    return rc.ok() ? VmCloseAcmGroup(api_, name, member, leader_) : rc;
}

Rc GroupBackup::createVAppTopLevelObjects() {
    const VmObjectName name = leaderName();
    if (const Rc rc = VmDeleteOpenGroups(api_, apiQuery::openGroups, name); rc.failed()) return rc;
    if (const Rc rc = GetVAppMC(); rc.failed()) return rc;
    std::u16string before;
    if (const Rc rc = GetMCOfObj(name, before); rc.failed()) return rc;
    rebinds_ = !before.empty() && folded(before) != mgmtClass_;
    if (const Rc rc = createLeader(name, record(), leader_); rc.failed()) return rc;
    FirstFailure failure;
    for (const VappMachine& member : members_)
        failure.note(createMember(memberName(member, u'\\' + member.name), {}));
    return failure.result();
}

Rc GroupBackup::BackupVAppInfoProperties() {
    const std::string text = group_.CreateXML();
    const ByteView bytes(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
    if (const std::u16string folder = vmWorkingFolder(*session_->options());
        testFlag(TEST_VMBACKUP_SAVE_LOCAL) && psFileCreateDirOK(folder))
        static_cast<void>(writeWholeFile(folder + u'\\' + machineFileName(group_.name()) + u".xml", {bytes}));
    const VmObjectName name{group_.fileSpace(), u'\\' + time_, u'\\' + group_.name() + u".xml"};
    const VmObjectName leader = leaderName();
    return api_.inTransaction([&] {
        Rc rc = api_.openGroup(
            {.step = GroupStep::add, .name = leader, .kind = VmObjectKind::file, .leader = leader_});
        if (rc.ok()) rc = api_.initSendData({.name = name, .mgmtClass = mgmtClass_, .size = bytes.size()});
        if (rc.failed()) return rc;
        rc = api_.sendData(bytes);
        const Rc ended = api_.termSendData();
        return rc.failed() ? rc : ended;
    });
}

// --- End ---

Rc GroupBackup::noteMember(const VappMachine& member) {
    const MachineOutcome& outcome = *member.outcome;
    totalSize_ += outcome.size;
    allFull_ = allFull_ && outcome.isFull;
    if (outcome.result.failed()) return {};
    CVMRefObjInfo info;
    info.setSize(outcome.size);
    info.setIncSize(outcome.sent);
    const Rc rc = createMember(memberName(member, outcome.snapshot), info.record());
    if (rc.ok()) ++completed_;
    return rc;
}

// VERIFYVAPPBB: whether it could come back, before it counts. VERIFYVAPPBE: with each part of its disks.
Rc GroupBackup::verifyForTest() {
    const bool disks = testFlag(TEST_VERIFYVAPPBE);
    if (!disks && !testFlag(TEST_VERIFYVAPPBB)) return {};
    vmVAppDescription description;
    const GroupVersion version{group_.fileSpace(),    group_.name(), vmReadTimeStamp(time_), leader_, true,
                               CVAppObjInfo(record())};
    if (vmVddkVerifyRestoreVApp(api_, version, description).failed()) return rc::groupIncomplete;
    const auto isWhole = [&](const vmVAppVmRecord& machine) {
        BackupContents backup;
        const SnapshotNews news{.isMissing = [](std::uint32_t, std::u16string_view) {}};
        return !machine.date ||
               (vmGetRestoreDetails(api_, machine.name, machine.date, backup, machine.fileSpace).ok() &&
                vmVerifySnapshot(api_, backup, news).ok());
    };
    return !disks || std::ranges::all_of(description.machines, isWhole) ? Rc() : Rc(rc::disksIncomplete);
}

std::vector<std::uint8_t> GroupBackup::record() const {
    CVAppObjInfo info;
    constexpr std::uint8_t full = 2, incremental = 3;
    info.setBackupType(allFull_ ? full : incremental);
    info.setTotalSize(totalSize_);
    static_cast<void>(info.setFirstText(time_));
    static_cast<void>(info.setSecondText(group_.path()));
    info.setVmCount(static_cast<std::uint16_t>(members_.size()));
    info.setVmBackedUpCount(static_cast<std::uint16_t>(completed_));
    const ByteView bytes = info.record();
    return {bytes.begin(), bytes.end()};
}

Rc GroupBackup::updateAndCloseVApp() {
    const VmObjectName name = leaderName();
    if (const Rc rc = CloseGroup(api_, name, leader_); rc.failed()) return rc;
    leader_ = 0;
    const std::vector<std::uint8_t> info = record();
    // What is told of it beside; the backup counts without that.
    static_cast<void>(api_.inTransaction(
        [&] { return api_.updateObject({.name = name, .kind = VmObjectKind::directory, .objInfo = info}); }));
    const vmAPISendData::FilespaceUpdate done{.backupComplete = true,
                                              .setEntity = true,
                                              .entityName = group_.name(),
                                              .entityType = u"VMware vAPP",
                                              .entityInfo = isGroup};
    static_cast<void>(api_.updateFilespace(name.fs, done));
    return {};
}

Rc GroupBackup::PerformVAppCompletion() {
    FirstFailure failure;
    for (const VappMachine& member : members_) failure.note(noteMember(member));
    // The last good one stays.
    Rc rc = completed_ == 0 ? failure.result() : verifyForTest();
    if (completed_ != 0 && rc.ok()) rc = updateAndCloseVApp();
    if (completed_ == 0 && rc.ok()) rc = rc::vmBackupFailed;
    if (group_.DisableMaintenance().failed()) nlPrintf(2246, group_.name());
    SessionObject* const session = session_.get();
    const std::u16string &organization = group_.organization(), &datacenter = group_.datacenter(),
                         &name = group_.name();
    if (rc.failed()) {
        static_cast<void>(cuLogEvent(eventTo::server | eventTo::machineLog, session, 14293, name, datacenter,
                                     organization));
        return rc;
    }
    const bool isWhole = completed_ == members_.size();
    static_cast<void>(cuLogEvent(eventTo::server, session,
                                 isWhole ? MessageNumber(14289) : MessageNumber(14305), name, datacenter,
                                 organization, allFull_ ? "Full" : "Incremental", session->attr.names.node(),
                                 session->attr.names.asNode(), completed_, members_.size()));
    if (isWhole)
        tellStep(2198, name, datacenter, organization, completed_, members_.size());
    else
        nlPrintf(2228, name, datacenter, organization, completed_, members_.size());
    return rc;
}

}  // namespace zar
