/*
 * Keeps each version of an object under file space, hl, ll and id, a summary of each name under
 * the id 0, and for each id a record that leads back to the name. The way from an id runs through
 * the file space's number, so the file spaces have to be open first. insert, update, expire and
 * rename read the versions of a name, save those that change and end in summarize, which rebuilds
 * the summary and leaves one active version at most. What a stop leaves between two writes is
 * settled by recount at the next opening.
 */
#include "vserver/repository/object_database.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/text/text.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::u16string_view prefix = u"::OBJECT::", idPrefix = u"::OBJID::";
constexpr std::uint64_t mostShortIds = 99'999'999;

// Texts that stand in the order of the numbers, whatever their length.
std::u16string textOf(std::uint64_t id) {
    // Short ids have 9 characters and begin with 0, long ones have 21 and begin with 9, so the
    // short ones come first: 5 gives 000000005, and 100000000 gives 900000000000100000000.
    return formatText(id <= mostShortIds ? u"0%08llu" : u"9%020llu", id);
}

// The id 0 belongs to no object and gives the key of the name's summary. Its single "0" sorts
// before the text of any real id, so the summary comes before the versions.
LqKey keyOf(const LqObjectName& name, std::uint64_t id) {
    return lqKey(prefix, {name.fs, name.hl, name.ll, id == 0 ? std::u16string(u"0") : textOf(id)});
}
std::u16string summaryKey(const LqObjectName& name) {
    return keyOf(name, 0).text;
}
LqKey idKey(std::uint64_t id) {
    return lqKey(idPrefix, {textOf(id)});
}

// A pattern of a question, against names as text.
class Matches {
public:
    explicit Matches(const std::u16string& pattern) : pattern_(bytesOf(toUtf8(pattern))) {}
    bool operator()(const std::u16string& name) const {
        // A pattern that matches everything saves the conversion of each name.
        return pattern_.matchesAll() || pattern_.matches(bytesOf(toUtf8(name)));
    }
    bool isExact() const { return pattern_.isExact(); }

private:
    // Marked, so that one character counts as one.
    static std::vector<std::uint8_t> bytesOf(const std::string& text) {
        std::vector<std::uint8_t> bytes(text.begin(), text.end());
        bytes.insert(bytes.end(), std::begin(unicodeMarker), std::end(unicodeMarker));
        return bytes;
    }

    const NamePattern pattern_;
};

// From the first key that a match can have.
std::u16string firstKey(const lqDbObjQueryCriteria& criteria, const Matches& hl, const Matches& ll) {
    // Parts are added from the left as long as they are exact: with a pattern in hl, an exact ll
    // doesn't narrow the walk, and query compares it by itself. The separator at the end keeps
    // file space "a" from taking in "ab".
    std::u16string key = std::u16string(prefix) + criteria.fs + u"::";
    if (hl.isExact()) key += criteria.hl + u"::";
    if (hl.isExact() && ll.isExact()) key += criteria.ll + u"::";
    return key;
}

// What can't be read for a moment is not missing.
bool isUnread(Rc rc) {
    // recount ends with such a code instead of deleting the record in question.
    return rc.failed() && rc != rc::notFound && rc != rc::dbCorrupt;
}

bool isOfGroup(const LqObject& object, std::u16string_view copyGroup) {
    return copyGroup.empty() || object.copyGroup.text == copyGroup;
}

bool isMember(const LqObject& object, const lqDbObjQueryCriteria& criteria) {
    return object.groupId == criteria.group && (criteria.groupType == lqDbObjQueryCriteria::anyGroupType ||
                                                object.groupType == criteria.groupType);
}

bool isInState(const LqObject& object, const lqDbObjQueryCriteria& criteria) {
    // A moment overrides the state asked for. A version inserted at 10:00 and expired at 12:00 is
    // found for 10:00 and 11:59, but no longer for 12:00.
    if (criteria.moment.isZero()) return criteria.state == ObjState::any || object.state == criteria.state;
    return object.inserted <= criteria.moment &&
           (object.state == ObjState::active || criteria.moment < object.expired);
}

