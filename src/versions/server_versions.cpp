/*
 * Keeps the server's objects for local versions in step with the repository. A reconcile asks once
 * for each file space and keeps two results: which versions were asked about and found, and the
 * object number of each one found. Deleting a version's object relies on these, so it needs a
 * reconcile first, while registering and updating need only the table of file spaces, which is
 * loaded on first use. Versions of components take their own path throughout, because they hang on
 * the group of their component instead of leading one.
 */
#include "versions/server_versions.h"

#include <algorithm>

#include "backup/groups/group_leaders.h"
#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "base/text/format.h"
#include "options/codes.h"
#include "options/policy/policy_binding.h"
#include "session/session.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

using enum LmProperty;

// "\LOCAL_VERSIONS\ANNA-PC" "\FSSNAPDC_2 20261223185500"; in the group of a component "\stock" "\VSSDC_3".
fileSpec_t objectOf(const CDataContainer& version, const ServerCorrEntry& fileSpace) {
    // For a component the high-level name is the last part of the file space name. Without a
    // backslash rfind gives npos, which substr would answer with an exception, so the position is
    // held to the size and the part is empty.
    const std::u16string& fsName = version.getProperty(LM_BACKUP_OBJNAME);
    fileSpec_t spec =
        version.isOfComponent()
            ? fmNewFileSpec(fsName, fsName.substr(std::min(fsName.rfind(u'\\'), fsName.size())),
                            u"\\" + version.getDcId())
            : fmNewFileSpec(fsName, u"\\LOCAL_VERSIONS\\" + version.getProperty(LM_COMPUTER_NAME),
                            u"\\" + version.versionName());
    // The id and the kind of character set come from the server's entry, so a spec can be built
    // only for a file space that the server already has.
    spec.fsID = fileSpace.fsID;
    spec.space.edit().fsCSType = fileSpace.isUnicode();
    return spec;
}

// As long as a storage system copies it, a version is an open backup.
attrib_t attributesOf(SessionObject& session, const CDataContainer& version) {
    attrib_t attrib;
    // The state set below follows LM_COPY_STATE at the moment of the call. A version registered
    // while its copy is being made is therefore sent as open, and updateLocalAttribs has to send
    // it again afterwards.
    pbBindDefaultMC(*session.policy->rules(), attrib, OperationKind::incremental);
    vssGroupInitializeAttribs(
        attrib, {.backupTime = version.date(),
                 .dest = BackupDest::local,
                 .state = version.has(LM_COPY_STATE, copyStillMade) ? VssGroupInformation::open
                                                                    : VssGroupInformation::updated});
    return attrib;
}

}  // namespace

// Carries the size in the object's name, as two halves of 32 bits. 5 GiB, or 5368709120 bytes, on
// volume "C:" becomes "\1\1073741824\C:". The spec is a copy, so the caller's names stay as they
// are, and only its file space is used.
Rc noteProtectedVolume(SessionObject& session, fileSpec_t fileSpace, const attrib_t& attrib,
                       std::uint64_t group, std::u16string_view volume, std::uint64_t bytes) {
    fileSpace.hl = formatText(u"\\%u\\%u\\%s", static_cast<std::uint32_t>(bytes >> 32),
                              static_cast<std::uint32_t>(bytes), volume);
    fileSpace.ll = capacityObjectName;
    // The call has to put the member's number somewhere, but nobody needs it: the member is
    // reached through its group.
    std::uint64_t member = 0;
    return baCreateGroupLeader(
        session, {.spec = fileSpace, .attrib = attrib, .type = ObjType::localDataCont, .parent = group},
        member);
}

// An address given in the options goes before the name of the storage. isAsked compares this with
// what a version has in LM_OPTION_SERVER, so a change here makes versions registered under the old
// name look like those of another server.
std::u16string ServerVersions::name() const {
    const Options options = session_.options();
    return options->tcpServerAddress.empty() ? options->storage : options->tcpServerAddress;
}

// On a failover server no version counts as mine. So none is asked about, reported as untold or
// deleted there through deleteServerObj.
bool ServerVersions::isMine(const CDataContainer& version) const {
    return version.has(LM_NODENAME, session_.attr.names.authorizingNode()) && !session_.attr.onFailoverServer;
}

