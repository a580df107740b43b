/*
 * Turns groups of objects at the server into entries of the restore list. A group is asked for by
 * the id of its leader; its files pass the object choice and go to restObj.list, while leaders
 * among the members are queued and asked in turn. The leader comes from the request, from a query
 * for the newest complete group, or from the request's components. Places are filled through a
 * query that the caller supplies, and image information goes into a record instead of the list.
 */
#include "restore/choosing/group_lists.h"

#include <algorithm>
#include <functional>
#include <unordered_set>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/name_tests.h"
#include "base/text/record_texts.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/selection.h"
#include "restore/image_record.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "system/paths/unc_names.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/group_queries.h"

namespace zar {
namespace {

constexpr std::u16string_view metadataGroup = u"\\VSS_METADATA", stateGroup = u"\\BACKUP_STATE";

// Groups of documents, which are no files of what was backed up.
bool isOfDocuments(const BackupObject& leader) {
    // For the state group the beginning of hl is enough, so leaders below it count too; the
    // metadata group has to match in full, as ll or as hl.
    return leader.ll == metadataGroup || leader.hl == metadataGroup || leader.hl.starts_with(stateGroup);
}

// A query that ran to its end and one without a match both become success; other codes pass
// unchanged.
Rc nothingFoundIsFine(Rc rc) {
    return rc == rc::finished || rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// Holds what the queries of one request share: the object choice and the ids of groups already
// met. It keeps references to restObj, spec and the request among the spec's extras, so these must
// outlive it.
class MemberLists {
public:
    MemberLists(restoreObj& restObj, restoreSpec& spec)
        : restObj_(restObj), spec_(spec), request_(spec.extras.get<GroupRestore>()), choice_(restObj, spec) {}

    using Use = std::function<Rc(BackupObject& object)>;
    // Sends one query and hands the answers to use one at a time. The first failure of use ends
    // the loop and is returned; otherwise the loop runs until no further answer comes.
    Rc each(std::uint64_t leader, ObjType type, const Use& use) {
        const fileSpec_t& source = spec_.srcFileSpec;
        Rc rc = cuBackQryGroups(*restObj_.sessP, {.fsID = source.fsID,
                                                  .leader = leader,
                                                  .objType = type,
                                                  .node = spec_.nodeName,
                                                  .owner = spec_.ownerName,
                                                  .objState = ObjState::any});
        if (rc.failed()) return rc;
        BackupAnswers answers(*restObj_.sessP);
        BackupObject object;
        while ((rc = cuGetBackQryResp(answers, object)).ok())
            if (const Rc used = use(object); used.failed()) return used;
        // A failed query is returned as such. Skipped answers are told of after a good end, and
        // then for the request as a whole, as there is no object to name.
        if (nothingFoundIsFine(rc).failed() || answers.skipped() == 0) return nothingFoundIsFine(rc);
        return choice_.tellRequestFailed(rc::attributesUndecodable);
    }

    // Onto the restore list, when the request wants it. Members may come from several file spaces:
    // `from` is the one that the path begins with, empty for the request's.
    Rc add(BackupObject& object, std::u16string_view from = {}) {
        Rc told;
        std::u16string itsFileSpace;
        // A bar parts the member's file space from its path: "\\PC1\C$|\srv\db" leaves "\\PC1\C$"
        // in itsFileSpace and "\srv\db" in hl.
        if (const std::size_t bar = object.hl.find(u'|'); bar != npos) {
            itsFileSpace = object.hl.substr(0, bar);
            object.hl.erase(0, bar + 1);
            if (!request_.places.empty()) return addToPlace(object, itsFileSpace);
            // Put back without the bar, the name has the form of one that begins with its file
            // space, and the steps below treat both alike.
            object.hl.insert(0, itsFileSpace);
            from = itsFileSpace;
        }
        const std::u16string_view front = std::u16string_view(object.hl).substr(0, from.size());
        // The file space is cut off when hl begins with it. If not, from is emptied, and the entry
        // keeps the file space that entryOf gave it.
        if (!from.empty() && StriCmp(front, from) == 0)
            object.hl.erase(0, from.size());
        else
            from = {};
        // For an object that is turned down, told decides: a failure ends the query, a success
        // goes on with the next member.
        if (!choice_.wants(object, told)) return told;
        // rpBuildVssXmlFileList reads this to see whether its first query was enough.
        spec_.objectsAdded = true;
        restListEntry entry = choice_.entryOf(object);
        if (!from.empty()) entry.fs = from;
        // A file space read from the object's name is mapped to this machine; one handed in by the
        // caller is used as it is. An entry that has a destination already keeps it.
        const std::u16string here = itsFileSpace.empty() ? std::u16string(from) : placeHere(from);
        if (!from.empty() && !entry.hasDestination) entry.destFs = here;
        return restObj_.list.rpAdd(entry);
    }

    // All files of a group, and of those in it, unless another one had them. Servers could be made to lead in
    // a circle.
    Rc addFiles(std::uint64_t top, std::u16string_view onlyName = {}) {
        struct Group {
            std::uint64_t leader;
            std::u16string name;  // the file space that its members come from
        };
        // met_ lasts as long as the object does, so a group that two components share is listed
        // for the first of them and adds nothing for the second.
        if (!met_.insert(top).second) return {};
        std::vector<Group> groups = {{top, {}}};
        // Leaders wait here until the current query is done, so that no new query starts on the
        // session while answers are still being read.
        while (!groups.empty()) {
            // Taken out before the query, because the callback appends to groups and may move its
            // elements.
            const Group group = std::move(groups.back());
            groups.pop_back();
            const Rc rc = each(group.leader, ObjType::groupMember, [&](BackupObject& object) -> Rc {
                // A leader is no file itself and is not listed. Its id goes into met_ when it is
                // queued, not when it is asked, so two groups that hold the same one queue it
                // once.
                if (object.isGroupLeader) {
                    if (!isOfDocuments(object) && met_.insert(object.record.objId).second)
                        groups.push_back({object.record.objId, fileSpaceOfGroup(object.ll)});
                    return {};
                }
                const ObjType type = object.record.objType;  // images are restored as such
                const bool isFile =
                    type == ObjType::file || type == ObjType::delta || type == ObjType::directory;
                // The name is compared with ll, delimiter included, as in "\ntds.dit"; an empty
                // one admits all files.
                const bool meant = onlyName.empty() || StriCmp(object.ll, onlyName) == 0;
                return isFile && meant ? add(object, group.name) : rc::success;
            });
            if (rc.failed()) return rc;
        }
        return {};
    }

    Rc findLeader(std::uint64_t& id);
    Rc addToPlace(BackupObject& object, std::u16string_view fileSpace);

private:
    restoreObj& restObj_;
    restoreSpec& spec_;
    const GroupRestore& request_;
    ObjectChoice choice_;
    std::unordered_set<std::uint64_t> met_;
};

// "\\\\PC1\\C$" is "C:" here, whatever that machine was called.
std::u16string driveOf(std::u16string_view fileSpace) {
    // The letter is the character before the final '$'. Names shorter than three characters or
    // without that '$' come back as they are, so "C:" stays "C:".
    if (fileSpace.size() < 3 || !fileSpace.ends_with(u'$')) return std::u16string(fileSpace);
    return {fileSpace[fileSpace.size() - 2], u':'};
}

// Lists the object below the place that its path lies in, with a destination of its own. An object
// that is left behind, or that lies in no place, is passed over with success, so the query goes
// on.
Rc MemberLists::addToPlace(BackupObject& object, std::u16string_view fileSpace) {
    Rc told;
    if (!choice_.wants(object, told)) return told;
    // Places and exceptions are written with a drive, as "C:\srv\db", so the path needs that form
    // before it can be compared with them.
    const std::u16string path = driveOf(fileSpace) + object.hl + object.ll;
    // Exceptions are tested before the places, so they win even over a place that lies deeper.
    if (std::ranges::any_of(request_.without, [&](const auto& one) { return isWithin(path, one); }))
        return {};
    const RestoredPlace* place = nullptr;
    for (const RestoredPlace& one : request_.places) {
        // The longest from wins: with places for "C:\srv" and "C:\srv\db", a file below
        // "C:\srv\db" goes by the second, whatever their order.
        if (isWithin(path, one.from) && (!place || place->from.size() < one.from.size())) place = &one;
    }
    if (!place) {
        ZAR_TRACE(TR_RESTORE, "'%s' lies in none of the component's places.\n", path);
        return {};
    }
    // What follows from is appended to the new folder. With from "C:\srv\db", to.hl "\new" and
    // to.ll "\db", the path "C:\srv\db\x\a.txt" becomes "\new\db\x\a.txt", which is split at its
    // last delimiter into "\new\db\x" and "\a.txt".
    const std::u16string target =
        place->to.hl.str().append(place->to.ll.view()).append(path, place->from.size(), npos);
    const std::size_t last = target.rfind(u'\\');
    restListEntry entry = choice_.entryOf(object);
    entry.fs = fileSpace;
    entry.destFs = place->to.fs;
    entry.destHl = std::u16string_view(target).substr(0, last);
    entry.destLl = std::u16string_view(target).substr(last);
    spec_.objectsAdded = true;
    return restObj_.list.rpAdd(entry);
}

// The newest complete one of the name, in the request's window.
Rc MemberLists::findLeader(std::uint64_t& id) {
    // A leader that the request gives is used without a query; 0 stands for none.
    id = request_.leader;
    if (id != 0) return {};
    Rc rc = cuBackQryEnh(*restObj_.sessP, {.spec = spec_.srcFileSpec,
                                           .objType = ObjType::groupLeader,
                                           .node = spec_.nodeName,
                                           .owner = spec_.ownerName,
                                           .objState = restObj_.objState,
                                           .pitDate = spec_.pitDate.value_or(dsDate()),
                                           .versionId = spec_.versionId});
    if (rc.failed()) return rc;
    rc = forEachAnswer(BackupAnswers(*restObj_.sessP), [&](const BackupObject& object) {
        const dsDate& date = object.record.insDate;
        // Both ends of the window belong to it, and an end that is not set does not limit.
        const bool inWindow =
            (!spec_.fromDate || date >= *spec_.fromDate) && (!spec_.toDate || date <= *spec_.toDate);
        // The highest object id decides which group is the newest; the date serves for the window
        // alone. Groups that are still open are left out.
        if (object.isGroupLeader && !isOpenGroup(object.hl) && inWindow)
            id = std::max(id, object.record.objId);
    });
    if (rc.failed()) return rc;
    if (id == 0) ZAR_TRACE(TR_GROUPS, "%s is NOT a group leader\n", fmGetFullName(spec_.srcFileSpec));
    return id != 0 ? rc::success : Rc(abortReason::noMatch);
}

// Runs the components through one MemberLists. onlyName gives the one file name that is wanted of
// a component, or an empty text for all its files.
Rc addComponents(restoreObj& restObj, restoreSpec& spec,
                 std::u16string_view (*onlyName)(const VssComponent&)) {
    const GroupRestore request = spec.extras.get<GroupRestore>();
    if (request.components.empty()) return abortReason::noMatch;
    MemberLists lists(restObj, spec);
    for (const VssComponent& component : request.components) {
        // The kind of restore picks the id among the component's groups, and at() throws for a
        // kind beyond them. An id of 0 means there is no such group, and nothing is asked.
        const std::uint64_t leader = component.groups.at(request.kind);
        const std::size_t before = restObj.list.count();
        if (leader != 0)
            if (const Rc rc = lists.addFiles(leader, onlyName(component)); rc.failed()) return rc;
        // addFiles succeeds also when it lists nothing, so the length of the list before and after
        // tells whether the component brought something.
        if (component.tellsWhenEmpty && restObj.list.count() == before) nlPrintf(1997, component.name);
    }
    return {};
}

}  // namespace

std::u16string fileSpaceOfGroup(std::u16string_view group) {
    // Leaves two leading delimiters where there are more, and drops a single one: "\\\PC1\C$"
    // becomes "\\PC1\C$", and "\C:" becomes "C:". The minimum covers a text that is empty or has
    // nothing but delimiters, where the search finds no position.
    const std::size_t delimiters = std::min(group.find_first_not_of(u'\\'), group.size());
    return std::u16string(group.substr(delimiters >= 2 ? delimiters - 2 : delimiters));
}

std::u16string placeHere(std::u16string_view fileSpace) {
    std::u16string local(fileSpace);
    // The result may be ignored because local already holds the name as given. Under the test flag
    // the name is not mapped at all.
    if (!testFlag(TEST_RESTOREORIGMACHINE)) static_cast<void>(psGetLocalUncName(fileSpace, local));
    return local;
}

Rc rpBuildGroupList(restoreObj& restObj, restoreSpec& spec) {
    MemberLists lists(restObj, spec);
    std::uint64_t leader = 0;
    if (const Rc rc = lists.findLeader(leader); rc.failed()) return rc;
    return lists.addFiles(leader);
}

Rc rpBuildVssFileList(restoreObj& restObj, restoreSpec& spec) {
    return addComponents(restObj, spec, [](const VssComponent&) { return std::u16string_view(); });
}

Rc rpBuildVssComponentFileList(restoreObj& restObj, restoreSpec& spec) {
    return addComponents(restObj, spec, [](const VssComponent& component) -> std::u16string_view {
        // The search heeds letter case. A component without NTDS in its name gets an empty text,
        // which lifts the limit.
        return component.name.find(u"NTDS") == component.name.npos ? u"" : u"\\ntds.dit";
    });
}

// Lists what the metadata group holds. A leader in the request is that group itself; otherwise the
// leaders in the first component's group are searched for the one whose ll is the metadata name,
// and without it the result is noMatch.
Rc rpBuildVssXmlFileList(restoreObj& restObj, restoreSpec& spec) {
    const GroupRestore& request = spec.extras.get<GroupRestore>();
    std::uint64_t group = request.leader, metadata = request.leader;
    MemberLists lists(restObj, spec);
    if (group == 0) {
        if (request.components.empty()) return abortReason::noMatch;
        group = request.components.front().groups.at(request.kind);
        const Rc rc = lists.each(group, ObjType::groupLeader, [&](BackupObject& object) {
            if (object.ll == metadataGroup) metadata = object.record.objId;
            return Rc();
        });
        if (rc.failed()) return rc;
        if (metadata == 0) return abortReason::noMatch;
    }
    if (!request.alternateStagingRoot.empty()) {
        // This replaces whatever destination the request had.
        fileSpec_t& destination = spec.destFileSpec.emplace();
        if (const Rc rc = parseBackOperand(request.alternateStagingRoot + u"\\", destination); rc.failed())
            return rc;
        // With an empty ll, rpBuildOneFile leaves the documents their own names; a name left here
        // would be given to all of them.
        destination.ll = {};
    }
    const auto add = [&](BackupObject& object) { return lists.add(object); };
    if (const Rc rc = lists.each(metadata, ObjType::groupList, add); rc.failed()) return rc;
    // Older backups have them among the members.
    return spec.objectsAdded ? rc::success : lists.each(metadata, ObjType::groupMember, add);
}

// Asks for the places one by one and lets addToPlace sort the answers. As that looks through all
// places again, an object found below one place may go to another that lies deeper.
Rc rpBuildPlaceList(restoreObj& restObj, restoreSpec& spec, const AskForPlace& ask) {
    MemberLists lists(restObj, spec);
    for (const RestoredPlace& place : spec.extras.get<GroupRestore>().places) {
        fileSpec_t top;
        const std::u16string_view drive = std::u16string_view(place.from).substr(0, 2);
        // A bare drive gets its delimiter before it is parsed: "C:" becomes "C:\".
        const std::u16string from = place.from.size() == 2 ? place.from + u'\\' : place.from;
        if (const Rc rc = parseBackOperand(from, top); rc.failed()) return rc;
        bool isFile = false;
        const auto add = [&](BackupObject& object) {
            // After the first answer that is no directory, no further question is put for this
            // place.
            isFile |= object.record.objType != ObjType::directory;
            return lists.addToPlace(object, drive);
        };
        const Selection selection({.named = top});
        // Stays noMatch until a question succeeds. One question without a match does no harm, but
        // a place where none succeeds ends the whole list.
        Rc asked = abortReason::noMatch;
        for (const Selection::Question& question : selection.plainQuestions()) {
            if (isFile) break;
            const Rc rc = ask(selection, question, add);
            if (nothingFoundIsFine(rc).failed()) return rc;
            if (rc.ok()) asked = rc;
        }
        if (asked.failed()) return asked;
    }
    return {};
}

Rc GetVSSImageInfo(restoreObj& restObj, const restoreSpec& spec, piImgQueryResp& image) {
    // MemberLists wants a spec that it may change, so it works on a copy and the caller's stays as
    // it is.
    restoreSpec asked = spec;
    const GroupRestore& request = asked.extras.get<GroupRestore>();
    if (request.components.empty()) return abortReason::noMatch;
    // Later answers overwrite earlier ones in the record. If no image answers, it stays cleared
    // and the result is still success.
    image = {};
    MemberLists lists(restObj, asked);
    for (const VssComponent& component : request.components) {
        if (!component.hasSubgroups) continue;
        const Rc rc =
            lists.each(component.groups.at(request.kind), ObjType::image, [&](BackupObject& object) -> Rc {
                image.version = 2;
                image.kind = 1;
                const std::u16string mgmtClass =
                    object.attrib.mgmtClass ? object.attrib.mgmtClass->name : u"";
                // The size of objInfo is tested here because the copy below has no bounds check.
                // On failure the record may be filled in part, so it must not be used then.
                if (!putText(image.fsName, spec.srcFileSpec.fs) || !putText(image.hl, object.hl) ||
                    !putText(image.ll, object.ll) || !putText(image.mgmtClass, mgmtClass) ||
                    object.objInfo.size() > sizeof image.objectInfo)
                    return rc::pathTooLong;
                image.objState = static_cast<std::uint8_t>(object.record.objState);
                image.copyGroup = object.attrib.cgNum;
                image.objectId.set(object.record.objId);
                image.mediaClass = object.mediaClass;
                putDate(image.date, object.record.insDate);
                putDate(image.expirationDate, object.record.expDate);
                image.objectInfoLength = static_cast<std::uint16_t>(object.objInfo.size());
                std::ranges::copy(object.objInfo, image.objectInfo);
                image.firstSize.set(object.attrib.fileSize);
                image.value = object.isGroupLeader;
                return {};
            });
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