// The class that an object is bound to: that of its active version, else of the last one that was active.
std::optional<std::u16string> classOf(const std::vector<LqVersion>& versions) {
    for (const LqVersion& version : versions)
        if (version.object.state == ObjState::active) return version.object.mgmtClass.text;
    if (versions.empty()) return std::nullopt;
    // Versions come in the order of their ids, so the last one is the newest.
    return versions.back().object.mgmtClass.text;
}

}  // namespace

bool LqObjectName::fits() const {
    // The 6 stands for the three separators between the four names, and the id is counted at its
    // longest, so a name that fits now still fits when ids grow. The sum is needed beside the
    // single limits: all three names at their longest would make 2340 characters, more than
    // longestKey.
    constexpr std::size_t longestHigh = 1023, longestLow = 257, longestId = 21;
    return !fs.empty() && fs.size() <= lqDbFilespaceDatabase::longestName && hl.size() <= longestHigh &&
           ll.size() <= longestLow &&
           prefix.size() + fs.size() + hl.size() + ll.size() + 6 + longestId <= LqDatabase::longestKey;
}

// Not symmetrical: only `wanted` may stand for several types, while `type` is that of a stored
// object.
bool matchObjectType(ObjType type, ObjType wanted) {
    constexpr ObjType groups{251};
    if (wanted == ObjType::wildcard) return true;
    if (wanted == ObjType::filesAndDirs) return type == ObjType::file || type == ObjType::directory;
    if (wanted == groups || wanted == ObjType::groupLeader)
        return type == ObjType::groupBase || type == ObjType::groupDiff;
    return type == wanted;
}

lqDbObjectDatabase::lqDbObjectDatabase(std::u16string path, std::u16string node,
                                       lqDbFilespaceDatabase& fileSpaces)
    : LqDatabase({dbid::objects, 3, u"MirrixManager Virtual Server (Objects)"}, std::move(path),
                 std::move(node)),
      fileSpaces_(fileSpaces) {}

// Whoever had the file open may have stopped between the records of one change.
Rc lqDbObjectDatabase::recount() {
    // The order matters. countIds erases ids whose file space has no name, so lost file spaces are
    // adopted before it. summarizeAll then needs the ids that are left to tell which of two places
    // is right.
    if (const Rc rc = adoptFileSpaces(); rc.failed()) return rc;
    if (const Rc rc = countIds(); rc.failed()) return rc;
    return summarizeAll();
}

// Rebuilds both counters from the id records. An id whose object isn't found in its place is only
// collected during the walk and erased after it.
Rc lqDbObjectDatabase::countIds() {
    counters_ = {};
    std::vector<std::u16string> lost;
    const Rc rc =
        walk(idPrefix,
             [&](std::u16string_view key, const lqDbRecordHeader&, const Names& names, ByteView bytes) -> Rc {
                 const bool hasId = !names.empty() && names.front().size() > 1;
                 std::uint64_t id = 0;
                 // The first character marks the short or long form and isn't part of the number:
                 // 000000042 gives 42.
                 for (const char16_t digit : hasId ? names.front().substr(1) : std::u16string())
                     id = id * 10 + (digit - u'0');
                 // Raised before the object is looked for, so that the next insert doesn't take
                 // the id of a lost one.
                 counters_.last = std::max(counters_.last, id);
                 ++counters_.count;
                 LqRecord<NameOfId> record;
                 LqObjectName name;
                 LqObject object;
                 if (!readRecord(bytes, record)) return rc::dbCorrupt;
                 name.hl = record.content.hl.text;
                 name.ll = record.content.ll.text;
                 Rc found = hasId ? fileSpaces_.nameOf(record.content.fsid, name.fs) : rc::notFound;
                 if (found.ok()) found = get(keyOf(name, id).text, object);
                 if (isUnread(found)) return found;
                 if (found.failed()) lost.emplace_back(key);
                 return {};
             });
    if (rc.failed()) return rc;
    for (const std::u16string& key : lost) {
        if (const Rc deleted = erase(key); deleted.failed()) return deleted;
        --counters_.count;
    }
    return {};
}

