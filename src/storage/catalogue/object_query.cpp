/*
 * Answers an ObjectFilter by copying matching versions into pages and giving them out from memory.
 * The constructor sets where to begin, goOnBehind may move that place, and next or nextPage have
 * readPage fetch more. It takes rows from nextMatch, which runs the statement chosen by
 * versionsBehind, directory by directory unless one place holds them all. That statement only
 * narrows the search, and matches decides. Between pages the place stays in directory_, path_,
 * name_ and id_.
 */
#include "storage/catalogue/object_query.h"

#include <algorithm>
#include <limits>

namespace zar {
namespace {

// The least name behind all that begin with the prefix; none when there is no such name.
std::optional<std::vector<std::uint8_t>> behind(ByteView prefix) {
    // A 0xFF cannot be raised, so trailing ones are dropped and the byte before them goes up by
    // one: "ab" gives "ac", and 61 FF gives 62. If nothing is left, the range has no upper end.
    std::vector<std::uint8_t> end(prefix.begin(), prefix.end());
    while (!end.empty() && end.back() == 0xFF) end.pop_back();
    if (end.empty()) return std::nullopt;
    ++end.back();
    return end;
}

void assign(std::vector<std::uint8_t>& to, ByteView bytes) {
    to.assign(bytes.begin(), bytes.end());
}

bool matchesType(ObjType asked, const StoredVersion& version) {
    const ObjType type = version.name.type;
    if (asked == ObjType::groupMember) return version.flags & StoredVersion::isMember;
    if (asked == ObjType::groupLeader) return version.flags & StoredVersion::isLeader;
    if (asked == ObjType::filesAndDirs) return type == ObjType::directory || sameKind(type, ObjType::file);
    return sameKind(asked, type);
}

}  // namespace

ObjectQuery::ObjectQuery(ObjectCatalogue& catalogue, const ObjectFilter& filter)
    : catalogue_(catalogue),
      sql_(catalogue.sql()),
      filter_(filter),
      hl_(filter.hl),
      ll_(filter.ll),
      owner_(filter.owner),
      at_(filter.at),
      openGroups_(sql_) {
    if (filter.firstLater != 0) {
        hasFormer_ = sql_.value(rc_, "SELECT 1 FROM formerAttributes LIMIT 1").has_value();
    }
    // Here as in matches, firstLater goes before at, so the moment is needed only without it.
    if (filter.at != 0 && filter.firstLater == 0) rc_ = at_.find(sql_);
    if (byKey() || rc_.failed()) return;
    assign(name_, ll_.prefix());
    assign(path_, hl_.prefix());
    if (!hl_.isExact()) return;
    // An exact path is looked up once, and directory_ then stays set through all pages. 0 means
    // there is no such directory, and the answer is empty.
    directory_ =
        sql_.value(rc_, "SELECT id FROM directories WHERE fileSpace = ? AND repository = ? AND path = ?",
                   filter.fileSpace, filter.repository, ByteView(path_))
            .value_or(0);
    atEnd_ = directory_ == 0;
}

// The texts of the version point into its row in page_, which a later page overwrites. After a
// failure, rows already read but not yet given are withheld, too.
bool ObjectQuery::next(StoredVersion& version) {
    if (given_ == inPage_ && !atEnd_ && rc_.ok()) readPage();
    if (given_ == inPage_ || rc_.failed()) return false;
    version = page_[given_++].version;
    return true;
}

// Reads a new page unless the end was reached, passing over what next has not given of the old
// one, so a caller keeps to one of the two.
std::vector<StoredVersion> ObjectQuery::nextPage() {
    if (!atEnd_ && rc_.ok()) readPage();
    std::vector<StoredVersion> versions;
    if (rc_.failed()) return versions;
    versions.reserve(inPage_);
    for (; given_ < inPage_; ++given_) versions.push_back(page_[given_].version);
    return versions;
}

Rc ObjectQuery::goOnBehind(const ObjectPosition& last) {
    path_ = last.path;
    name_ = last.name;
    id_ = last.id;
    // Makes nextDirectory skip this path. If the directory still exists, nextMatch goes on inside
    // it behind name_ and id_; if it is gone, directory_ is 0 and the next greater path follows.
    pathIsDone_ = true;
    if (hl_.isExact() || rc_.failed()) return rc_;
    directory_ =
        sql_.value(rc_, "SELECT id FROM directories WHERE fileSpace = ? AND repository = ? AND path = ?",
                   filter_.fileSpace, filter_.repository, ByteView(path_))
            .value_or(0);
    return rc_;
}

void ObjectQuery::readPage() {
    constexpr std::size_t mostRows = 1000, mostBytes = 1 << 20;
    given_ = inPage_ = 0;
    std::size_t bytes = 0;
    // Both limits are tested before a row is taken, so the texts of the last row may carry a page
    // beyond 1 MiB.
    while (inPage_ < mostRows && bytes < mostBytes) {
        if (inPage_ == page_.size()) page_.emplace_back();
        Row& row = page_[inPage_];  // with the memory that it had in the page before
        StoredVersion& version = row.version;
        if (!nextMatch(version)) {
            atEnd_ = true;
            break;
        }
        ByteView* const texts[] = {&version.name.hl, &version.name.ll, &version.owner, &version.info};
        // The statements are closed at the end of the page, so the texts are copied. All four go
        // in before a view is set, as growing may move the buffer. With sizes 5, 3, 0 and 10 the
        // views begin at 0, 5, 8 and 8.
        row.bytes.clear();
        for (const ByteView* text : texts) row.bytes.insert(row.bytes.end(), text->begin(), text->end());
        std::size_t at = 0;
        for (ByteView* text : texts) {
            const std::size_t size = text->size();
            *text = ByteView(row.bytes).subspan(at, size);
            at += size;
        }
        bytes += at;
        // By itself, each of these questions would take longer to begin than to answer.
        row.memberships.clear();
        if (filter_.withGroups && (version.flags & StoredVersion::isMember))
            if (rc_ = catalogue_.memberships(version.id, row.memberships); rc_.failed()) break;
        ++inPage_;
    }
    if (inPage_ > 0) {
        assign(name_, page_[inPage_ - 1].version.name.ll);
        id_ = page_[inPage_ - 1].version.id;
    }
    former_.reset();
    versions_.reset();
    directories_.reset();
}

bool ObjectQuery::nextMatch(StoredVersion& version) {
    const bool inOnePlace = byKey() || hl_.isExact();
    while (rc_.ok()) {
        if (!versions_) {
            // A directory_ that is set was left unfinished by the page before, or by goOnBehind,
            // and is continued first.
            if (!inOnePlace && directory_ == 0 && !nextDirectory()) return false;
            if (filter_.firstLater != 0 && !byKey())
                hasRemoved_ =
                    sql_.value(rc_, "SELECT 1 FROM removedLater WHERE directory = ? LIMIT 1", directory_)
                        .has_value();
            versions_.emplace(versionsBehind());
        }
        while (versions_->next()) {
            version = readVersion(*versions_);
            if (!matches(version) || (filter_.completeGroups && openGroups_.hide(version, rc_))) continue;
            if (hasFormer_) takeFormer(version);
            return true;
        }
        // The loop also ends when a step fails; without this, a broken read would look like the
        // end of the answer.
        if (rc_.ok()) rc_ = versions_->result();
        versions_.reset();
        if (inOnePlace) return false;
        // Makes the next round look for another directory, which also sets name_ and id_ back.
        directory_ = 0;
    }
    return false;
}

// Its owner and attributes, where they have changed since the moment that is asked for.
void ObjectQuery::takeFormer(StoredVersion& version) {
    former_.reset();  // the statement is used again
    // The entry with the least until that is not below firstLater holds what was valid then: of 5,
    // 9 and 12, a firstLater of 7 takes 9.
    former_.emplace(sql_.query(
        "SELECT owner, unpacked(info) FROM formerAttributes WHERE version = ? AND until >= ? ORDER BY until "
        "LIMIT 1",
        version.id, filter_.firstLater));
    if (!former_->next()) {
        if (rc_.ok()) rc_ = former_->result();
        return;
    }
    // These views need former_ to stay open, which it does until readPage has copied them.
    version.owner = former_->bytes(0);
    version.info = former_->bytes(1);
}

// The next one that fits, with all of its names to come.
bool ObjectQuery::nextDirectory() {
    // Opened once a page and stepped on while versions are read. It begins at path_ itself, which
    // may not have been visited yet.
    if (!directories_) {
        const auto end = behind(hl_.prefix());
        directories_.emplace(
            end ? sql_.query(
                      "SELECT id, path FROM directories WHERE fileSpace = ? AND repository = ? AND path >= ? "
                      "AND path < ? ORDER BY path",
                      filter_.fileSpace, filter_.repository, ByteView(path_), ByteView(*end))
                : sql_.query(
                      "SELECT id, path FROM directories WHERE fileSpace = ? AND repository = ? AND path >= ? "
                      "ORDER BY path",
                      filter_.fileSpace, filter_.repository, ByteView(path_)));
    }
    while (directories_->next()) {
        const ByteView path = directories_->bytes(1);
        if (pathIsDone_ && std::ranges::equal(path, path_)) continue;
        if (!hl_.matches(path)) continue;
        directory_ = directories_->number(0);
        assign(path_, path);
        pathIsDone_ = true;
        assign(name_, ll_.prefix());
        id_ = 0;
        return true;
    }
    rc_ = directories_->result();
    return false;
}

// Versions that ended before this number came are not meant. Of old ones only a date says when (0).
std::uint64_t ObjectQuery::leastEnd() const {
    // With firstLater 40, a version that ended with number 39 is left out and one with 40 is read.
    // For active ones alone, the greatest signed 64-bit number shuts out numbered endings.
    if (filter_.firstLater != 0) return filter_.firstLater;
    const bool onlyActive = filter_.at == 0 && filter_.state == ObjState::active;
    return onlyActive ? std::numeric_limits<std::int64_t>::max() : 0;
}

SqlRows ObjectQuery::versionsBehind() {
    // The place is a pair of short name and id, so matches must still test the whole name. With
    // prefix "ab" and id_ 0, the pair ("ab", 1) lies behind ("ab", 0) and is found.
    const ByteView name = shortName(name_);
    if (filter_.id != 0) return sql_.query("SELECT * FROM objects WHERE id = ? AND id > ?", filter_.id, id_);
    if (filter_.leader != 0)
        return sql_.query(
            "SELECT o.* FROM members m CROSS JOIN objects o ON o.id = m.member WHERE m.leader = ? "
            "AND m.member > ? ORDER BY m.member",
            filter_.leader, id_);
    if (!filter_.description.empty())
        return sql_.query(
            "SELECT o.* FROM archives a CROSS JOIN objects o ON o.id = a.version WHERE a.description = ? "
            "AND a.version > ? ORDER BY a.version",
            filter_.description, id_);
    // Comes before the narrower statements by name, since those read objects alone.
    if (hasRemoved_)  // more than asked for: names are looked at again
        return sql_.query(
            "SELECT * FROM objects WHERE directory = ?1 AND (shortName, id) > (?2, ?3) UNION ALL "
            "SELECT * FROM removedObjects WHERE directory = ?1 AND (shortName, id) > (?2, ?3) "
            "ORDER BY shortName, id",
            directory_, name, id_);
    // Leaves the newest version of a file whose versions have all ended: with 3 and 7 ended, 7
    // comes; with an active 9 beside them, none.
    if (filter_.mostGone != 0)
        return sql_.query(
            "SELECT * FROM objects o WHERE directory = ? AND (shortName, id) > (?, ?) AND ended IS NOT NULL "
            "AND NOT EXISTS (SELECT 1 FROM versions v WHERE v.directory = o.directory AND "
            "v.shortName = o.shortName AND (v.id > o.id OR v.ended IS NULL) AND v.wholeName = o.name) "
            "ORDER BY shortName, id",
            directory_, name, id_);
    if (ll_.isExact())
        return sql_.query(
            "SELECT * FROM objects WHERE directory = ? AND shortName = ? AND id > ? ORDER BY id", directory_,
            name, id_);
    // There may be few among many files and older versions, whose attributes need no unpacking.
    const std::uint64_t stillThere = leastEnd();
    if (const auto end = behind(ll_.prefix()))
        return sql_.query(
            "SELECT * FROM objects WHERE directory = ? AND (shortName, id) > (?, ?) AND shortName < ? "
            "AND (ended IS NULL OR endNumber = 0 OR endNumber >= ?) ORDER BY shortName, id",
            directory_, name, id_, ByteView(*end), stillThere);
    // Without an upper end for the names, the type at least spares reading the files.
    if (filter_.type == ObjType::directory)
        return sql_.query(
            "SELECT * FROM objects WHERE directory = ? AND (shortName, id) > (?, ?) AND type = ? "
            "AND (ended IS NULL OR endNumber = 0 OR endNumber >= ?) ORDER BY shortName, id",
            directory_, name, id_, filter_.type, stillThere);
    return sql_.query(
        "SELECT * FROM objects WHERE directory = ? AND (shortName, id) > (?, ?) "
        "AND (ended IS NULL OR endNumber = 0 OR endNumber >= ?) ORDER BY shortName, id",
        directory_, name, id_, stillThere);
}

bool ObjectQuery::matches(const StoredVersion& version) {
    if (version.name.repository != filter_.repository) return false;
    if (filter_.fileSpace != 0 && version.name.fileSpace != filter_.fileSpace) return false;
    if (!matchesType(filter_.type, version)) return false;
    if (version.name.type == ObjType::base && filter_.id == 0) return false;  // see deltas.cpp
    // The first of firstLater, at and state that is set decides alone.
    if (filter_.firstLater != 0) {
        if (!version.wasActiveBefore(filter_.firstLater)) return false;
    } else if (filter_.at != 0) {
        if (!at_.sees(version)) return false;
    } else if (filter_.state != ObjState::any && version.active() != (filter_.state == ObjState::active)) {
        return false;
    }
    if (!filter_.owner.empty() && !owner_.matchesAll() && !owner_.matches(version.owner)) return false;
    const bool byKey = this->byKey();  // then names need not be given
    const auto fits = [byKey](const NamePattern& pattern, ByteView given, ByteView name) {
        return (byKey && given.empty()) || pattern.matches(name);
    };
    // Unless found by key, the path was settled when its directory was chosen, so only the name is
    // tested.
    return fits(ll_, filter_.ll, version.name.ll) && (!byKey || fits(hl_, filter_.hl, version.name.hl));
}

}  // namespace zar
