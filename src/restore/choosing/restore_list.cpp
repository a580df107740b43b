/*
 * Holds the objects that a request found in packed form, marks those that are not to come, and
 * sorts the rest for reading. rpAdd stores each object in a deque and keeps a pointer to it in
 * objects_; order() sorts only the pointers, so stored_ still has the sequence in which objects
 * were added. Objects are sorted out by their ignore mark and not by removal, and each step of
 * order() builds on the marks of the one before. entry() unpacks an object again, with views into
 * texts that live until clear().
 */
#include "restore/choosing/restore_list.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <new>
#include <set>
#include <span>
#include <unordered_map>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filedata/object_names.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/selection.h"
#include "restore/writing/database_logs.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

using Object = RestoreList::Object;
using Objects = std::span<Object*>;
using Place = std::array<std::u16string_view, 3>;

// The views point into the list's texts, and a null destLl stands for the object's own ll.
Place placeOf(const Object& object) {
    const RestoreList::Directory& directory = *object.directory;
    return {directory.destFs, directory.destHl,
            object.destLl ? std::u16string_view(object.destLl) : object.ll};
}

// The newest version of a name comes first. Spellings that differ are different objects where
// the file space says so; there their versions must not mix.
class ByName {
public:
    explicit ByName(const NameOrder& order) : order_(order) {}

    // Gives 0 for versions of one object. hl is compared before ll, so the contents of a folder
    // stand together.
    int names(const Object& a, const Object& b) const {
        if (a.directory->fsID != b.directory->fsID) return a.directory->fsID < b.directory->fsID ? -1 : 1;
        // The list keeps one copy of each directory name.
        const std::u16string_view hlA = a.directory->hl, hlB = b.directory->hl;
        // Different pointers don't prove different names: where case does not count, \Docs and
        // \docs are two copies that compare as equal.
        const int directories = hlA.data() == hlB.data() ? 0 : order_.compare(hlA, hlB);
        if (directories) return directories;
        const int objects = order_.compare(a.ll, b.ll);
        // Within one request equal names are versions of one object. From two requests they are
        // that only if their places are equal too; otherwise both stay, and MakeUnique keeps them
        // apart.
        return objects || a.directory->spec == b.directory->spec ? objects : destinations(a, b);
    }
    bool operator()(const Object* a, const Object* b) const {
        const int order = names(*a, *b);
        if (order) return order < 0;
        return a->versId > b->versId;  // dates come from clocks, numbers only grow
    }

private:
    // Two requests may want one object at two places.
    static int destinations(const Object& a, const Object& b) {
        return placeOf(a) == placeOf(b) ? 0 : placeOf(a) < placeOf(b) ? -1 : 1;
    }

    const NameOrder& order_;
};

bool hasOrder(const Object& entry) {
    return entry.restoreOrder != RestoreOrder{};
}

// As the server reads its volumes. Directories without a place there come before all others.
void SortRestList(Objects entries) {
    // The sort has to be stable: entries with equal restoreOrder keep the order that they had by
    // name, with the newest version first, and MakeUnique relies on such neighbours.
    std::ranges::stable_sort(entries, [](const Object* a, const Object* b) {
        if (a->restoreOrder != b->restoreOrder) return a->restoreOrder < b->restoreOrder;
        return !hasOrder(*a) && a->isDirectory && !b->isDirectory;
    });
}

// Of neighbours with one name the first that is still wanted stays. While nothing is sorted out, one that is
// not has been passed over: the newest version decides, and no older one takes its place.
enum class Unwanted : bool { areOut, decide };
// Equal names must already be neighbours. Take versions 30, 20 and 10 of one name: 30 is kept, the
// others are ignored. If 30 was ignored before, areOut keeps 20 and ignores 10, while decide lets
// 30 count as kept and ignores both others, so nothing of that name comes.
void MakeUnique(Objects entries, const ByName& order, bool directoriesOnly,
                Unwanted unwanted = Unwanted::areOut) {
    const Object* kept = nullptr;
    const Object* previous = nullptr;
    for (Object* entry : entries) {
        // A new name begins a new group, and the entry kept for the last one no longer counts.
        if (previous && order.names(*previous, *entry) != 0) kept = nullptr;
        previous = entry;
        // With directoriesOnly, different versions of a file may all come; a file goes out only if
        // it is the very version that was kept, as when two requests found it.
        if (kept && (!directoriesOnly || entry->isDirectory || entry->versId == kept->versId)) {
            entry->ignore = true;
            // An ignored double must not set the folder's date either.
            entry->onlyDated = false;
        } else if (!kept && (!entry->ignore || unwanted == Unwanted::decide)) {
            kept = entry;
        }
    }
}