// Collects during one walk and changes things after it: first the versions in a wrong place are
// erased, then each name gets its summary from what is left. In the other order, a doubled version
// would still be counted.
Rc lqDbObjectDatabase::summarizeAll() {
    std::vector<LqObjectName> objects;
    std::vector<std::u16string> twice;  // of a rename that was stopped
    LqObjectName last;
    const Rc read = walk(
        prefix,
        [&](std::u16string_view key, const lqDbRecordHeader& header, const Names& names,
            ByteView bytes) -> Rc {
            if (names.size() != 4) return rc::dbCorrupt;
            LqObjectName name{names[0], names[1], names[2]};
            LqRecord<LqObject> record;
            NameOfId known;
            if (header.type == LqEntry::object && readRecord(bytes, record)) {
                const Rc found = get(idKey(record.content.id).text, known);
                if (isUnread(found)) return found;
                std::u16string fs;
                if (found.ok()) (void)fileSpaces_.nameOf(known.fsid, fs);
                // The id record decides which place is right. If a rename stopped after the new
                // version was saved, the id still leads to the old name and the new one is erased;
                // if it stopped after the id was written, the old one is.
                if (found.failed() || known.hl.text != name.hl || known.ll.text != name.ll || fs != name.fs)
                    twice.emplace_back(key);
            }
            // A mark from markFileSpaces has the names "0" and "0" and would otherwise pass for an
            // object called that.
            if (header.type == LqEntry::fileSpaceStart) return {};
            // Summaries take part here, too: a name of which nothing else is left gets into the
            // list, and summarize erases its summary.
            if (name.fs != last.fs || name.hl != last.hl || name.ll != last.ll)
                objects.push_back(last = name);
            return {};
        });
    if (read.failed()) return read;
    for (const std::u16string& key : twice)
        if (const Rc deleted = erase(key); deleted.failed()) return deleted;
    for (const LqObjectName& name : objects)
        if (const Rc settled = summarize(name); settled.failed()) return settled;
    return {};
}

// Looks for file spaces that have objects but no entry of their own, and gives them back the
// number that the id record of one of their objects holds.
Rc lqDbObjectDatabase::adoptFileSpaces() {
    std::map<std::u16string, std::uint64_t> unknown;  // and one of their objects
    std::u16string last;
    const Rc rc = walk(
        prefix,
        [&](std::u16string_view, const lqDbRecordHeader& header, const Names& names, ByteView bytes) -> Rc {
            LqRecord<LqObject> record;
            lqDbFSInfo known;
            if (names.size() != 4) return rc::dbCorrupt;
            if (header.type != LqEntry::object || names[0] == last) return {};
            last = names[0];
            const Rc found = fileSpaces_.find(last, known);
            if (found == rc::notFound && readRecord(bytes, record)) unknown.emplace(last, record.content.id);
            return found == rc::notFound ? rc::success : found;
        });
    if (rc.failed()) return rc;
    for (const auto& [name, id] : unknown) {
        NameOfId object;
        std::u16string other;  // a rename that was stopped leaves two names
        // While the number still has a name, the objects found here are what a stopped rename
        // left, and summarizeAll erases them.
        if (get(idKey(id).text, object).failed() || fileSpaces_.nameOf(object.fsid, other).ok()) continue;
        if (const Rc adopted = fileSpaces_.adopt(name, object.fsid); adopted.failed()) return adopted;
    }
    return {};
}

// --- Questions ---

