#include "sysstate/state_backup.h"

#include <algorithm>

#include "backup/groups/group_files.h"
#include "base/codes.h"
#include "base/files/private_files.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "filespace/client_corr_table.h"
#include "filespace/registration.h"
#include "filespace/server_corr_table.h"
#include "options/policy/policy_binding.h"
#include "options/statements/include_exclude.h"
#include "options/statements/object_kinds.h"
#include "options/statements/statement_matching.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "system/paths/file_removal.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

Rc registerFileSpace(SessionObject& session, fileSpec_t& leader) {
    ClientCorrTable clientTable;
    ServerCorrTable serverTable;
    if (const Rc rc = serverTable.ctGetTable(session); rc.failed()) return rc;
    return fsPrepareFilespace(session, clientTable, serverTable, leader);
}

// By BACKUPREGISTRY NO, by EXCLUDE.SYSTEMOBJECT, or by EXCLUDE.SYSTEMSERVICE with its keyword. Who names
// objects wants them.
bool isLeftOut(const SystemObject& object, const clientOptions& options) {
    return (object.code == systemObject::registry && !options.backupRegistry) ||
           mxIsSysObjExcluded(*statementsOf(options), object.code) ||
           clmIsSysServiceIncluded(object.keyword, options).failed();
}

}  // namespace

SystemStateBackup::SystemStateBackup(std::shared_ptr<SessionObject> session) : session_(std::move(session)) {}

SystemStateBackup::~SystemStateBackup() {
    static_cast<void>(finish(rc::abortedByUser));
}

Rc SystemStateBackup::begin(baSpec& request, const std::vector<std::u16string>& keywords) {
    if (!session_->attr.names.asNode().empty()) return rc::notForProxy;  // it is this machine's
    const std::vector<SystemObject> objects = systemObjects();
    for (const std::u16string& keyword : keywords)
        if (std::ranges::none_of(objects,
                                 [&](const auto& one) { return StriCmp(one.keyword, keyword) == 0; }))
            return rc::notFound;
    if (const Rc rc = psCreatePrivateDir(systemStateStaging()); rc.failed()) return rc;
    leader_ = systemStateLeader(psGetSystemStateFsName());
    begun_ = dateGetCurrent();
    setSystemStateFacts(attrib_, begun_, true);
    for (const SystemObject& object : objects) {
        if (keywords.empty() && isLeftOut(object, *session_->options())) continue;
        Part& part = *parts_.emplace_back(std::make_unique<Part>(object));
        part.isWanted = keywords.empty() || std::ranges::any_of(keywords, [&](const auto& keyword) {
                            return StriCmp(object.keyword, keyword) == 0;
                        });
        if (!part.isWanted) continue;
        part.rc = object.prepare(part.job);
        if (part.rc.ok()) part.rc = object.scan(part.job);
    }
    ObjEnumRequest own;
    if (const Rc rc = openGroups(own); rc.failed()) return rc;

    figures_ = own.figures;
    own.sent = [lostNothing = lostNothing_](txnConCtx&, funcSpecInfo& funcSpec) {
        *lostNothing = funcSpec.failCount == 0;
        return Rc();
    };
    return requestOfComponents(u"C:\\", std::move(own), request);
}