// The server can be asked only about a version that has an object number, and only if it is the
// server that the version was registered with.
bool ServerVersions::isAsked(const CDataContainer& version) const {
    return isMine(version) && !version.getProperty(LM_SERVER_OBJECT).empty() &&
           version.has(LM_OPTION_SERVER, name());
}

// The counterpart of isAsked: no object number yet. The server's name isn't compared, since
// nothing has been registered.
bool ServerVersions::isUntold(const CDataContainer& version) const {
    return isMine(version) && version.getProperty(LM_SERVER_OBJECT).empty();
}

Rc ServerVersions::load() {
    if (loaded_) return {};
    const Rc rc = table_.ctGetTable(session_);
    // Only a success is remembered, so after a failure the next call tries again.
    loaded_ = rc.ok();
    return rc;
}

Rc ServerVersions::sbrmReconcileGetObjs(const std::vector<CDataContainer>& versions) {
    // The keys and pointers refer into the caller's vector, which therefore must not change before
    // this returns.
    std::map<std::u16string_view, std::vector<const CDataContainer*>> byFileSpace;
    for (const CDataContainer& version : versions)
        if (isAsked(version)) byFileSpace[version.getProperty(LM_BACKUP_OBJNAME)].push_back(&version);
    if (byFileSpace.empty()) return {};
    if (const Rc rc = load(); rc.failed()) return rc;

    // Collected apart and moved into place at the end. If one query fails, answers_ keeps what it
    // had, and no half answer can make a version look deleted.
    std::vector<ServerAnswer> answers;
    for (const auto& [fileSpace, known] : byFileSpace) {
        ServerAnswer& answer = answers.emplace_back();
        // Noted before the file space is looked up. If that is gone, its versions still count as
        // asked about and not found, which is an answer and not a failure.
        for (const CDataContainer* version : known) answer.asked.insert(version->versionName());
        const ServerCorrEntryPtr entry = table_.ctFindCorrItem(fileSpace);
        if (!entry) continue;  // it has gone, with all that was in it
        fileSpec_t all = objectOf(*known.front(), *entry);
        // One query brings all versions below the same high-level name, instead of one query for
        // each.
        all.ll = u"\\*";
        answer.ofComponent = known.front()->isOfComponent();
        if (answer.ofComponent) {
            if (const Rc rc = askForGroups(all, known, answer); rc.failed()) return rc;
            continue;
        }
        Rc rc = cuBackQryEnh(
            session_, {.spec = all, .objType = ObjType::groupBase, .node = session_.attr.names.node()});
        if (rc.failed()) return rc;
        rc = forEachAnswer(BackupAnswers(session_), [&](const BackupObject& object) {
            // The name comes as "\FSSNAPDC_2 20261223185500" and versionName() has no backslash,
            // so the first character is dropped. For an empty name the start is 0.
            const std::u16string name(object.ll.substr(std::min<std::size_t>(1, object.ll.size())));
            if (!answer.asked.contains(name)) return;  // another installation's on this machine
            answer.there.insert(name);
            answer.newest = std::max(answer.newest, object.record.objId);
            objects_[name] = object.record.objId;
        });
        if (rc.failed()) return rc;
    }
    answers_ = std::move(answers);
    return {};
}

// Those of components are there as long as their groups are, also while these are open.
Rc ServerVersions::askForGroups(fileSpec_t all, const std::vector<const CDataContainer*>& versions,
                                ServerAnswer& answer) {
    // The groups belong to the component's backup and don't bear the versions' names. So all
    // groups of the file space are fetched and compared by number with LM_COMPONENT_GROUP.
    all.hl = u"\\*";
    if (const Rc rc = cuBackQryEnh(session_, {.spec = all,
                                              .objType = ObjType::groupBase,
                                              .node = session_.attr.names.node(),
                                              .objState = ObjState::any});
        rc.failed())
        return rc;
    return forEachAnswer(BackupAnswers(session_), [&](const BackupObject& object) {
        const std::uint64_t id = object.record.objId;
        // Counts every group that comes back, also one that no version here belongs to. In the
        // other query foreign objects are passed over first.
        answer.newest = std::max(answer.newest, id);
        for (const CDataContainer* version : versions) {
            if (numberIn(version->getProperty(LM_COMPONENT_GROUP)) != id) continue;
            answer.there.insert(version->versionName());
            // Several versions can get the same number here: if VSSDC_3 and VSSDC_4 both name
            // group 70, both map to 70. deleteServerObj allows for that.
            objects_[version->versionName()] = id;
        }
    });
}