// Parents before what they hold.
void DirSortRestList(Objects entries, const ByName& order) {
    // Relies on SortRestList having put the directories without an order in front. Only if the
    // last of the leading directories has none are they sorted by name; otherwise the server's
    // order stands. By name a parent comes first because its hl is the shorter one: \b in \a has
    // the hl \a, and what \b holds has \a\b.
    const auto end = std::ranges::find_if(entries, [](const auto* entry) { return !entry->isDirectory; });
    const Objects directories = entries.first(static_cast<std::size_t>(end - entries.begin()));
    if (directories.size() >= 2 && !hasOrder(*directories.back())) std::ranges::sort(directories, order);
    MakeUnique(entries, order, true);
}

// The catalogue of signatures must be there before the files that it vouches for.
void SysObjSortRestList(Objects entries) {
    // partition returns the second group. Of 10 entries with 3 below CatRoot, others has 7 and
    // count is 3. Each group is then sorted by itself, as one sort over both would mix them again.
    const auto others = std::ranges::partition(entries, [](const auto* entry) {
        return entry->directory->hl.find(u"\\CatRoot\\") != std::u16string_view::npos;
    });
    const std::size_t count = entries.size() - others.size();
    SortRestList(entries.first(count));
    SortRestList(entries.subspan(count));
}

void traceList(const char* step, Objects entries) {
    // Leaves before the loop, which would otherwise walk through a whole long list for nothing.
    if (!traceOn(TR_RESTORE)) return;
    ZAR_TRACE(TR_RESTORE, "\nRestore List After %s 'fs''hl''ll'...\n", step);
    for (const Object* entry : entries) {
        const RestoreOrder& order = entry->restoreOrder;
        ZAR_TRACE(TR_RESTORE, "%s:  ignore '%d''%s%s%s' restoreOrder '%d.%d.%d.%d.%d'\n",
                  entry->isDirectory ? "DIR " : "FILE", entry->ignore, entry->directory->fs,
                  entry->directory->hl, entry->ll, order[0], order[1], order[2], order[3], order[4]);
    }
}

// What has the places of a restore: a folder has its own with all that comes into it.
class PlaceOwners {
public:
    explicit PlaceOwners(bool ignoresCase) : ignoresCase_(ignoresCase) {}