Rc lqDbObjectDatabase::query(const lqDbObjQueryCriteria& criteria, std::u16string& goOn,
                             std::vector<LqVersion>& versions) {
    // Gives at most 500 versions at a time. A success means that there are more, for another call
    // with the same goOn; rc::finished comes with the last portion, which the caller has to take
    // as well.
    constexpr std::size_t together = 500;
    const Matches hl(criteria.hl), ll(criteria.ll);
    const std::u16string first = firstKey(criteria, hl, ll);
    versions.clear();
    bool isMore = false;
    const Rc rc = walk(
        first,
        [&](std::u16string_view key, const lqDbRecordHeader& header, const Names& names,
            ByteView bytes) -> Rc {
            if (header.type != LqEntry::object) return {};
            if (names.size() != 4) return rc::dbCorrupt;
            if (names[0] != criteria.fs || !hl(names[1]) || !ll(names[2])) return {};
            // Checked when one more fitting name turns up, and goOn becomes the key of that very
            // record, so nothing is skipped or given twice. The record itself isn't compared yet,
            // so the next portion may turn out empty.
            if (versions.size() == together) {
                isMore = true;
                goOn = key;
                return rc::finished;
            }
            LqRecord<LqObject> record;
            if (!readRecord(bytes, record)) return rc::dbCorrupt;
            const LqObject& object = record.content;
            // A question for a group's members goes by type and group alone: state, moment and
            // isBoundSo play no part.
            const bool matches =
                matchObjectType(object.type, criteria.type) &&
                (criteria.group != 0
                     ? isMember(object, criteria)
                     : isInState(object, criteria) && (!criteria.isBoundSo || criteria.isBoundSo(object)));
            if (matches) versions.push_back({{names[0], names[1], names[2]}, object});
            return {};
        },
        goOn);
    return rc.failed() || isMore ? rc : rc::finished;
}

Rc lqDbObjectDatabase::find(std::uint64_t id, LqVersion& version) {
    // With 0, keyOf would give the key of a summary instead of an object.
    if (id == 0) return rc::notFound;
    NameOfId name;
    Rc rc = get(idKey(id).text, name);
    if (rc.ok()) rc = fileSpaces_.nameOf(name.fsid, version.name.fs);
    version.name.hl = std::move(name.hl.text);
    version.name.ll = std::move(name.ll.text);
    return rc.ok() ? get(keyOf(version.name, id).text, version.object) : rc;
}

Rc lqDbObjectDatabase::versionsOf(const LqObjectName& name, std::vector<LqVersion>& versions) {
    versions.clear();
    const std::u16string key = summaryKey(name);
    // Without its last "0" the summary's key ends with the separator and is the beginning of all
    // keys of this name. The versions come out by rising ids, which the callers rely on when they
    // take the last one as the newest.
    return walk(
        std::u16string_view(key).substr(0, key.size() - 1),
        [&](std::u16string_view, const lqDbRecordHeader& header, const Names& names, ByteView bytes) -> Rc {
            // A name may contain the separator itself: ll "a::b" also begins with "a::". So the
            // parts are compared one by one.
            const bool isIts = header.type == LqEntry::object && names.size() == 4 && names[0] == name.fs &&
                               names[1] == name.hl && names[2] == name.ll;
            if (!isIts) return {};
            LqRecord<LqObject> record;
            if (!readRecord(bytes, record)) return rc::dbCorrupt;
            versions.push_back({name, std::move(record.content)});
            return {};
        });
}

// --- Changes ---

Rc lqDbObjectDatabase::save(const LqVersion& version) {
    // Overwrites the version with this id or adds it. The summary stays as it was until summarize
    // is called.
    return put(keyOf(version.name, version.object.id), LqEntry::object, version.object);
}