Rc SystemStateBackup::openGroups(ObjEnumRequest& own) {
    const SessionLock lock(*session_);
    // The connection may be lost since the machine was looked at.
    if (const Rc rc = SessionKeeper(session_).ping(); rc.failed()) return rc;
    if (const Rc rc = registerFileSpace(*session_, leader_); rc.failed()) return rc;
    own.fsName = leader_.fs.view();
    own.fsID = leader_.fsID;
    pbFileBind(*session_->policy->rules(), own.fsName, attrib_, OperationKind::group, systemObject::group);

    std::vector<SystemStateVersion> former;
    std::vector<SystemStateObject> formerObjects;
    if (const Rc rc = findSystemState(*session_, leader_, former); rc.failed()) return rc;
    if (!former.empty())
        if (const Rc rc = findSystemStateObjects(*session_, leader_, former.front(), formerObjects);
            rc.failed())
            return rc;
    if (const Rc rc = baCreateGroupLeader(*session_, {.spec = leader_, .attrib = attrib_}, group_);
        rc.failed())
        return rc;
    fileSpec_t bootable = bootableLeader(own.fsName);
    bootable.fsID = leader_.fsID;
    std::uint64_t parent = 0;
    if (const Rc rc =
            baCreateGroupLeader(*session_, {.spec = bootable, .attrib = attrib_, .parent = group_}, parent);
        rc.failed())
        return rc;
    const SystemStateBackupMethod method = session_->options()->systemStateBackupMethod;
    for (const std::unique_ptr<Part>& part : parts_) {
        const std::u16string& keyword = part->object.keyword;
        const auto before = std::ranges::find(formerObjects, keyword, &SystemStateObject::keyword);
        const bool wasThere = before != formerObjects.end();
        objEnum component{.writerName = u"System State",
                          .componentName = keyword,
                          .mgmtClass = attrib_.mcNum,
                          .copyGroup = attrib_.cgNum,
                          .fileList = part->job.files,
                          .excludeList = part->job.without,
                          .continueOnError = true};
        if (wasThere && part->isWanted && part->rc.ok() && !part->job.gone.empty()) {
            part->rc = checkLost(*session_, component, own.fsID, before->id, part->job.gone, part->lost);
            if (!part->lost.empty() && component.fileList.empty()) part->rc = rc::notFound;
        }
        if (part->rc.failed() || !part->isWanted) {
            // Better as it was then than not at all.
            if (!wasThere) continue;
            if (const Rc rc = baAssignMembersToGroup(*session_, groupType::peer, parent, {&before->id, 1});
                rc.failed())
                return rc;
            takesOverAll_ = takesOverAll_ && former.front().isComplete;
            (void)listGroupFiles(*session_, own.fsID, before->id,
                                 [&](const std::u16string&, const BackupObject& object) {
                                     takenOver_ += object.attrib.fileSize;
                                 });
            continue;
        }
        if (part->job.files.empty()) continue;
        fileSpec_t leader = systemStateLeader(own.fsName, keyword);
        leader.fsID = leader_.fsID;
        attrib_t attrib = attrib_;
        if (const SystemObjectJob& job = part->job; !job.database.empty()) {
            if (!job.token.empty()) setDatabaseToken(attrib, job.token);
            component.systemObject = part->object.code;
            component.fileKind = [files = job.database](const std::u16string& path) {
                const auto its = std::ranges::find(files, path, &ServiceDatabaseFile::path);
                return its == files.end() ? std::uint8_t{0} : its->kind;
            };
        }
        if (const Rc rc = baCreateGroupLeader(*session_, {.spec = leader, .attrib = attrib, .parent = parent},
                                              component.groupId);
            rc.failed())
            return rc;
        component.parentGroupId = parent;
        component.allOrNothing = method == SystemStateBackupMethod::opportunistic;
        if (wasThere && method != SystemStateBackupMethod::full) {
            component.serverGroupId = before->id;
            component.serverGroupDate = former.front().begun;
        }
        own.components.push_back(std::move(component));
        sent_.push_back(part.get());
    }
    return {};
}

Rc SystemStateBackup::close() {
    const bool isRead = std::ranges::all_of(parts_, [](const auto& part) { return part->rc.ok(); });
    setSystemStateFacts(attrib_, begun_, isRead && takesOverAll_ && !isMixture_ && *lostNothing_);
    attrib_.fileSize = takenOver_;
    for (std::size_t i = 0; i < std::min(sent_.size(), figures_->size()); ++i) {
        sent_[i]->figures = (*figures_)[i];
        attrib_.fileSize += (*figures_)[i].bytes;
    }
    const GroupLeader leader{.spec = leader_, .attrib = attrib_};
    Rc rc = baCloseGroupLeader(*session_, leader, group_);
    if (rc.ok()) group_ = 0;
    return rc.ok() ? baUpdateGroupLeader(*session_, leader) : rc;
}

Rc SystemStateBackup::finish(Rc result) {
    FirstFailure failure;
    if (group_ != 0) {
        const SessionLock lock(*session_);
        // A walk that did not come to its end has not seen everything.
        const bool isWhole = figures_ && figures_->size() == sent_.size() && result != rc::abortedByUser &&
                             !isCommFailure(result);
        if (isWhole) failure.note(close());
        // Services may remove their logs then.
        if (group_ == 0 && result.ok() && *lostNothing_)
            for (Part* const part : sent_) part->job.isStored = true;
        if (group_ != 0) static_cast<void>(GroupRecoveryProcess(*session_, group_));
        group_ = 0;
    }
    for (const std::unique_ptr<Part>& part : parts_) failure.note(part->object.cleanUp(part->job));
    if (!parts_.empty()) failure.note(psFileRemoveDirEx(systemStateStaging()));
    return failure.result();
}

}  // namespace zar