    // False when something else of the store comes there, or to a folder above.
    bool take(const Object& object) {
        const RestoreList::Directory& directory = *object.directory;
        // The way up through the folders is taken once for each Directory. Its result is kept, and
        // a folder that was refused refuses every object in it.
        const auto [known, isNew] = directories_.try_emplace(&directory);
        if (isNew) known->second = takeFolder(directory, directory.hl, directory.destHl);
        if (!known->second) return false;
        const Place to = placeOf(object);
        return owns(directory, std::u16string(to[1]).append(to[2]),
                    std::u16string(directory.hl).append(object.ll));
    }

private:
    // As far as the store's names are those of the place: above, folders of any names may meet.
    bool takeFolder(const RestoreList::Directory& of, std::u16string_view from, std::u16string_view to) {
        // Goes up both paths while their last parts agree, and no further than the destination
        // itself. With the destination \out, \a\src\x goes to \out\src\x: \x and \src agree, then
        // \out is reached with 4 <= 4. So \out\src belongs to \a\src, and \out\src\x to \a\src\x.
        // A later \b\src that is to become \out\src is refused, with all that it holds.
        const std::size_t top = of.spec->destFileSpec ? of.spec->destFileSpec->hl.size() : 0;
        const std::size_t ownFrom = from.rfind(u'\\'), ownTo = to.rfind(u'\\');
        if (to.size() <= top || ownFrom == from.npos || ownTo == to.npos ||
            from.substr(ownFrom) != to.substr(ownTo))
            return true;
        // The upper folders are claimed first, and a folder whose parent is refused claims
        // nothing.
        return takeFolder(of, from.substr(0, ownFrom), to.substr(0, ownTo)) &&
               owns(of, std::u16string(to), std::u16string(from));
    }
    bool owns(const RestoreList::Directory& of, std::u16string place, std::u16string from) {
        // Only the place is folded. The source keeps its spelling, so a.txt and A.TXT of a store
        // that tells them apart are two owners that want one place.
        if (ignoresCase_) StrUpr(place);
        const auto [owner, isNew] = owners_.try_emplace(std::u16string(of.destFs) + place, of.fs, from);
        // The same source may come again, as another version or through another Directory, and
        // still owns its place.
        return isNew || owner->second == std::pair(of.fs, from);
    }

    const bool ignoresCase_;
    // Whether the folder and those above it could be claimed.
    std::unordered_map<const RestoreList::Directory*, bool> directories_;
    // From file space and path of a place to file space and path of the source that has it.
    std::unordered_map<std::u16string, std::pair<std::u16string_view, std::u16string>> owners_;
};

}  // namespace

// A zero date means that the version is still the newest, so it counts as later than every real
// date. Two equal dates give false.
bool endedBefore(const dsDate& one, const dsDate& other) {
    return !one.isZero() && (other.isZero() || one < other);
}

std::int64_t timeBetween(const dsDate& one, const dsDate& other) {
    return std::abs(dateToTime(one) - dateToTime(other));
}

// Marks such as ignore, and also ended and mountWait, are not touched; a caller that swaps
// versions has to see to them itself.
void restListEntry::setVersion(const BackupObject& version) {
    versId = version.record.objId;
    // groupObjId counts as a base only for a delta; for other versions 0 says that the server has
    // all of it.
    baseId = version.record.isDelta() ? version.record.groupObjId : 0;
    restoreOrder = version.record.restoreOrder;
    insDate = version.record.insDate;
    attrib = version.attrib;
    objType = version.record.objType;
    active = version.record.isActive();
}

fileSpec_t getDestFileSpec(const restListEntry& entry) {
    fileSpec_t spec = destinationSpec(*entry.spec, entry.destHl, entry.destLl);
    if (entry.hasDestination) return spec;
    spec.fsID = entry.fsID;
    if (spec.fs == entry.destFs) return spec;
    spec.fs = entry.destFs;  // a member of a group, from another one
    // Volume and drive letter belong to the file space that was replaced, so they are emptied
    // before fmResolveVolume looks at the new one.
    spec.volume = SharedText();
    spec.driveLetter = 0;
    fmResolveVolume(spec);
    return spec;
}

std::u16string_view RestoreList::own(std::u16string_view text) {
    const char16_t* const copy = texts_->pool.copy(text);
    // rpAdd catches this and empties the list. The copy must end in a terminator, since
    // Object::destLl keeps only the pointer.
    if (!copy) throw std::bad_alloc();
    return {copy, text.size()};
}

// Answers come directory by directory.
const RestoreList::Directory& RestoreList::directoryOf(const restListEntry& entry) {
    const auto repeated = [this](std::u16string_view text) { return texts_->table.htLookupOrInsert(text); };
    // This one still views the caller's texts and serves only for the comparison; what is stored
    // has the list's own copies.
    const Directory directory{entry.spec, entry.fsID,   entry.hasDestination, entry.fs,
                              entry.hl,   entry.destFs, entry.destHl};
    // Only the last directory is compared. One that comes back later gets a second record, so two
    // Directory addresses may mean the same folder, though their names share one copy. The deque
    // keeps these addresses valid while it grows.
    if (!directories_.empty() && directories_.back() == directory) return directories_.back();
    return directories_.emplace_back(Directory{entry.spec, entry.fsID, entry.hasDestination,
                                               repeated(entry.fs), repeated(entry.hl), repeated(entry.destFs),
                                               repeated(entry.destHl)});
}