Rc lqDbObjectDatabase::summarize(const LqObjectName& name) {
    std::vector<LqVersion> versions;
    if (const Rc rc = versionsOf(name, versions); rc.failed()) return rc;
    if (versions.empty()) return erase(summaryKey(name));
    lqDbObjVersionInfo all;
    all.versions = static_cast<std::uint16_t>(std::min<std::size_t>(versions.size(), 0xFFFF));
    // From the newest to the oldest: the first active version on the way stays active, and any
    // other one becomes inactive. Of two active versions with the ids 5 and 8, only 8 remains
    // active.
    for (auto version = versions.rbegin(); version != versions.rend(); ++version) {
        LqObject& object = version->object;
        if (object.state == ObjState::active && all.activeId != 0) {  // left by who had the file before
            object.state = ObjState::inactive;
            object.expired = dateGetCurrent();
            if (const Rc rc = save(*version); rc.failed()) return rc;
        }
        if (all.oldestId == 0 || object.id < all.oldestId) {
            all.oldestId = object.id;
            all.oldestInserted = object.inserted;
        }
        if (object.state != ObjState::active) continue;
        all.activeId = object.id;
        all.activeClass.text = object.mgmtClass.text;
    }
    if (all.activeId == 0) all.activeClass.text = versions.back().object.mgmtClass.text;  // the last that was
    return put(keyOf(name, 0), LqEntry::versions, all);
}

Rc lqDbObjectDatabase::insert(const LqObjectName& name, LqObject object, std::uint64_t& id) {
    id = 0;
    lqDbFSInfo fileSpace;
    std::vector<LqVersion> before;
    if (!name.fits()) return rc::nameTooLong;
    if (const Rc rc = fileSpaces_.find(name.fs, fileSpace); rc.failed()) return rc;
    if (const Rc rc = versionsOf(name, before); rc.failed()) return rc;
    // last rises only when both records are written. After a failure the next insert takes the
    // same id and writes over what this one left.
    object.id = counters_.last + 1;
    object.state = ObjState::active;
    object.inserted = dateGetCurrent();
    object.expired = {};
    if (object.groupId != 0) object.groupType = groupType::peer;
    // The id comes first: a stop before the object is saved leaves an id that leads nowhere, and
    // countIds erases it.
    Rc rc = put(idKey(object.id), LqEntry::objectId, NameOfId{fileSpace.fsid, {name.hl}, {name.ll}});
    if (rc.ok()) rc = save({name, object});
    if (rc.failed()) return rc;
    counters_.last = object.id;
    ++counters_.count;
    id = object.id;
    // Asked before the loop below makes the old versions inactive, since classOf looks for the
    // active one. With no earlier versions the new class counts as the old one, and nothing is
    // bound anew.
    const std::u16string classBefore = classOf(before).value_or(object.mgmtClass.text);
    for (LqVersion& version : before) {
        if (version.object.state != ObjState::active) continue;
        version.object.state = ObjState::inactive;
        // The same moment as the insertion of the new version, so that a question for a moment
        // finds neither a gap nor both of them.
        version.object.expired = object.inserted;
        if (rc = save(version); rc.failed()) return rc;
    }
    // A new class applies to the older versions of the same copy group as well; a version without
    // a class leaves their binding alone.
    if (!object.mgmtClass.text.empty() && classBefore != object.mgmtClass.text)
        if (rc = rebind(name, ObjType::wildcard, object.copyGroup.text, object.mgmtClass.text); rc.failed())
            return rc;
    return summarize(name);
}

// `change` must not touch the id, because save builds the key from it. rc::notFound means that the
// name has no versions; versions of which none fits the type and copy group are a success.
Rc lqDbObjectDatabase::update(const LqObjectName& name, ObjType type, std::u16string_view copyGroup,
                              const std::function<void(LqObject&)>& change) {
    std::vector<LqVersion> versions;
    if (const Rc rc = versionsOf(name, versions); rc.failed()) return rc;
    if (versions.empty()) return rc::notFound;
    for (LqVersion& version : versions) {
        if (!matchObjectType(version.object.type, type) || !isOfGroup(version.object, copyGroup)) continue;
        change(version.object);
        if (const Rc rc = save(version); rc.failed()) return rc;
    }
    return summarize(name);
}

