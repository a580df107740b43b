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
    // Only a delta that has no group yet needs a base; one whose verb named a group keeps that.
    if (version.name.type != ObjType::delta || version.group) return 0;
    std::uint64_t base = 0;
    const Rc rc = run.objects.findBase(version.name, version.extras.recognitionToken, base);
    if (rc == rc::notFound) return abortReason::noSuchBase;
    version.group = Membership{groupType::delta, base};
    // The token has served to find the base and is not to be inserted with the delta.
    version.extras.recognitionToken.clear();
    return abortReason::of(rc);
}

// Places the object in the group that groupHandler last set up. After `begin`, the first object
// leads: if A gets number 7, B becomes a member of 7. After `open`, objects are inserted without a
// group and noted, until `close` and an object of type groupLeader bring the leader.
std::uint16_t insert(ChangeRun& run, NewVersion& version) {
    if (const std::uint16_t refused = tieToBase(run, version)) return refused;
    const bool leads = (run.group.action == GroupAction::begin && run.leader == 0) ||
                       (run.group.action == GroupAction::close && version.name.type == ObjType::groupLeader);
    // The leader has no number yet, so the membership can't be written with the object.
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
            return abortReason::ofSearch(rc);

    std::uint64_t id = 0;
    if (const Rc rc = run.objects.insert(version, id); rc.failed()) return abortReason::of(rc);
    if (waits) run.group.waiting.push_back(id);
    if (!leads) return 0;
    // Later objects of a `begin` group find their leader here, and the ownership check above is
    // skipped for it.
    run.leader = id;
    // Ends the group, so that another leader object later in the run doesn't lead it again.
    if (run.group.action == GroupAction::close) run.group.action = {};
    // The exchange empties the list as it hands it over, so no object is added twice. For a
    // `begin` group the list is empty.
    return abortReason::of(
        run.objects.addMembers(id, run.group.type, std::exchange(run.group.waiting, {}), run.context.node));
}

std::uint16_t backIns(ChangeRun& run, const auto& verb) {
    NewVersion version;
    // Only some forms of the verb name a group, and 0 means none. A `begin` or `add` in force
    // replaces the group set here.
    if constexpr (requires { verb.groupObjId; })
        if (verb.groupObjId != 0) version.group = Membership{verb.groupType, verb.groupObjId};
    const std::uint16_t refused = takeVersion(run, verb, Repository::backup, version);
    return refused ? refused : insert(run, version);
}

// --- Other changes to objects ---

ObjectKey nameOf(const auto& verb) {
    // The key names no repository and takes the default, unlike the keys of the archive verbs.
    return {verb.fsID, verb.objType, verb.hl.wire(), verb.ll.wire()};
}

// Works by name through expire(), whereas objectDel removes a single version by its number.
std::uint16_t backDel(ChangeRun& run, const verb::BackDel& verb) {
    const std::uint16_t refused = run.own(verb.fsID);
    return refused ? refused : abortReason::of(run.objects.expire(nameOf(verb)));
}

std::uint16_t backUpd(ChangeRun& run, const verb::BackUpd& verb) {
    // An empty optional stands for a field that stays as it is, which differs from one set to
    // empty bytes. Bit 1 selects the owner, bit 2 the info, and 3 both.
    std::optional<ByteView> owner, info;
    if (verb.actionVector & 1) owner = verb.owner.wire();
    if (verb.actionVector & 2) info = verb.objInfo;
    const std::uint16_t refused = run.own(verb.fsID);
    return refused ? refused : abortReason::of(run.objects.update(nameOf(verb), owner, info));
}

std::uint16_t backRebind(ChangeRun& run, const verb::BackRebind& verb) {
    if (const std::uint16_t refused = run.own(verb.fsID)) return refused;
    const Rc rc = run.objects.rebind(nameOf(verb), verb.newMgmtClass);
    // A name with nothing to rebind counts as done and doesn't fail the transaction.
    return rc == rc::notFound ? 0 : abortReason::of(rc);
}

std::uint16_t backRename(ChangeRun& run, const auto& verb) {
    if (const std::uint16_t refused = run.own(verb.fsID)) return refused;
    bool merge = false;
    // Either flag is enough; a form of the verb without them never merges.
    if constexpr (requires { verb.merge; }) merge = verb.merge != 0 || verb.forceMerge != 0;
    const Rc rc = run.objects.rename(nameOf(verb), verb.newhl.wire(), verb.newll.wire(), merge);
    return rc == rc::alreadyExists ? abortReason::duplicateObject : abortReason::of(rc);
}

std::uint16_t objectDel(ChangeRun& run, const verb::ObjectDel& verb) {
    // A node that may not delete backups can still remove the leader of an open group.
    if (!run.context.settings.backupDelete && !run.objects.isOpenLeader(verb.versId))
        return abortReason::notServed;
    return abortReason::ofSearch(run.objects.remove(verb.versId, run.context.node));
}

// begin, open, add and close only change the state that insert() reads for the objects that
// follow. assignTo and remove act at once on objects already stored.
std::uint16_t groupHandler(ChangeRun& run, const verb::GroupHandler& verb) {
    std::vector<std::uint64_t> members(verb.objList.size());
    for (std::size_t i = 0; i < members.size(); ++i) members[i] = verb.objList[i];
    Rc rc;
    switch (verb.action) {
        case GroupAction::begin:
        case GroupAction::open:
        case GroupAction::add:
            // Replaces the whole state, including the list of waiting objects.
            run.group = {verb.action, verb.groupType, verb.leaderId, {}};
            break;
        case GroupAction::close:
            // Only the action changes: the type and the waiting objects noted since `open` must
            // last until the leader is inserted.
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
    return abortReason::ofSearch(rc);
}

constexpr ChangeRow changes[] = {
    {verb::BackIns::code, Data::follows, changeBy<backIns<verb::BackIns>>},
    {verb::BackInsEnhanced::code, Data::follows, changeBy<backIns<verb::BackInsEnhanced>>},
    {verb::BackInsNorm::code, Data::follows, changeBy<backIns<verb::BackInsNorm>>},
    {verb::BackInsNormEnhanced::code, Data::follows, changeBy<backIns<verb::BackInsNormEnhanced>>},
    {verb::BackDel::code, Data::none, changeBy<backDel>},
    {verb::BackUpd::code, Data::none, changeBy<backUpd>},
    {verb::BackRebind::code, Data::none, changeBy<backRebind>},
    {verb::BackRename::code, Data::none, changeBy<backRename<verb::BackRename>>},
    {verb::BackRenameEnhanced::code, Data::none, changeBy<backRename<verb::BackRenameEnhanced>>},
    {verb::ObjectDel::code, Data::goes, changeBy<objectDel>},
    {verb::GroupHandler::code, Data::none, changeBy<groupHandler>},
};

}  // namespace

// This family has no questions, so only the changes are named and the other member keeps its
// default.
extern const VerbFamily backupVerbs{.changes = changes};

}  // namespace zar