Rc RestoreList::rpAdd(const restListEntry& entry) {
    if (inUse_) return rc::systemError;
    constexpr std::size_t lot = 1 << 16;
    constexpr std::uint64_t leastOfLot = 12 << 20;
    try {
        // Asked once in 65536 objects, beginning with the second lot. 12 << 20 bytes for 65536
        // objects are 192 bytes for each, about what an entry takes.
        if (!empty() && count() % lot == 0 && memoryLeft_() < leastOfLot) throw std::bad_alloc();
        if (!texts_) texts_ = std::make_unique<Texts>();
        const std::span<const std::uint8_t> packed = packer_.pack(entry.attrib);
        auto* const attributes = static_cast<std::uint8_t*>(texts_->pool.take(packed.size()));
        if (!attributes) throw std::bad_alloc();
        std::ranges::copy(packed, attributes);
        // The pointer in objects_ stays good because a deque does not move its elements when it
        // grows at the end. destLl is copied only where it differs from ll, which saves a text for
        // each object that keeps its name.
        objects_.push_back(&stored_.emplace_back(Object{
            .directory = &directoryOf(entry),
            .ll = own(entry.ll),
            .destLl = entry.destLl == entry.ll ? nullptr : own(entry.destLl).data(),
            .attributes = attributes,
            .versId = entry.versId,
            .baseId = entry.baseId,
            .restoreOrder = entry.restoreOrder,
            .insDate = entry.insDate,
            .objType = entry.objType,
            .isDirectory = entry.isDirectory(),
            .active = entry.active,
            .mountWait = entry.mountWait,
            .ignore = entry.ignore,
            .ended = entry.ended,
            .comesAlong = entry.comesAlong,
            .onlyDated = entry.onlyDated,
        }));
        ZAR_TRACE(TR_RESTORE, "MakeRestList: added entry for '%s' '%s' '%s'\n", entry.destFs, entry.destHl,
                  entry.destLl);
    } catch (const std::bad_alloc&) {
        // Nothing is kept of a list that is not whole. Views that entry() gave out before end here
        // too.
        clear();
        return rc::noMemory;
    }
    return {};
}

// The texts are views into the list and end with it. onlyDated is not carried over; isOnlyDated()
// tells it.
restListEntry RestoreList::entry(std::size_t place) const {
    const Object& object = *objects_[place];
    const Directory& directory = *object.directory;
    restListEntry entry;
    entry.spec = directory.spec;
    entry.versId = object.versId;
    entry.baseId = object.baseId;
    entry.restoreOrder = object.restoreOrder;
    entry.insDate = object.insDate;
    entry.attrib = packer_.unpack(object.attributes);
    entry.fsID = directory.fsID;
    entry.fs = directory.fs;
    entry.hl = directory.hl;
    entry.ll = object.ll;
    entry.destFs = directory.destFs;
    entry.destHl = directory.destHl;
    entry.destLl = object.destLl ? std::u16string_view(object.destLl) : object.ll;
    entry.objType = object.objType;
    entry.active = object.active;
    entry.mountWait = object.mountWait;
    entry.hasDestination = directory.hasDestination;
    entry.ignore = object.ignore;
    entry.placeTaken = object.placeTaken;
    entry.ended = object.ended;
    entry.comesAlong = object.comesAlong;
    entry.isStaleLog = object.isStaleLog;
    return entry;
}

void RestoreList::remove(const std::vector<std::size_t>& places) {
    for (const std::size_t place : places) {
        // The object remains in stored_, which ignoreBuried and findTakenPlaces walk through, so
        // it must be marked there as well. Pointers are erased only after the loop, so that the
        // places keep their meaning; each place may be given only once.
        leaveOut(place);
        objects_[place] = nullptr;
    }
    std::erase(objects_, nullptr);
}

