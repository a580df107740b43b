// The verbs that change what a node has backed up: objects come, go and get other names,
// and groups of them.
#include <optional>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "storage/verbs/change_run.h"
#include "storage/verbs/inserted_versions.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// --- Inserts ---

// Differences are of no use without the version that they are made to: the client then sends the
// whole file.
std::uint16_t tieToBase(ChangeRun& run, NewVersion& version) {
    if (version.name.type != ObjType::delta || version.group) return 0;
    std::uint64_t base = 0;
    const Rc rc = run.objects.findBase(version.name, version.extras.recognitionToken, base);
    if (rc == rc::notFound) return abortReason::noSuchBase;
    version.group = Membership{groupType::delta, base};
    version.extras.recognitionToken.clear();
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t insert(ChangeRun& run, NewVersion& version) {
    if (const std::uint16_t refused = tieToBase(run, version)) return refused;
    const bool leads = (run.group.action == GroupAction::begin && run.leader == 0) ||
                       (run.group.action == GroupAction::close && version.name.type == ObjType::groupLeader);
    const bool waits = run.group.action == GroupAction::open;
    if (leads)
        version.leadsGroup = run.group.type;
    else if (run.group.action == GroupAction::begin)
        version.group = Membership{run.group.type, run.leader};
    else if (run.group.action == GroupAction::add)
        version.group = Membership{run.group.type, run.group.leader};

    // A member goes with its leader: without one it would stay for ever.
    if (version.group && version.group->leader != run.leader)
        if (const Rc rc = run.objects.checkOwned(version.group->leader, run.context.node); rc.failed())
            return rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);

    std::uint64_t id = 0;
    if (const Rc rc = run.objects.insert(version, id); rc.failed()) return abortReason::of(rc);
    if (waits) run.group.waiting.push_back(id);
    if (!leads) return 0;
    run.leader = id;
    if (run.group.action == GroupAction::close) run.group.action = {};
    const Rc rc =
        run.objects.addMembers(id, run.group.type, std::exchange(run.group.waiting, {}), run.context.node);
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t backIns(ChangeRun& run, const verb::BackIns& verb) {
    NewVersion version = versionOf(verb, run.stream);
    const std::uint16_t refused = placeByNumber(run, verb, version);
    return refused ? refused : insert(run, version);
}

std::uint16_t backInsEnhanced(ChangeRun& run, const verb::BackInsEnhanced& verb) {
    NewVersion version = versionOf(verb, run.stream);
    version.extras.recognitionToken = copied(verb.recogToken);
    version.extras.clientHeader = copied(verb.clientDataHdr);
    const std::uint16_t refused = placeByNumber(run, verb, version);
    return refused ? refused : insert(run, version);
}

std::uint16_t backInsNorm(ChangeRun& run, const verb::BackInsNorm& verb) {
    NewVersion version = versionOf(verb, run.stream);
    const std::uint16_t refused = placeByName(run, verb, version);
    return refused ? refused : insert(run, version);
}

std::uint16_t backInsNormEnhanced(ChangeRun& run, const verb::BackInsNormEnhanced& verb) {
    NewVersion version = versionOf(verb, run.stream);
    version.extras.recognitionToken = copied(verb.recogToken);
    version.extras.clientHeader = copied(verb.clientDataHdr);
    if (const std::uint16_t refused = keepObjectKey(run, verb.clientEncrKey, version)) return refused;
    if (verb.groupObjId != 0) version.group = Membership{verb.groupType, verb.groupObjId};
    const std::uint16_t refused = placeByName(run, verb, version);
    return refused ? refused : insert(run, version);
}

// --- Other changes to objects ---

template <class Verb>
ObjectKey nameOf(const Verb& verb) {
    return {verb.fsID, verb.objType, verb.hl.wire(), verb.ll.wire()};
}

std::uint16_t backDel(ChangeRun& run, const verb::BackDel& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    const Rc rc = run.objects.expire(nameOf(verb));
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t backUpd(ChangeRun& run, const verb::BackUpd& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    std::optional<ByteView> owner, info;
    if (verb.actionVector & 1) owner = verb.owner.wire();
    if (verb.actionVector & 2) info = verb.objInfo;
    const Rc rc = run.objects.update(nameOf(verb), owner, info);
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t backRebind(ChangeRun& run, const verb::BackRebind& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    const Rc rc = run.objects.rebind(nameOf(verb), verb.newMgmtClass);
    return rc.ok() || rc == rc::notFound ? 0 : abortReason::of(rc);
}

std::uint16_t backRename(ChangeRun& run, const verb::BackRename& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    const Rc rc = run.objects.rename(nameOf(verb), verb.newhl.wire(), verb.newll.wire(), false);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::duplicateObject : abortReason::of(rc);
}

std::uint16_t backRenameEnhanced(ChangeRun& run, const verb::BackRenameEnhanced& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    const bool merge = verb.merge != 0 || verb.forceMerge != 0;
    const Rc rc = run.objects.rename(nameOf(verb), verb.newhl.wire(), verb.newll.wire(), merge);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::duplicateObject : abortReason::of(rc);
}

std::uint16_t objectDel(ChangeRun& run, const verb::ObjectDel& verb) {
    if (!run.context.settings.backupDelete && !run.objects.isOpenLeader(verb.versId))
        return abortReason::notServed;
    const Rc rc = run.objects.remove(verb.versId, run.context.node);
    return rc.ok() ? 0 : rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);
}

std::uint16_t groupHandler(ChangeRun& run, const verb::GroupHandler& verb) {
    std::vector<std::uint64_t> members(verb.objList.size());
    for (std::size_t i = 0; i < members.size(); ++i) members[i] = verb.objList[i];
    Rc rc;
    switch (verb.action) {
        case GroupAction::begin:
        case GroupAction::open:
        case GroupAction::add:
            run.group = {verb.action, verb.groupType, verb.leaderId, {}};
            break;
        case GroupAction::close:
            run.group.action = verb.action;
            break;
        case GroupAction::assignTo:
            rc = run.objects.addMembers(verb.leaderId, verb.groupType, members, run.context.node);
            break;
        case GroupAction::remove:
            rc = run.objects.removeMembers(verb.leaderId, members, run.context.node);
            break;
        default:
            return abortReason::notServed;
    }
    return rc.ok() ? 0 : rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);
}

constexpr ChangeRow changes[] = {
    {verb::BackIns::code, Data::follows, changeBy<backIns>},
    {verb::BackInsEnhanced::code, Data::follows, changeBy<backInsEnhanced>},
    {verb::BackInsNorm::code, Data::follows, changeBy<backInsNorm>},
    {verb::BackInsNormEnhanced::code, Data::follows, changeBy<backInsNormEnhanced>},
    {verb::BackDel::code, Data::none, changeBy<backDel>},
    {verb::BackUpd::code, Data::none, changeBy<backUpd>},
    {verb::BackRebind::code, Data::none, changeBy<backRebind>},
    {verb::BackRename::code, Data::none, changeBy<backRename>},
    {verb::BackRenameEnhanced::code, Data::none, changeBy<backRenameEnhanced>},
    {verb::ObjectDel::code, Data::goes, changeBy<objectDel>},
    {verb::GroupHandler::code, Data::none, changeBy<groupHandler>},
};

}  // namespace

extern const VerbFamily backupVerbs{.changes = changes};

}  // namespace zar