// Groups may lead to each other: each leader is followed once.
Rc lqDbObjectDatabase::withGroup(const LqVersion& leader, Seen& seen,
                                 const std::function<Rc(const LqVersion&)>& take) {
    if (!seen.insert(leader.object.id).second) return {};
    // The leader is taken before its members, and one that leads nothing ends here.
    if (const Rc rc = take(leader); rc.failed() || leader.object.leads == 0) return rc;
    lqDbObjQueryCriteria members;
    members.fs = leader.name.fs;
    members.group = leader.object.id;
    // All members are collected before the first is taken, because `take` may write to the records
    // that query walks through.
    std::vector<LqVersion> all, some;
    Rc rc;
    // The portion that comes with rc::finished is added, too, before the condition ends the loop.
    for (std::u16string goOn; rc.ok(); all.insert(all.end(), some.begin(), some.end()))
        rc = query(members, goOn, some);
    if (rc != rc::finished) return rc;
    for (const LqVersion& member : all)
        if (const Rc taken = withGroup(member, seen, take); taken.failed()) return taken;
    return {};
}

Rc lqDbObjectDatabase::rebind(const LqObjectName& name, ObjType type, std::u16string_view copyGroup,
                              std::u16string_view mgmtClass) {
    std::vector<LqVersion> versions;
    if (const Rc rc = versionsOf(name, versions); rc.failed()) return rc;
    if (versions.empty()) return rc::notFound;
    // Shared by all versions of the name, so a member that is reached in two ways is changed once.
    Seen seen;
    for (const LqVersion& version : versions) {
        if (!matchObjectType(version.object.type, type) || !isOfGroup(version.object, copyGroup)) continue;
        const Rc rc = withGroup(version, seen, [&](const LqVersion& bound) -> Rc {
            // Nothing is written for a version that has the class already, but its members are
            // still followed.
            if (bound.object.mgmtClass.text == mgmtClass) return {};
            LqVersion changed = bound;
            changed.object.mgmtClass.text = mgmtClass;
            const Rc saved = save(changed);
            // A member can have a name of its own, so the summary to renew is that of the member.
            return saved.ok() ? summarize(changed.name) : saved;
        });
        if (rc.failed()) return rc;
    }
    return {};
}

Rc lqDbObjectDatabase::expire(const LqObjectName& name, ObjType type, std::u16string_view copyGroup) {
    std::vector<LqVersion> versions;
    if (const Rc rc = versionsOf(name, versions); rc.failed()) return rc;
    if (versions.empty()) return rc::notFound;
    const auto active = std::ranges::find(versions, ObjState::active,
                                          [](const LqVersion& version) { return version.object.state; });
    // Nothing active means that the work is done already, a success. An active version of another
    // type or copy group is rc::notFound instead.
    if (active == versions.end()) return {};
    if (!matchObjectType(active->object.type, type) || !isOfGroup(active->object, copyGroup))
        return rc::notFound;
    active->object.state = ObjState::inactive;
    active->object.expired = dateGetCurrent();
    const Rc rc = save(*active);
    return rc.ok() ? summarize(name) : rc;
}

Rc lqDbObjectDatabase::removeVersion(const LqVersion& version, Promote promote) {
    const LqObject& object = version.object;
    // The object goes before its id: a stop in between leaves an id without an object, which
    // countIds erases.
    Rc rc = erase(keyOf(version.name, object.id).text);
    if (rc.ok()) rc = erase(idKey(object.id).text);
    if (rc.failed()) return rc;
    --counters_.count;
    if (object.state == ObjState::active && promote == Promote::yes) {
        // The newest version left becomes active again. Of the ids 3, 5 and 8 with 8 active,
        // removing 8 makes 5 active; removing 3 or 5 promotes nothing.
        std::vector<LqVersion> rest;
        if (rc = versionsOf(version.name, rest); rc.failed()) return rc;
        if (!rest.empty()) {
            rest.back().object.state = ObjState::active;
            rest.back().object.expired = {};
            if (rc = save(rest.back()); rc.failed()) return rc;
        }
    }
    return summarize(version.name);
}