void RestoreList::order(const Order& how) {
    if (objects_.empty()) return;
    // The first object's file space decides for the whole list how names compare.
    const NameOrder names(objects_.front()->directory->spec->srcFileSpec);
    const ByName byName(names);
    const Objects objects(objects_);
    const restoreSpec* const first = directories_.front().spec;
    // Directories of more than one spec mean that several requests filled the list, and the same
    // object may be in it twice.
    const bool overlap =
        std::ranges::any_of(directories_, [first](const Directory& each) { return each.spec != first; });
    if (how.latest || how.retrieve || overlap) {
        std::ranges::sort(objects, byName);  // rpSortUnique
        // Uses decide, so that a newest version that is not wanted doesn't bring back an older
        // one. Without latest only folders and repeated versions go out.
        if (!how.latest || !how.keepDuplicates) MakeUnique(objects, byName, !how.latest, Unwanted::decide);
        // Both steps need the marks of MakeUnique: what is not ignored by now is the version that
        // will come.
        if (how.latest) ignoreBuried();
        if (how.latest) markStaleLogs(how.retrieve);
        traceList("rpSortUnique", objects);
    }
    // Places are claimed only now, as an ignored object claims none.
    const bool ignoresCase = first->bringsObjects && placesIgnoreCase(*first);
    const bool mayMeet = overlap || (first->selection && first->selection->placesMayMeet());
    if (ignoresCase || (first->destFileSpec && mayMeet)) findTakenPlaces(ignoresCase);
    if (first->bringsObjects && first->destFileSpec && first->srcFileSpec.fileListEntry)
        findPlacesOfEarlierParts(ignoresCase);
    if (how.systemObjects) {
        SysObjSortRestList(objects);
    } else {
        SortRestList(objects);
        DirSortRestList(objects, byName);
    }
    // MakeUnique sees neighbours only, and the final order may have brought together others than
    // the sort by name did.
    if (!how.keepDuplicates) MakeUnique(objects, byName, true);
    traceList("SortRestList", objects);
}

// Where a file or a link stands, nothing comes back from a folder that had its name before.
void RestoreList::ignoreBuried() {
    using Path = std::pair<std::u16string_view, std::u16string>;  // file space and path
    // Every folder that the list knows, with all above it. After \a\b\c has added \a\b\c, \a\b and
    // \a, \a\b\d adds itself and stops at \a\b, since whatever is above is there already.
    std::set<Path> folders;
    for (const Directory& directory : directories_)
        for (std::u16string_view path = directory.hl; !path.empty(); path = path.substr(0, path.rfind(u'\\')))
            if (!folders.emplace(directory.fs, path).second) break;
    std::map<Path, std::size_t> taken;  // with their places in the list of what is left out
    for (const Object& object : stored_) {
        // Looks for files and links that are still wanted and whose full path is also a folder's.
        if (object.ignore || object.isDirectory) continue;
        const Directory& directory = *object.directory;
        Path path(directory.fs, directory.hl);
        path.second += object.ll;
        if (!folders.contains(path)) continue;
        if (taken.emplace(std::move(path), buried_.size()).second)
            buried_.push_back({directory.fs, directory.hl, object.ll, 0});
    }
    if (taken.empty()) return;
    std::set<std::size_t> holdsFiles;
    // From a directory to the index in buried_ of what stands in its way. The walk begins with the
    // directory itself, so its direct contents are covered too.
    std::map<const Directory*, std::size_t> buried;
    for (const Directory& directory : directories_)
        for (std::u16string_view path = directory.hl; !path.empty(); path = path.substr(0, path.rfind(u'\\')))
            if (const auto found = taken.find({directory.fs, std::u16string(path)}); found != taken.end())
                buried[&directory] = found->second;  // the outermost one
    for (Object& object : stored_) {
        const auto found = buried.find(object.directory);
        if (object.ignore || found == buried.end()) continue;
        object.ignore = true;
        // If \a is a link now, the old \a\x.txt and the folder \a\sub are both ignored and
        // counted, which makes 2. Had there been only \a\sub, the count would go back to 0 below.
        ++buried_[found->second].count;
        if (!object.isDirectory) holdsFiles.insert(found->second);
    }
    // Empty folders are no loss.
    for (std::size_t i = 0; i < buried_.size(); ++i)
        if (!holdsFiles.contains(i)) buried_[i].count = 0;
}

