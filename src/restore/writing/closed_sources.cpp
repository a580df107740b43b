#include "restore/writing/closed_sources.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/files/long_path.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "object/file_names.h"
#include "platform/files/folder.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "platform/volumes/mounts.h"
#include "restore/choosing/restore_list.h"
#include "restore/choosing/selection.h"
#include "restore/restore_kind.h"
#include "restore/restore_object.h"
#include "restore/writing/former_folders.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

std::u16string folderAbove(const restoreSpec& spec, const std::u16string& path) {
    return path.substr(0, path.rfind(spec.srcFileSpec.space->dirDelimiter));
}

// Whether the folder that is here has the rights of then.
bool isUnchanged(const restoreSpec& spec, const std::u16string& path, const BackupObject& then) {
    fileSpec_t folder = spec.srcFileSpec;
    folder.hl = folderAbove(spec, path);
    folder.ll = path.substr(folder.hl.size());
    attrib_t now;
    return !spec.extras.find<LocalSource>() && fioGetAttrib(folder, now).ok() &&
           !fioHasOtherRights(then.attrib, now);
}

// changed: with other rights than the folder here; older: ... than the last one, which comes back.
enum class Which : std::uint8_t { all, changed, older };
// False when the backup does not know the folder.
bool addFormer(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path, KnownSource& source,
               Which which = Which::all) {
    fileSpec_t stored = spec.srcFileSpec;
    stored.hl = folderAbove(spec, path);
    stored.ll = path.empty() ? u"\\" : path.substr(stored.hl.size());
    const BackupQuery question = questionOf(restObj, spec, stored, ObjType::directory);
    std::vector<BackupObject> versions;
    const auto take = [&](const BackupObject& version) {
        versions.push_back(version);
        return Rc();
    };
    std::size_t unreadable = 0;
    if (kindOf(spec)->query(restObj, spec, question, take, unreadable).failed()) return false;
    const auto last = std::ranges::max_element(
        versions, {}, [](const BackupObject& version) { return version.record.objId; });
    for (const BackupObject& version : versions) {
        if (which == Which::changed && isUnchanged(spec, path, version)) continue;
        if (which == Which::older && !fioHasOtherRights(last->attrib, version.attrib)) continue;
        FolderRights rights;
        Sid owner;
        if (readFormerRights(restObj, spec, path, version, rights).failed() ||
            !GetSecurityDescriptorOwner(rights, &owner))
            return false;
        source.add(uidOf(owner).value_or(0), keepsSomeOut(rights));
    }
    return !versions.empty();
}

// It is the place of a disk that is away: that has a folder of its own there.
bool lacksDisk(const Folder& folder) {
    Machine* const machine = current<Machine>();
    return machine && machine->mounts().isMissing(folder.spelled());
}

// Folders around what is named may have been opened since the backup, and much that was in there be gone. Of
// a list only what is gone is asked for.
bool mayBeFromBefore(const restoreSpec& spec) {
    if (!spec.srcFileSpec.fileListEntry) return true;
    const std::u16string& top = spec.selection->top();
    const std::size_t last = std::min(top.rfind(u'\\'), top.size());
    fileSpec_t named = spec.srcFileSpec;
    named.hl = top.substr(0, last);
    named.ll = top.substr(last);
    return !psFileExists(fmGetFullName(named));
}

// The folder that is named, and not what is in it alone.
bool bringsFolder(const restoreSpec& spec) {
    const Selection& selection = *spec.selection;
    const std::u16string top = selection.top();
    return !selection.hasPatterns() && selection.contents() != Selection::Contents::none && !spec.filesOnly &&
           !selection.kept(top).value_or(u"").empty();
}

const KnownSource& find(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path,
                        bool mayBeFile) {
    const auto [known, isNew] =
        restObj.shared.sources->folders.try_emplace({spec.srcFileSpec.fs.str(), path});
    KnownSource& source = known->second;
    if (!isNew) return source;
    fileSpec_t named = spec.srcFileSpec;
    named.hl = path;
    DWORD error = 0;
    const FolderPtr folder = Folder::open(fmGetPathName(named) + u'\\', Folder::Links::trusted, error);
    if (folder && (path.empty() || !othersMayHaveMade(folder->number()))) {
        const OthersAround around = othersAround(folder->number());
        source = {areSomeKeptOut(folder->number()), {around.owners.begin(), around.owners.end()}, false};
        if (lacksDisk(*folder) && !addFormer(restObj, spec, path, source)) source.isClosed = true;
        return source;
    }
    const bool isKnown = !path.empty() && addFormer(restObj, spec, path, source);
    if (folder) source.add(isKnown ? 0 : folder->facts().stx_uid, areSomeKeptOut(folder->number()));
    if (!folder && !isKnown && !mayBeFile) source.isClosed = true;
    if (!path.empty()) source.add(find(restObj, spec, folderAbove(spec, path), false));
    return source;
}

}  // namespace