Rc lqDbObjectDatabase::remove(std::uint64_t id) {
    LqVersion version;
    if (const Rc rc = find(id, version); rc.failed()) return rc;
    Seen seen;
    // The whole group is gathered before the first removal, so the search doesn't run over records
    // that are disappearing.
    std::vector<LqVersion> group;
    const auto collect = [&](const LqVersion& each) -> Rc {
        group.push_back(each);
        return {};
    };
    if (const Rc rc = withGroup(version, seen, collect); rc.failed()) return rc;
    for (const LqVersion& each : group) {
        LqVersion now;  // the one before may have made it active
        // removeVersion promotes only after an active version. With the state from the start,
        // removing one that was promoted meanwhile would leave its name without an active version.
        if (const Rc rc = find(each.object.id, now); rc.failed()) return rc;
        if (const Rc rc = removeVersion(now, Promote::yes); rc.failed()) return rc;
    }
    return {};
}

Rc lqDbObjectDatabase::rename(const LqObjectName& from, const LqObjectName& to) {
    const auto isActive = [](const LqVersion& version) { return version.object.state == ObjState::active; };
    if (!to.fits()) return rc::nameTooLong;
    std::vector<LqVersion> moved, there;
    if (const Rc rc = versionsOf(from, moved); rc.failed()) return rc;
    if (moved.empty()) return rc::notFound;
    if (from.hl == to.hl && from.ll == to.ll) return {};
    if (const Rc rc = versionsOf(to, there); rc.failed()) return rc;
    lqDbFSInfo fileSpace;
    if (const Rc rc = fileSpaces_.find(to.fs, fileSpace); rc.failed()) return rc;

    const auto active = std::ranges::find_if(moved, isActive);
    const std::u16string mgmtClass = active == moved.end() ? u"" : active->object.mgmtClass.text;
    const std::u16string copyGroup = active == moved.end() ? u"" : active->object.copyGroup.text;
    // Compared before the loop below makes the versions there inactive. If the new place has no
    // versions, or the moved ones have no active class, nothing is bound anew.
    const bool isBoundAnew = !mgmtClass.empty() && classOf(there).value_or(mgmtClass) != mgmtClass;
    for (LqVersion& version : there) {
        if (!isActive(version)) continue;
        version.object.state = ObjState::inactive;
        version.object.expired = dateGetCurrent();
        if (const Rc rc = save(version); rc.failed()) return rc;
    }
    // The new place first: what a stop leaves twice is found again at the next opening.
    for (LqVersion& version : moved) {
        // Taken before the name changes, since it is needed afterwards to erase the old place.
        const LqKey old = keyOf(version.name, version.object.id);
        version.name = to;
        Rc rc = save(version);
        if (rc.ok())
            rc = put(idKey(version.object.id), LqEntry::objectId, NameOfId{fileSpace.fsid, {to.hl}, {to.ll}});
        if (rc.ok()) rc = erase(old.text);
        if (rc.failed()) return rc;
    }
    if (isBoundAnew)
        if (const Rc rc = rebind(to, ObjType::wildcard, copyGroup, mgmtClass); rc.failed()) return rc;
    const Rc rc = summarize(to);
    // The old name has no versions any more, so this erases its summary.
    return rc.ok() ? summarize(from) : rc;
}