Rc ServerVersions::sbrmRegister(const CDataContainer& version, std::uint64_t& object) {
    // Stays 0 with a good result when the server doesn't have the file space yet. Callers must
    // take that as "not registered" and not as a number.
    object = 0;
    if (const Rc rc = load(); rc.failed()) return rc;
    const ServerCorrEntryPtr entry = table_.ctFindCorrItem(version.getProperty(LM_BACKUP_OBJNAME));
    if (!entry) return {};
    const attrib_t attrib = attributesOf(session_, version);
    const fileSpec_t spec = objectOf(version, *entry);
    // It joins the group that its component's backup leads, so there is no group of its own to
    // close.
    if (version.isOfComponent())
        return baCreateGroupLeader(session_,
                                   {.spec = spec,
                                    .attrib = attrib,
                                    .type = ObjType::localDataCont,
                                    .parent = numberIn(version.getProperty(LM_COMPONENT_GROUP))},
                                   object);
    // Three steps in this order: open the group, put the volume's size into it, close it. The size
    // needs the group's number as parent. If a step fails the later ones are left out, and the
    // caller gets that failure.
    const GroupLeader leader{.spec = spec, .attrib = attrib};
    Rc rc = baCreateGroupLeader(session_, leader, object);
    if (const std::u16string& volume = version.getProperty(LM_SOURCE_VOLUME); rc.ok() && !volume.empty())
        rc = noteProtectedVolume(session_, spec, attrib, object, volume,
                                 numberIn(version.getProperty(LM_SOURCE_CAPACITY)));
    return rc.ok() ? baCloseGroupLeader(session_, leader, object) : rc;
}

Rc ServerVersions::updateLocalAttribs(const CDataContainer& version, std::uint64_t& object) {
    // The number is the one noted in the repository. It is returned even if the file space is
    // missing and nothing is sent.
    object = numberIn(version.getProperty(LM_SERVER_OBJECT));
    if (const Rc rc = load(); rc.failed()) return rc;
    const ServerCorrEntryPtr entry = table_.ctFindCorrItem(version.getProperty(LM_BACKUP_OBJNAME));
    if (!entry) return {};  // the next reconcile sees to it
    return baUpdateGroupLeader(
        session_, {.spec = objectOf(version, *entry), .attrib = attributesOf(session_, version)});
}

// True also for a version that the server said it doesn't have. Before the first reconcile it is
// false for all.
bool ServerVersions::isAnswered(const CDataContainer& version) const {
    return std::ranges::any_of(answers_, [name = version.versionName()](const ServerAnswer& answer) {
        return answer.asked.contains(name);
    });
}

// Not knowing counts as maybe. It is false for a version that isn't asked about at all, or that an
// answer has shown to be missing.
bool ServerVersions::mayHaveObject(const CDataContainer& version) const {
    return isAsked(version) && (!isAnswered(version) || objects_.contains(version.versionName()));
}

// Numbers from the repository could be those of somebody else's objects by now.
Rc ServerVersions::deleteServerObj(const CDataContainer& version) {
    // Three outcomes: nothing to delete is a success, no answer yet is notOffered, and otherwise
    // the number from the server is used.
    if (!mayHaveObject(version)) return {};
    if (!isAnswered(version)) return rc::notOffered;
    // at() can't throw here: the version is answered and may have an object, so its name is in the
    // map.
    const std::uint64_t object = objects_.at(version.versionName());
    // The folders of one component share a group.
    std::erase_if(objects_, [&](const auto& one) { return one.second == object; });
    // The entries of all versions with this object have been dropped. With VSSDC_3 and VSSDC_4 in
    // group 70, deleting the first leaves nothing to do for the second, and the group isn't
    // deleted twice.
    return deleteObject(object);
}

// Takes the number as it is, without a look at the answers, so the caller answers for its being
// current.
Rc ServerVersions::deleteObject(std::uint64_t number) {
    return GroupRecoveryProcess(session_, number);
}

}  // namespace zar