std::optional<std::vector<std::uint32_t>> insidersAround(std::u16string_view place) {
    DWORD error = 0;
    const FolderPtr folder = Folder::open(w32AddLongPathPrefix(place.substr(0, place.rfind(u'\\') + 1)),
                                          Folder::Links::trusted, error);
    if (!folder) return std::vector<std::uint32_t>();
    if (!areSomeKeptOut(folder->number())) return std::nullopt;
    const OthersAround around = othersAround(folder->number());
    return std::vector<std::uint32_t>(around.owners.begin(), around.owners.end());
}

std::optional<std::vector<std::uint32_t>> insidersOf(restoreObj& restObj, const restoreSpec& spec) {
    const Selection& selection = *spec.selection;
    std::u16string path = selection.top();
    bool mayBeFile = !selection.hasPatterns();
    // A folder that comes without what is in it has rights of its own.
    if (mayBeFile && selection.contents() == Selection::Contents::none && !path.empty()) {
        path = folderAbove(spec, path);
        mayBeFile = false;
    }
    const bool isFromBefore = mayBeFromBefore(spec);
    const std::lock_guard guard(restObj.shared.sources->mutex);
    // What is in it comes in it, and is as closed as it was.
    KnownSource itself;
    if (bringsFolder(spec)) {
        (void)addFormer(restObj, spec, path, itself, Which::older);
        path = folderAbove(spec, path);
        mayBeFile = false;
    }
    const KnownSource& source = find(restObj, spec, path, mayBeFile);
    if (isFromBefore && !source.isClosed && !source.isAsBefore) {
        KnownSource& known = restObj.shared.sources->folders[{spec.srcFileSpec.fs.str(), path}];
        known.isAsBefore = true;
        for (std::u16string folder = path; !folder.empty() && !known.isClosed;
             folder = folderAbove(spec, folder))
            (void)addFormer(restObj, spec, folder, known, Which::changed);
    }
    itself.add(source);
    return itself.isClosed ? std::optional(itself.owners) : std::nullopt;
}

std::optional<std::vector<std::uint32_t>> insidersOfListed(restoreObj& restObj, const restoreSpec& spec,
                                                           std::size_t first) {
    std::set<std::u16string> folders;
    for (std::size_t i = first; i < restObj.list.count(); ++i)
        if (const restListEntry entry = restObj.list.entry(i); !entry.ignore) folders.emplace(entry.hl);
    std::optional<std::vector<std::uint32_t>> insiders;
    const std::lock_guard guard(restObj.shared.sources->mutex);
    for (const std::u16string& folder : folders) {
        const KnownSource& source = find(restObj, spec, folder, false);
        if (!source.isClosed) continue;
        if (!insiders) insiders = source.owners;
        std::erase_if(*insiders, [&](std::uint32_t who) {
            return std::ranges::find(source.owners, who) == source.owners.end();
        });
    }
    return insiders;
}

void closeInStanding(restoreObj& restObj, const restoreSpec& spec, std::size_t first) {
    const RestoreList& list = restObj.list;
    std::set<std::u16string> coming;
    std::map<std::u16string, std::u16string> folders;  // their names at the server, by those here
    std::u16string last;
    for (std::size_t i = first; i < list.count(); ++i) {
        const bool stays = list.isIgnored(i);
        if (stays && !(list.isDirectory(i) && list.isOnlyDated(i))) continue;
        const restListEntry entry = list.entry(i);
        if (stays) {  // it may have the rights of the stored one
            const fileSpec_t folder = getDestFileSpec(entry);
            if (attrib_t now; fioGetAttrib(folder, now).ok() && !fioHasOtherRights(entry.attrib, now))
                coming.insert(fmGetFullName(folder));
            continue;
        }
        if (!list.isDirectory(i) && entry.destHl == last) continue;  // neighbours mostly follow each other
        last = entry.destHl;
        const std::u16string place = fmGetFullName(getDestFileSpec(entry));
        if (list.isDirectory(i)) coming.insert(place);
        folders.try_emplace(place.substr(0, place.rfind(u'\\')), entry.hl);
    }
    const std::lock_guard guard(restObj.shared.sources->mutex);
    for (const auto& [place, stored] : folders) {
        if (coming.contains(place)) continue;
        DWORD error = 0;
        const FolderPtr here =
            Folder::open(w32AddLongPathPrefix(place + u'\\'), Folder::Links::trusted, error);
        const KnownSource* const source = here ? &find(restObj, spec, stored, false) : nullptr;
        if (source && source->isClosed &&
            std::ranges::none_of(othersAround(here->number()).keepers, [&](std::uint32_t who) {
                return isTrusted(who) || std::ranges::find(source->owners, who) != source->owners.end();
            }))
            spec.fileRun->wasClosed(place);
    }
}

}  // namespace zar