Rc lqDbObjectDatabase::assignToGroup(std::uint64_t leader, std::uint64_t member) {
    LqVersion leads, joins;
    if (const Rc rc = find(leader, leads); rc.failed()) return rc;
    if (const Rc rc = find(member, joins); rc.failed()) return rc;
    // The leader has to be marked as leading, and no object can be a member of itself.
    if (leads.object.leads == 0 || leader == member) return rc::invalidParameter;
    joins.object.groupId = leader;
    joins.object.groupType = groupType::peer;
    // Nothing in the summary depends on the group, so it needs no renewal.
    return save(joins);
}

Rc lqDbObjectDatabase::removeAllOf(std::u16string_view fs) {
    lqDbObjQueryCriteria all;
    all.fs = fs;
    std::vector<LqVersion> some;
    for (Rc rc; rc.ok();) {
        std::u16string goOn;  // from the beginning: what was there is gone
        rc = query(all, goOn, some);
        if (rc.failed() && rc != rc::finished) return rc;
        // Promoting would make versions active that are removed next anyway.
        for (const LqVersion& version : some)
            if (const Rc removed = removeVersion(version, Promote::no); removed.failed()) return removed;
    }
    return {};
}

// The new places first, then the name, then the old places: after a stop at any moment the name tells which
// of two are right.
Rc lqDbObjectDatabase::renameFileSpace(const std::u16string& from, const std::u16string& to) {
    lqDbFSInfo other;
    if (const Rc rc = fileSpaces_.find(to, other); rc != rc::notFound)
        return rc.ok() ? rc::alreadyExists : rc;
    lqDbObjQueryCriteria all;
    all.fs = from;
    std::vector<LqVersion> some;
    Rc rc;
    // Saves a second set of versions under the new name. The id records stay untouched: they hold
    // the file space's number, which the rename keeps.
    for (std::u16string goOn; rc.ok();) {
        rc = query(all, goOn, some);
        if (rc.failed() && rc != rc::finished) return rc;
        for (LqVersion& version : some) {
            version.name.fs = to;
            // A longer file space name can push a key over the limit, so each object is checked
            // again.
            if (!version.name.fits()) return rc::nameTooLong;
            if (const Rc saved = save(version); saved.failed()) return saved;
        }
    }
    if (rc = fileSpaces_.rename(from, to); rc.failed()) return rc;
    while (rc.ok()) {
        std::u16string goOn;
        rc = query(all, goOn, some);
        if (rc.failed() && rc != rc::finished) return rc;
        for (const LqVersion& version : some)
            if (const Rc erased = erase(keyOf(version.name, version.object.id).text); erased.failed())
                return erased;
        for (std::size_t i = 0; i < some.size(); ++i) {
            LqObjectName name = some[i].name;
            // Versions of one name follow each other, so a look at the one before is enough to
            // summarize it once. A name split between two portions is summarized in both, and the
            // second result counts.
            if (i > 0 && some[i - 1].name.hl == name.hl && some[i - 1].name.ll == name.ll) continue;
            // The old name's summary disappears with its last version; the copies under the new
            // name get their first one.
            if (const Rc old = summarize(name); old.failed()) return old;
            name.fs = to;
            if (const Rc now = summarize(name); now.failed()) return now;
        }
    }
    // The old file space's mark is no object, so query passed over it and it has to be erased by
    // itself.
    const Rc erased = erase(keyOf({from, u"0", u"0"}, 0).text);
    return erased.ok() ? markFileSpaces() : erased;
}

Rc lqDbObjectDatabase::markFileSpaces() {
    std::vector<LqFileSpace> all;
    Rc rc = fileSpaces_.list(all);
    // A mark uses the key of a summary for the names "0" and "0"; its type fileSpaceStart lets the
    // walks tell it from an object. Marks that exist are written over with the present data.
    for (auto one = all.begin(); rc.ok() && one != all.end(); ++one)
        rc = put(keyOf({one->name, u"0", u"0"}, 0), LqEntry::fileSpaceStart, one->info);
    return rc;
}

}  // namespace zar