// Of each name the newest version comes: a log may be of an earlier state of its database than that.
void RestoreList::markStaleLogs(bool archived) {
    using Name = std::array<std::u16string_view, 3>;
    // cut takes the log's ending off: an ll of 11 units with an ending of 4 leaves the 7 that name
    // the database.
    const auto nameOf = [](const Object& object, std::size_t cut) {
        return Name{object.directory->fs, object.directory->hl, object.ll.substr(0, object.ll.size() - cut)};
    };
    std::map<Name, std::vector<const Object*>> databases;  // their versions
    // The first pass notes only the names for which there is a log; the second collects the
    // versions of just these.
    for (const auto* object : objects_)
        if (const std::size_t end = endOfLog(object->ll).size()) databases[nameOf(*object, end)];
    if (databases.empty()) return;
    for (const auto* object : objects_)
        if (const auto found = databases.find(nameOf(*object, 0)); found != databases.end())
            found->second.push_back(object);
    for (auto* log : objects_) {
        const std::size_t end = endOfLog(log->ll).size();
        if (end == 0 || log->ignore) continue;
        const auto& versions = databases[nameOf(*log, end)];
        // objects_ is sorted by name with the newest version first, and so is each of these lists.
        // The first that is not ignored is the one that comes; without one there is nothing to
        // measure the log against.
        const auto newest = std::ranges::find(versions, false, &Object::ignore);
        if (newest == versions.end()) continue;
        // What was archived together has about the same date.
        const auto nearest = std::ranges::min_element(
            versions, {}, [&](const auto* version) { return timeBetween(version->insDate, log->insDate); });
        // Archived: with databases of second 1000 and 5000 and a log of 1010, the nearest is 1000,
        // but 5000 comes, so the log is stale. Backed up: a log that was replaced while its
        // database is still the newest ended before it, and is stale too.
        log->isStaleLog = archived ? nearest != newest : endedBefore(log->ended, (*newest)->ended);
    }
}

// Of several objects for one place the first that was asked for gets it, and what is there today before what
// was deleted.
void RestoreList::findTakenPlaces(bool ignoresCase) {
    // Walks stored_ and not objects_, because only there is the order of asking still to be seen
    // after the sort.
    PlaceOwners owners(ignoresCase);
    for (const bool active : {true, false})
        for (Object& object : stored_)
            if (!object.ignore && object.active == active) object.placeTaken = !owners.take(object);
}

void RestoreList::findPlacesOfEarlierParts(bool ignoresCase) {
    const std::hash<std::u16string> hash;
    for (Object& object : stored_) {
        // Objects that come along as logs neither claim a place here nor lose one.
        if (object.ignore || object.placeTaken || object.comesAlong) continue;
        const Place to = placeOf(object);
        std::u16string place = std::u16string(to[0]).append(to[1]).append(to[2]);
        if (ignoresCase) StrUpr(place);
        const RestoreList::Directory& from = *object.directory;
        const std::size_t owner = hash(std::u16string(from.fs).append(from.hl).append(object.ll));
        // The first source to name a place stays its owner through all parts. If \a\x.txt went to
        // \out\x.txt in one part, \b\x.txt finds another owner there in the next and is marked;
        // \a\x.txt itself would not be.
        object.placeTaken = placesOfParts_.try_emplace(hash(place), owner).first->second != owner;
    }
}

// placesOfParts_ is left as it is, since the next part of a file list has to know the places of
// this one. The texts go last, as the other members hold views into them.
void RestoreList::clear() {
    objects_ = {};
    stored_.clear();
    directories_.clear();
    buried_.clear();
    packer_ = {};
    texts_.reset();
}

}  // namespace zar
