/*
 * Applies the changes of one transaction to stored versions and collects a description of them for
 * a container. A change finds its directory, reads the object's history newest first, ends what
 * was active and thins the rest by the rules of the newest version's class. New rows, changed
 * classes and the next number are held in memory meanwhile, so a method that reads versions has to
 * write the rows first. finish must come last: it writes what is still held, then the description,
 * then the counts of each container. Work too long for one transaction can wait in `unsettled` for
 * settle.
 */
#include "storage/catalogue/object_changes.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/codes.h"
#include "localdb/codes.h"
#include "storage/catalogue/deleted_names.h"
#include "storage/catalogue/left_folders.h"
#include "storage/catalogue/thinned_versions.h"
#include "storage/codes.h"
#include "storage/containers/container_file.h"
#include "storage/settings/storage_settings.h"
#include "verbs/group_queries.h"

namespace zar {
namespace {

// Others wait until a transaction is done: behind so many versions the rest is left for settle, or refused
// where no client asks for so much.
constexpr std::size_t settledTogether = 5000;
// Compared with what this object has already done, before the next step begins; a step that begins
// in time goes through as a whole, even past the limit. Beyond mostThinned the rest waits for
// settle, beyond the other two the caller gets an error.
constexpr std::size_t mostThinned = 50'000, mostMoved = 100'000, mostRemoved = 300'000;

// SQLite takes this many rows in one statement in half the time.
constexpr std::size_t rowsTogether = 16;

bool isBefore(ByteView a, ByteView b) {
    return std::ranges::lexicographical_compare(a, b);
}

// Incremental backups of a program's data are each called by their date, "\KRV\INCR\20270102030405\data", and
// clients end them only when a full one follows. The earlier ones become versions of the newest, so that the
// class lets them go like any other.
Rc findEarlier(SqlDatabase& sql, const ObjectKey& newest, std::vector<std::vector<std::uint8_t>>& earlier) {
    constexpr std::string_view kind = "\\INCR\\";
    constexpr std::size_t date = 14;
    const std::string_view path(reinterpret_cast<const char*>(newest.hl.data()), newest.hl.size());
    const std::size_t at = path.find(kind), begin = at + kind.size();
    // Exactly 14 digits must follow, and something behind them: a path that ends with the digits
    // gives npos here and has no earlier ones. `begin` means nothing without a match, so that is
    // asked first.
    if (at == path.npos || path.find_first_not_of("0123456789", begin) != begin + date) return {};
    std::vector<std::uint8_t> behindAll = copied(newest.hl.first(begin));
    // The character after '9' closes the range: a path that goes on with a digit lies between
    // "\INCR\" and "\INCR\:".
    behindAll.push_back('9' + 1);
    SqlRows rows = sql.query(
        "SELECT path FROM directories WHERE fileSpace = ? AND repository = ? AND path > ? AND path < ?",
        newest.fileSpace, newest.repository, newest.hl.first(begin), ByteView(behindAll));
    while (rows.next()) {
        const ByteView other = rows.bytes(0);
        if (other.size() == path.size() && !std::ranges::equal(other, newest.hl) &&
            std::ranges::equal(other.subspan(begin + date), newest.hl.subspan(begin + date)))
            earlier.push_back(copied(other));
    }
    return rows.result();
}

}  // namespace

// Stands in for a class that isn't known, and for one whose earlier rules can't be told any more:
// neither number nor age is limited.
static const CopyGroup keepAll = [] {
    CopyGroup group;
    group.versionsExists = group.versionsDeleted = group.retainExtra = group.retainOnly = noLimit;
    return group;
}();

const CopyGroup& ObjectChanges::rulesOf(std::uint32_t mgmtClass) const {
    // A class that is gone from the settings may come back.
    const MgmtClass* const found = psqGetMCByNumber(&policy_, mgmtClass);
    return found && found->backup ? *found->backup : keepAll;
}

// Whether it has ended so many days ago.
bool ObjectChanges::isOver(const Kept& version, std::uint16_t days) const {
    // A version without the number of its end is dated by its own number instead. With 0 days it
    // is over at once, with noLimit not at any time.
    const std::uint64_t number = version.endNumber != 0 ? version.endNumber : version.id;
    return days != noLimit && time_.of(version.ended, number) + days * day <= time_.now();
}

Rc ObjectChanges::directoryOf(const ObjectKey& name, bool create, std::int64_t& directory) {
    // Answers from memory while the same directory is meant. Whoever deletes a directory must set
    // lastDirectory_ to 0, as removeFromDirectory does, or this gives out a number that is gone.
    if (lastDirectory_ != 0 && lastFileSpace_ == name.fileSpace && lastRepository_ == name.repository &&
        std::ranges::equal(lastPath_, name.hl)) {
        directory = lastDirectory_;
        return {};
    }
    Rc rc;
    const auto found =
        sql_.value(rc, "SELECT id FROM directories WHERE fileSpace = ? AND repository = ? AND path = ?",
                   name.fileSpace, name.repository, name.hl);
    if (rc.failed()) return rc;
    if (found) {
        directory = *found;
    } else {
        if (!create) return rc::notFound;
        rc = sql_.run("INSERT INTO directories VALUES(NULL, ?, ?, ?)", name.fileSpace, name.hl,
                      name.repository);
        if (rc.failed()) return rc;
        directory = sql_.lastRow();
        // Nothing is in it yet; endActive relies on that to save a query.
        newDirectory_ = {directory, {}};
    }
    // Asked once for each change of directory, and before the directory is remembered: after a
    // failure the next call comes here again.
    if (name.repository == Repository::backup)
        if (rc = LeftFolders(sql_).noteUsed(name, directory); rc.failed()) return rc;
    lastFileSpace_ = name.fileSpace;
    lastRepository_ = name.repository;
    lastPath_.assign(name.hl.begin(), name.hl.end());
    lastDirectory_ = directory;
    return {};
}

// Newest first.
Rc ObjectChanges::versionsOf(std::int64_t directory, ByteView name, ObjType type, std::vector<Kept>& versions,
                             std::size_t most) {
    // Classes still to be changed come first, since the ones read here decide about thinning.
    if (const Rc rc = rebindAll(); rc.failed()) return rc;
    versions.clear();
    const auto isMeant = [&](const NewRow& row) {
        return row.directory == directory && std::ranges::equal(row.version.name.ll, name);
    };
    // The query sees only rows that are written. The whole buffer goes out as soon as it holds one
    // of this name.
    if (std::ranges::any_of(newRows_, isMeant))
        if (const Rc rc = writeNewRows(); rc.failed()) return rc;
    SqlRows rows = sql_.query(
        "SELECT id, type, mgmtClass, ended, container, length, flags, endNumber "
        "FROM versions "
        "WHERE directory = ? AND shortName = ? AND wholeName = ? ORDER BY id DESC",
        directory, shortName(name), name);
    // `most` counts versions of the kind that is asked for; others of the same name are passed
    // over.
    while (versions.size() < most && rows.next())
        if (sameKind(rows.number<ObjType>(1), type)) {
            Kept& kept = versions.emplace_back();
            rows.read(kept.id, kept.type, kept.mgmtClass, kept.ended, kept.container, kept.length, kept.flags,
                      kept.endNumber);
        }
    return rows.result().ok() ? noteRead(versions) : rows.result();
}

// Others wait meanwhile: a transaction that takes up the same long history again and again is none that
// a client needs.
Rc ObjectChanges::noteRead(const std::vector<Kept>& versions) {
    constexpr std::size_t isLong = 100, mostAgain = 300'000;
    constexpr unsigned times = 8;
    // The oldest version stands for its history, as it stays the same when new ones come. The
    // first eight readings are free. With 1000 versions, each further one adds 1000, so the 309th
    // makes 301,000 and fails.
    if (versions.size() > isLong && ++readTimes_[versions.back().id] > times) readAgain_ += versions.size();
    return readAgain_ > mostAgain ? rc::systemError : rc::success;
}

Rc ObjectChanges::writeNewRows() {
    constexpr const char* insertOne =
        "INSERT INTO versions VALUES(?, ?, ?, ?, ?, ?, ?, NULL, ?, ?, ?, ?, ?, ?, packed(?), ?, 0)";
    // One row and 15 more behind commas, cut from the first bracket on, so a column added above
    // gets into both statements.
    static const std::string insertMany = [] {
        std::string text = insertOne;
        const std::string row = "," + text.substr(text.find('('));
        for (std::size_t i = 1; i < rowsTogether; ++i) text += row;
        return text;
    }();
    const auto write = [&](const char* statement, std::span<const NewRow> some) {
        return sql_.runGroups(statement, [&](const auto& next) {
            for (const auto& [directory, version] : some) {
                const StoredStream& stream = version.stream;
                next(version.id, directory, storedName(version.name.ll), version.name.type, version.mgmtClass,
                     version.copyGroup, version.inserted,
                     stream.container ? std::optional(stream.container) : std::nullopt, stream.start,
                     stream.length, stream.crc, version.flags, version.owner, version.info, stream.plain);
            }
        });
    };
    FirstFailure failure;
    const std::span<const NewRow> rows = newRows_;
    // Told before the rows are written. The buffer is emptied below even after a failure, which
    // the answer reports.
    for (const NewRow& row : rows) tell(row.version);
    toldHere_ += rows.size();
    // Only a full buffer fits the long statement. Fewer rows, at the end or before a reading, go
    // one by one.
    if (rows.size() == rowsTogether)
        failure.note(write(insertMany.c_str(), rows));
    else
        for (std::size_t i = 0; i < rows.size(); ++i) failure.note(write(insertOne, rows.subspan(i, 1)));
    newRows_.clear();
    return failure.result();
}

void ObjectChanges::tell(const StoredVersion& version) {
    description.version(version);
    // The row of a file space or class is told when it differs from the one before: after class 1,
    // versions of classes 1, 2 and 1 tell class 2 and then class 1 again.
    if (std::exchange(toldFileSpace_, version.name.fileSpace) != version.name.fileSpace)
        description.rows(Told::fileSpaces, version.name.fileSpace);
    if (std::exchange(toldClass_, version.mgmtClass) != version.mgmtClass)
        description.rows(Told::classes, version.mgmtClass);
    const std::uint64_t clock = time_.clockAt(version.id).number;
    if (std::exchange(toldClock_, clock) == clock || clock == 0) return;
    // A later clock may have put earlier ones right.
    for (const ClockPeriod& one : time_.clocks())
        if (one.number != 0) description.rows(Told::clocks, static_cast<std::int64_t>(one.number));
}

Rc ObjectChanges::tellAgain(std::uint64_t id) {
    SqlRows row = sql_.query("SELECT * FROM objects WHERE id = ?", id);
    if (!row.next()) return row.result();
    const StoredVersion version = readVersion(row);
    tell(version);
    // The place in toldTables is taken as the table's value in Told, so both must keep one order.
    for (std::size_t i = 0; i < std::size(toldTables); ++i)
        if (toldTables[i].has && toldTables[i].has(version))
            description.rows(static_cast<Told>(i), static_cast<std::int64_t>(id));
    return {};
}

Rc ObjectChanges::readTime() {
    Rc rc = time_.read(sql_, now_);
    // Without a jump there is nothing to write. A jump is kept with the number that the
    // transaction begins with, which must be read first.
    if (rc.failed() || !time_.hasJumped()) return rc;
    rc = readNumber();
    return rc.ok() ? time_.keep(sql_, firstNumber_) : rc;
}

Rc ObjectChanges::readNumber() {
    if (nextVersion_ != 0) return {};
    Rc rc;
    // nextVersion_ counts on from here, while firstNumber_ stays what it was at the beginning. 0
    // means not yet read, so a catalogue without a next version is an error.
    firstNumber_ = nextVersion_ = static_cast<std::uint64_t>(
        sql_.value(rc, "SELECT value FROM facts WHERE name = 'nextVersion'").value_or(0));
    return rc.ok() && nextVersion_ == 0 ? rc::dbCorrupt : rc;
}

Rc ObjectChanges::takeNumber(std::uint64_t& number) {
    const Rc rc = readNumber();
    if (rc.ok()) number = nextVersion_++;
    return rc;
}

Rc ObjectChanges::end(Kept& version) {
    if (version.ended != 0) return {};
    if (const Rc rc = readNumber(); rc.failed()) return rc;
    version.ended = now_;
    description.ended(version.id, version.container, version.ended);
    // The number at the start of the transaction, not the current one: if it begins at 100 and
    // stores up to 105, what it ends gets 100, as if that had gone before the first new version
    // came.
    version.endNumber = firstNumber_;
    return sql_.run("UPDATE versions SET ended = ?, endNumber = ? WHERE id = ?", version.ended,
                    version.endNumber, version.id);
}

Rc ObjectChanges::endActive(std::int64_t directory, const ObjectKey& name) {
    // In a directory that this transaction has made, a name behind the last one can't have
    // versions, so no query is needed. After a, b and d, the name c is looked up, while e is not.
    // Whatever brings versions in by another way must clear newDirectory_, as rename does.
    const bool isFirst = newDirectory_.id == directory && isBefore(newDirectory_.lastName, name.ll);
    if (isFirst) {
        newDirectory_.lastName = name.ll;
        versions_.clear();
    } else if (const Rc rc = versionsOf(directory, name.ll, name.type, versions_); rc.failed()) {
        return rc;
    }
    // versions_ stays filled, as insert and rename go on with it.
    for (Kept& before : versions_)
        if (const Rc rc = end(before); rc.failed()) return rc;
    return {};
}

Rc ObjectChanges::insert(const NewVersion& version, std::uint64_t& id) {
    std::int64_t directory = 0;
    if (const Rc rc = directoryOf(version.name, true, directory); rc.failed()) return rc;
    // Archived copies stand beside each other: none ends another, and none is thinned below.
    if (!version.archive)
        if (const Rc rc = endActive(directory, version.name); rc.failed()) return rc;
    if (const Rc rc = takeNumber(id); rc.failed()) return rc;
    ++inserted_;
    if (!version.archive && !version.group && !version.leadsGroup) backedUp_ = version.name.fileSpace;
    auto flags =
        static_cast<std::uint16_t>((version.leadsGroup ? StoredVersion::leaderOf(*version.leadsGroup) : 0) |
                                   (version.group ? StoredVersion::isMember : 0) |
                                   (version.extras.empty() ? 0 : StoredVersion::hasExtras) |
                                   (version.stream.isPacked ? StoredVersion::isPacked : 0) |
                                   (version.stream.checks.empty() ? 0 : StoredVersion::hasChecks));
    Rc rc = usePieces(id, version.stream, flags);
    if (rc.failed()) return rc;
    const StoredStream& stream = version.stream;
    // The row waits in the buffer, but what belongs to it in other tables is written at once under
    // the same number.
    newRows_.push_back({directory,
                        {.id = id,
                         .name = version.name,
                         .mgmtClass = version.mgmtClass,
                         .copyGroup = version.copyGroup,
                         .owner = version.owner,
                         .info = version.info,
                         .inserted = now_,
                         .stream = stream,
                         .flags = flags}});
    if (stream.container != 0) countIn(id, stream);
    if (newRows_.size() == rowsTogether)
        if (rc = writeNewRows(); rc.failed()) return rc;
    if (!version.extras.empty()) {
        rc = sql_.run("INSERT INTO extras VALUES(?, ?, ?, ?)", id, ByteView(version.extras.recognitionToken),
                      ByteView(version.extras.clientHeader), ByteView(version.extras.encryptionKey));
        if (rc.failed()) return rc;
        description.rows(Told::extras, static_cast<std::int64_t>(id));
    }
    if (!version.stream.checks.empty()) {
        rc = sql_.run("INSERT INTO checks VALUES(?, ?)", id, version.stream.checks);
        if (rc.failed()) return rc;
        description.rows(Told::checks, static_cast<std::int64_t>(id));
    }
    if (version.group) {
        rc = sql_.run("INSERT INTO members VALUES(?, ?, ?)", version.group->leader, id, version.group->type);
        if (rc.failed()) return rc;
        description.rows(Told::members, static_cast<std::int64_t>(id));
    }
    if (const auto& archive = version.archive) {
        description.rows(Told::archives, static_cast<std::int64_t>(id));
        return sql_.run("INSERT INTO archives VALUES(?, ?, ?, ?, 0, 0)", id, archive->description,
                        archive->lastDay, archive->daysAfterEvent);
    }
    // The new version goes in front of what endActive has read, so thin gets the history newest
    // first without another query. Its end is 0, which means active.
    versions_.insert(versions_.begin(),
                     {id, version.name.type, version.mgmtClass, 0, stream.container, stream.length, flags});
    return thin(directory, versions_);
}

Rc ObjectChanges::activeVersion(const ObjectKey& name, std::int64_t& directory, std::uint64_t& id) {
    if (const Rc rc = directoryOf(name, false, directory); rc.failed()) return rc;
    if (const Rc rc = versionsOf(directory, name.ll, name.type, versions_); rc.failed()) return rc;
    const auto active = std::ranges::find(versions_, 0, &Kept::ended);
    if (active == versions_.end()) return rc::notFound;
    id = active->id;
    return {};
}

Rc ObjectChanges::expire(const ObjectKey& name) {
    std::int64_t directory = 0;
    std::uint64_t id = 0;
    if (const Rc rc = activeVersion(name, directory, id); rc.failed()) return rc;
    for (Kept& version : versions_)
        if (const Rc rc = end(version); rc.failed()) return rc;
    // Something may still be active in the folder's directory; the note lets the folder come back
    // if that is so when the run ends.
    if (name.type == ObjType::directory)
        if (const Rc rc = LeftFolders(sql_).noteEnded(name); rc.failed()) return rc;
    return thin(directory, versions_);
}

Rc ObjectChanges::update(const ObjectKey& name, std::optional<ByteView> owner, std::optional<ByteView> info) {
    std::int64_t directory = 0;
    std::uint64_t id = 0;
    Rc rc = activeVersion(name, directory, id);
    // Comes before the updates, which overwrite what it is to keep.
    if (rc.ok()) rc = restores_.keepAttributes(sql_, name.fileSpace, id);
    if (rc.ok() && owner) rc = sql_.run("UPDATE versions SET owner = ? WHERE id = ?", *owner, id);
    if (rc.ok() && info) rc = sql_.run("UPDATE versions SET info = packed(?) WHERE id = ?", *info, id);
    if (rc.ok()) rc = readNumber();
    if (rc.ok()) rc = sql_.run("INSERT OR REPLACE INTO confirmed VALUES(?, ?, ?)", id, firstNumber_, now_);
    changed_.push_back(id);
    return rc;
}

Rc ObjectChanges::rebindOne(Kept& version, std::uint32_t mgmtClass) {
    version.mgmtClass = mgmtClass;
    return sql_.run("UPDATE versions SET mgmtClass = ?, copyGroup = ? WHERE id = ?", mgmtClass,
                    rulesOf(mgmtClass).number, version.id);
}

Rc ObjectChanges::rebind(const ObjectKey& name, std::uint32_t mgmtClass) {
    std::int64_t directory = 0;
    if (const Rc rc = directoryOf(name, false, directory); rc.failed()) return rc;
    // Only noted, and by a copy of the name, since the view may not last that long. The last class
    // given for an object wins, and it is written with the next reading of versions or by finish.
    rebound_[{directory, copied(name.ll), name.type}] = mgmtClass;
    return {};
}

Rc ObjectChanges::rebindAll() {
    // Emptied before the loop, since rebindNow calls versionsOf, which comes here again and must
    // find nothing to do.
    for (const auto& [object, mgmtClass] : std::exchange(rebound_, {})) {
        const auto& [directory, name, type] = object;
        if (const Rc rc = rebindNow(directory, name, type, mgmtClass); rc.failed()) return rc;
    }
    return {};
}

Rc ObjectChanges::rebindNow(std::int64_t directory, ByteView name, ObjType type, std::uint32_t mgmtClass) {
    std::vector<Kept> versions;
    // Two are enough to know whether there is more than the newest; the rest of the history
    // follows in settle. An object without versions is passed over without an error.
    if (const Rc rc = versionsOf(directory, name, type, versions, 2); rc.failed() || versions.empty())
        return rc;
    Kept& newest = versions.front();
    if (const Rc rc = rebindOne(newest, mgmtClass); rc.failed()) return rc;
    changed_.push_back(newest.id);
    if (versions.size() == 1 && newest.ended == 0) return {};
    return sql_.run("INSERT OR REPLACE INTO unsettled VALUES(?, ?, ?, ?)", directory, name, newest.type,
                    time_.now() + daysOfPatience * day);
}

Rc ObjectChanges::settleSoon(std::uint64_t version) {
    // A due time of 0 has come at once, and settleOne takes it as a sign to thin without patience.
    // An entry that waits already is brought forward.
    return sql_.run(
        "INSERT INTO unsettled SELECT directory, wholeName, type, 0 FROM versions WHERE id = ? "
        "ON CONFLICT DO UPDATE SET due = 0",
        version);
}

// In a container only the newest one is told, by which the others go here, too.
Rc ObjectChanges::settle(bool& isDone) {
    isDone = false;
    // Changed classes and removed versions count together. isDone stays false when the limit is
    // reached first, which tells the caller that entries may be left.
    for (std::size_t changed = 0; !isDone && changed + removed_ < settledTogether;)
        if (const Rc rc = settleOne(changed, isDone); rc.failed()) return rc;
    return {};
}

Rc ObjectChanges::settleOne(std::size_t& changed, bool& isDone) {
    std::int64_t directory = 0, due = 0;
    std::vector<std::uint8_t> name;
    ObjType type{};
    {
        SqlRows row = sql_.query("SELECT directory, name, type, due FROM unsettled WHERE due <= ? LIMIT 1",
                                 time_.now());
        isDone = !row.next();
        if (isDone) return row.result();
        row.read(directory, name, type, due);
    }
    std::vector<Kept> versions;
    if (const Rc rc = versionsOf(directory, name, type, versions); rc.failed()) return rc;
    ++changed;
    for (Kept& version : versions) {
        if (version.mgmtClass == versions.front().mgmtClass) continue;
        // The entry is left as it is. Next time the versions changed so far are skipped above, so
        // work goes on where it stopped.
        if (++changed > settledTogether) return {};
        if (const Rc rc = rebindOne(version, versions.front().mgmtClass); rc.failed()) return rc;
    }
    // One that was deleted later than it changed its class stays for days of its own.
    const Rc rc = thin(directory, versions, due == 0 ? Patience::no : Patience::yes);
    return rc.ok() ? sql_.run("DELETE FROM unsettled WHERE directory = ? AND name = ? AND type = ?",
                              directory, name, type)
                   : rc;
}

Rc ObjectChanges::rename(const ObjectKey& name, ByteView newHl, ByteView newLl, bool merge) {
    std::int64_t from = 0, to = 0;
    if (const Rc rc = directoryOf(name, false, from); rc.failed()) return rc;
    std::vector<Kept> moved;
    if (const Rc rc = versionsOf(from, name.ll, name.type, moved); rc.failed()) return rc;
    if (moved.empty()) return rc::notFound;
    // Checked before this history is added, so one long history still moves as a whole.
    if (moved_ > mostMoved) return rc::systemError;
    moved_ += moved.size();
    const ObjectKey target{name.fileSpace, name.type, newHl, newLl};
    if (const Rc rc = directoryOf(target, true, to); rc.failed()) return rc;
    // Names come in here out of order, which the short way in endActive doesn't allow for.
    newDirectory_ = {};
    if (from == to && std::ranges::equal(name.ll, newLl)) return {};
    if (const Rc rc = versionsOf(to, newLl, name.type, versions_); rc.failed()) return rc;
    // Ended versions at the target count, too: without `merge` any history there is in the way.
    if (!versions_.empty() && !merge) return rc::alreadyExists;

    // An object should have one active version. The one that is moved wins; if only ended ones are
    // moved, the target's active one stays.
    const bool bringsActive = std::ranges::find(moved, 0, &Kept::ended) != moved.end();
    for (Kept& there : versions_) {
        if (!bringsActive) break;
        if (const Rc rc = end(there); rc.failed()) return rc;
    }
    for (const Kept& version : moved) {
        const Rc rc = sql_.run("UPDATE versions SET directory = ?, name = ? WHERE id = ?", to,
                               storedName(newLl), version.id);
        if (rc.failed()) return rc;
        changed_.push_back(version.id);
    }
    // Who completes a group has heard that it was begun: what begins one just like it is not the same again.
    if (isOpenGroup(nameText(name.hl))) {
        for (const Kept& version : moved) {
            // A commit covers the numbers from `first` to below `number`: with 100 and 106 it is
            // forgotten when one of 100 to 105 is moved.
            const Rc rc =
                sql_.run("DELETE FROM lastCommits WHERE ? BETWEEN first AND number - 1", version.id);
            if (rc.failed()) return rc;
        }
        std::vector<std::vector<std::uint8_t>> earlier;
        if (const Rc rc = findEarlier(sql_, target, earlier); rc.failed()) return rc;
        for (const std::vector<std::uint8_t>& path : earlier) {
            const ObjectKey before{name.fileSpace, name.type, path, newLl};
            std::int64_t directory = 0;
            Rc rc = directoryOf(before, false, directory);
            if (rc.ok()) rc = endActive(directory, before);
            // They have ended by now, so they come in as older versions. endActive has filled
            // versions_; when it is empty there is no object of this name in that directory, and
            // rename would fail for it.
            if (rc.ok() && !versions_.empty()) rc = rename(before, newHl, newLl, true);
            if (rc.failed()) return rc;
        }
    }
    if (const Rc rc = ThinnedVersions(sql_).move(from, name.ll, to, newLl); rc.failed()) return rc;
    return thin(to, newLl);
}

// --- Thinning ---

Rc ObjectChanges::thin(std::int64_t directory, ByteView name) {
    std::vector<Kept> versions, kind;
    if (const Rc rc = versionsOf(directory, name, ObjType::wildcard, versions); rc.failed()) return rc;
    while (!versions.empty()) {
        const ObjType type = versions.front().type;
        kind.clear();
        // Takes the kind of the newest one out and leaves the others for the next round, each in
        // their old order, as the thinning below needs newest first.
        std::erase_if(versions, [&](const Kept& version) {
            if (!sameKind(version.type, type)) return false;
            kind.push_back(version);
            return true;
        });
        if (const Rc rc = thin(directory, kind); rc.failed()) return rc;
    }
    return {};
}

// Whether the class of the newest version has changed lately: by a backup that has found nothing else new, or
// with a new version, after which this one, the newest with another class, has ended.
Rc ObjectChanges::isRebound(const Kept& version, bool& lately) {
    Rc rc;
    // A version that ended within daysOfPatience settles it without a query. Else `unsettled` is
    // asked, where an entry due in the future stands for a class changed lately.
    lately = !isOver(version, daysOfPatience) ||
             sql_.value(rc,
                        "SELECT 1 FROM versions v CROSS JOIN unsettled u ON u.directory = v.directory AND "
                        "u.name = v.wholeName WHERE v.id = ? AND u.due > ?",
                        version.id, time_.now());
    return rc;
}

// All versions of one object, newest first. The newest decides which rules hold. But a file that was deleted
// lately may have been away for a night, and a class may have been missing in the options: until that is
// sure, all versions stay as if there had been nothing, whatever the class keeps of deleted files.
Rc ObjectChanges::thin(std::int64_t directory, std::vector<Kept>& versions, Patience patience) {
    // A single active version stays whatever the rules say, and an empty list has no newest one to
    // ask.
    if (versions.size() < 2 && (versions.empty() || versions.front().ended == 0)) return {};
    const Kept& newest = versions.front();
    CopyGroup longer;
    const CopyGroup* rules = &rulesOf(newest.mgmtClass);
    const auto keepLonger = [&](const CopyGroup& as) {
        // Works on a copy, so the settings stay as they are. Called again it widens the copy
        // further: a limit of 2, then classes with 5 and 3, come to 5.
        longer = *rules;
        rules = &longer;
        for (std::uint16_t CopyGroup::*limit : {&CopyGroup::versionsExists, &CopyGroup::versionsDeleted,
                                                &CopyGroup::retainExtra, &CopyGroup::retainOnly})
            longer.*limit = std::max(longer.*limit, as.*limit);
    };
    // A folder lasts as long as anything that may lie in it, whatever its own class keeps: else files of an
    // earlier day come back into one with the rights of a later day.
    if (newest.type == ObjType::directory)
        for (const MgmtClass& mgmtClass : policy_.classes)
            if (mgmtClass.backup) keepLonger(*mgmtClass.backup);
    // Without patience, and for other kinds than files and folders, the rules of the newest
    // version hold from the first moment.
    const bool isPatient = patience == Patience::yes &&
                           (sameKind(newest.type, ObjType::file) || newest.type == ObjType::directory);
    // The newest one with another class tells what the object was bound to before.
    const auto other = std::ranges::find_if(
        versions, [&](const Kept& version) { return version.mgmtClass != newest.mgmtClass; });
    bool hadOther = false;
    if (isPatient && other != versions.end())
        if (const Rc rc = isRebound(*other, hadOther); rc.failed()) return rc;
    if (hadOther) {
        // The other class may have kept more before the settings changed.
        Rc rc;
        const auto changed = sql_.value(rc, "SELECT value FROM facts WHERE name = 'policyActivation'");
        if (rc.failed()) return rc;
        // Only settings that haven't changed for days tell what the old class used to keep; else
        // there is no limit for now.
        const bool isAsItWas = !changed || *changed + daysOfPatience * day <= time_.now();
        keepLonger(isAsItWas ? rulesOf(other->mgmtClass) : keepAll);
    }
    const bool exists = std::ranges::find(versions, 0, &Kept::ended) != versions.end();
    const bool mayComeBack = isPatient && !isOver(newest, daysOfPatience);
    // A deleted object that may come back is still counted by the rule for existing ones; after
    // daysOfPatience the number for deleted ones holds.
    const std::uint16_t most = exists || mayComeBack ? rules->versionsExists : rules->versionsDeleted;
    const auto over = [&](const Kept& version, std::uint16_t days) { return isOver(version, days); };

    // Members go with their group, but differences are versions like others.
    const auto goesAlong = [](const Kept& version) {
        return (version.flags & StoredVersion::isMember) != 0 && version.type != ObjType::delta;
    };
    // The last version of a deleted file is there for as long as older ones are.
    const auto outlivesOlder = [&](const Kept& last) {
        // The span begins behind `last`, so `last` has to be an element of `versions` and not a
        // copy. With room for one version only, older ones can't stay, and there is nothing to
        // outlive.
        return most > 1 && std::ranges::any_of(std::span(&last + 1, std::to_address(versions.end())),
                                               [&](const Kept& older) {
                                                   return !goesAlong(older) && older.type != ObjType::base &&
                                                          !over(older, rules->retainExtra);
                                               });
    };

    std::size_t kept = 0;
    std::vector<const Kept*> removed;
    for (const Kept& version : versions) {
        if (goesAlong(version)) continue;
        if (version.type == ObjType::base) {
            // A base doesn't count as a version and no rule keeps it here.
            if (const Rc rc = letGo(version); rc.failed()) return rc;
            continue;
        }
        // The newest one left of a deleted object has a limit of its own. When it goes, `kept` is
        // still 0 and the next older one takes this place.
        const bool onlyOne = !exists && kept == 0;
        // For an existing file with `most` 3 and retainExtra 30, the active version and those
        // ended 5 and 10 days ago stay; one of 15 days is too many. Of a deleted file with `most`
        // 2, retainOnly 10 and retainExtra 30, the last one, ended 20 days ago, stays because
        // another that ended 25 days ago does: outlivesOlder finds it.
        const bool keep = version.ended == 0 || (onlyOne && mayComeBack) ||
                          ((most == noLimit || kept < most) &&
                           (!over(version, onlyOne ? rules->retainOnly : rules->retainExtra) ||
                            (onlyOne && outlivesOlder(version))));
        if (keep)
            ++kept;
        else
            removed.push_back(&version);
    }
    // Past the limit none of these is removed now. One entry, made from any version of the object,
    // is enough for settle to take up the whole history later.
    if (!removed.empty() && removed_ > mostThinned) {
        leavesVersions_ = true;
        return settleSoon(removed.front()->id);
    }
    // From the oldest on, since the list was filled newest first.
    for (; !removed.empty(); removed.pop_back()) {
        const Kept& version = *removed.back();
        Rc rc;
        if (isNeeded(directory, version, rc)) {
            rc = RestoreMoments::noteKept(sql_, version.ended);
        } else if (rc.ok()) {
            if (sameKind(version.type, ObjType::file)) rc = ThinnedVersions(sql_).note(version.id);
            if (rc.ok()) rc = letGo(version);
        }
        if (rc.failed()) return rc;
    }
    return {};
}

bool ObjectChanges::isNeeded(std::int64_t directory, const Kept& version, Rc& rc) {
    if (groupsInUse_.has(version.id)) return true;
    if (restores_.empty()) return false;
    const auto fileSpace = sql_.value(rc, "SELECT fileSpace FROM directories WHERE id = ?", directory);
    if (rc.failed()) return true;
    return restores_.need(static_cast<std::uint32_t>(fileSpace.value_or(0)), version.id, version.endNumber);
}

// Clients make groups of groups as deep as they like: no recursion.
Rc ObjectChanges::removeVersion(const Kept& version) {
    // Orphans are worked off from a list: when a member that leads a group itself is removed, its
    // own members are added for the next rounds. One that is gone already is skipped.
    std::vector<std::uint64_t> orphans;
    Rc rc = removeAlone(version, orphans);
    while (rc.ok() && !orphans.empty()) {
        std::optional<Kept> orphan;
        rc = findVersion(orphans.back(), orphan);
        orphans.pop_back();
        if (rc.ok() && orphan) rc = removeAlone(*orphan, orphans);
    }
    return rc;
}

Rc ObjectChanges::removeVersionById(std::uint64_t id) {
    std::optional<Kept> version;
    const Rc rc = findVersion(id, version);
    return rc.ok() && version ? removeVersion(*version) : rc;
}

Rc ObjectChanges::removeAlone(const Kept& version, std::vector<std::uint64_t>& orphans) {
    ++removed_;
    if (version.flags & StoredVersion::hasPieces)
        if (const Rc rc = releasePieces(version.id); rc.failed()) return rc;
    if (Rc rc = sql_.run("DELETE FROM versions WHERE id = ?", version.id); rc.failed()) return rc;
    if (version.container != 0) countOut({version.container, 0, version.length, 0});
    if (tellsRemovals_) description.gone(version.id, version.container);
    if (version.flags & StoredVersion::hasExtras)
        if (const Rc rc = sql_.run("DELETE FROM extras WHERE version = ?", version.id); rc.failed())
            return rc;
    if (version.flags & StoredVersion::hasChecks)
        if (const Rc rc = sql_.run("DELETE FROM checks WHERE version = ?", version.id); rc.failed())
            return rc;
    if (version.flags & StoredVersion::isMember) {
        Rc rc = findLeftBases(version.id, orphans);
        if (rc.ok()) rc = sql_.run("DELETE FROM members WHERE member = ?", version.id);
        if (rc.failed()) return rc;
    }
    if (!(version.flags & StoredVersion::isLeader)) return {};

    // Members that another group has, too, stay: if 7 belongs to the leaders 3 and 5, removing 3
    // leaves it, and removing 5 after that takes it along. The rows are read here before the next
    // statement deletes them.
    Rc rc = sql_.list(orphans,
                      "SELECT member FROM members m WHERE leader = ? AND NOT EXISTS "
                      "(SELECT 1 FROM members o WHERE o.member = m.member AND o.leader <> m.leader)",
                      version.id);
    if (rc.failed()) return rc;
    rc = sql_.run("DELETE FROM members WHERE leader = ?", version.id);
    // Deleted memberships are work as well, so they count towards the limits.
    removed_ += static_cast<std::size_t>(sql_.changes());
    return rc;
}

Rc ObjectChanges::findVersion(std::uint64_t id, std::optional<Kept>& version) {
    // Rows in the buffer can't be found by number until they are written.
    if (const Rc rc = writeNewRows(); rc.failed()) return rc;
    SqlRows rows = sql_.query("SELECT container, length, flags, type FROM versions WHERE id = ?", id);
    if (!rows.next()) return rows.result();
    // Filled just as far as removal needs: class and end stay at their defaults, so this one is
    // not fit for thin.
    version.emplace();
    version->id = id;
    rows.read(version->container, version->length, version->flags, version->type);
    return {};
}

// Clients wait for the end of the transaction. A directory holds archives or none.
Rc ObjectChanges::removeFromDirectory(std::int64_t directory) {
    isDeleting_ = true;
    // Works in portions of 1000. A full portion leaves the directory for another call, even if it
    // was the last: with 2000 versions the third call finds none and deletes the directory.
    constexpr std::size_t most = 1000;
    std::vector<std::uint64_t> ids;
    Rc rc = writeNewRows();
    if (rc.ok()) rc = sql_.list(ids, "SELECT id FROM versions WHERE directory = ? LIMIT ?", directory, most);
    for (auto id = ids.begin(); rc.ok() && id != ids.end(); ++id) rc = removeArchived(*id);
    if (rc.failed() || ids.size() == most) return rc;
    // directoryOf might else answer with the deleted directory.
    lastDirectory_ = 0;
    rc = sql_.run("DELETE FROM thinned WHERE directory = ?", directory);
    return rc.ok() ? sql_.run("DELETE FROM directories WHERE id = ?", directory) : rc;
}

Rc ObjectChanges::tellEmptied(std::uint32_t fileSpace, Repository repository) {
    std::uint64_t before = 0;
    if (const Rc rc = writeNewRows(); rc.failed()) return rc;
    // Takes a number of its own: versions so far have lower ones and later ones higher, so the
    // description can say how far the emptying goes.
    if (const Rc rc = takeNumber(before); rc.failed()) return rc;
    if (const Rc rc = restores_.noteEmptied(sql_, fileSpace); rc.failed()) return rc;
    description.emptied(fileSpace, repository, before);
    description.rows(Told::fileSpaces, fileSpace);
    return {};
}

// --- By id ---

Rc ObjectChanges::fileSpaceOf(std::uint64_t id, std::int64_t node, Repository repository,
                              std::uint32_t& fileSpace) {
    Rc rc = writeNewRows();
    if (rc.failed()) return rc;
    // Another node's version and one that doesn't exist look the same to the caller: notFound.
    const auto found = sql_.value(rc,
                                  "SELECT f.id FROM versions v JOIN directories d ON d.id = v.directory "
                                  "JOIN fileSpaces f ON f.id = d.fileSpace WHERE v.id = ? AND f.node = ? "
                                  "AND d.repository = ?",
                                  id, node, repository);
    fileSpace = static_cast<std::uint32_t>(found.value_or(0));
    return found || rc.failed() ? rc : rc::notFound;
}

Rc ObjectChanges::checkOwned(std::uint64_t id, std::int64_t node, Repository repository) {
    std::uint32_t fileSpace = 0;
    return fileSpaceOf(id, node, repository, fileSpace);
}

Rc ObjectChanges::remove(std::uint64_t id, std::int64_t node) {
    if (removed_ > mostRemoved) return rc::systemError;
    std::uint32_t fileSpace = 0;
    if (const Rc rc = fileSpaceOf(id, node, Repository::backup, fileSpace); rc.failed()) return rc;
    Rc asked;
    // Asked before anything is noted, so a refusal leaves no notes behind.
    if (groupsInUse_.concerns(sql_, id, asked)) return rc::backupInUse;
    if (asked.failed()) return asked;
    if (const Rc rc = catalogue_.noteDeletion(fileSpace, now_); rc.failed()) return rc;
    if (const Rc rc = restores_.keepName(sql_, fileSpace, id); rc.failed()) return rc;
    if (const Rc rc = DeletedNames(sql_).note(id, now_); rc.failed()) return rc;
    if (const Rc rc = ThinnedVersions(sql_).forgetFileOf(id); rc.failed()) return rc;
    tellRemovals();
    // Without their active one the others are those of a deleted object. The client may be about to name some
    // of them, so they are thinned by the next clean-up.
    Rc rc;
    // Has to be asked while the version is there, and settleSoon, too, copies directory and name
    // out of its row. An ended version or a member leaves the others' rules as they are.
    const auto leavesOthers =
        sql_.value(rc, "SELECT 1 FROM versions WHERE id = ? AND ended IS NULL AND flags & ? = 0", id,
                   StoredVersion::isMember);
    if (rc.ok() && leavesOthers) rc = settleSoon(id);
    std::optional<Kept> version;
    if (rc.ok()) rc = findVersion(id, version);
    return rc.ok() && version ? letGo(*version) : rc;
}

bool ObjectChanges::isOpenLeader(std::uint64_t id) {
    if (writeNewRows().failed()) return false;
    SqlRows row = sql_.query("SELECT path, flags FROM objects WHERE id = ?", id);
    return row.next() && row.number<std::uint16_t>(1) & StoredVersion::isLeader &&
           isOpenGroup(nameText(row.bytes(0)));
}

Rc ObjectChanges::removeArchived(std::uint64_t id) {
    const Rc rc = removeVersionById(id);
    return rc.ok() ? sql_.run("DELETE FROM archives WHERE version = ?", id) : rc;
}

Rc ObjectChanges::moveArchived(std::uint64_t id, const ObjectKey& to) {
    std::int64_t directory = 0;
    if (const Rc rc = directoryOf(to, true, directory); rc.failed()) return rc;
    tellChanged(id);
    return sql_.run("UPDATE versions SET directory = ?, name = ? WHERE id = ?", directory, storedName(to.ll),
                    id);
}

Rc ObjectChanges::flag(std::uint64_t id, std::uint16_t flags, bool on) {
    // Told anew by finish. Below, the given bits are set or cleared and the others left alone:
    // 0b0101 with 0b0100 off gives 0b0001.
    changed_.push_back(id);
    return on ? sql_.run("UPDATE versions SET flags = flags | ? WHERE id = ?", flags, id)
              : sql_.run("UPDATE versions SET flags = flags & ~? WHERE id = ?", flags, id);
}

Rc ObjectChanges::addMembers(std::uint64_t leader, std::uint8_t type, std::span<const std::uint64_t> members,
                             std::int64_t node) {
    if (const Rc rc = checkOwned(leader, node); rc.failed()) return rc;
    if (const Rc rc = flag(leader, StoredVersion::leaderOf(type), true); rc.failed()) return rc;
    for (const std::uint64_t member : members) {
        if (member == leader) return rc::invalidParameter;
        if (const Rc rc = checkOwned(member, node); rc.failed()) return rc;
        Rc rc = sql_.run("INSERT OR REPLACE INTO members VALUES(?, ?, ?)", leader, member, type);
        if (rc.ok()) rc = flag(member, StoredVersion::isMember, true);
        if (rc.failed()) return rc;
        description.rows(Told::members, static_cast<std::int64_t>(member));
    }
    return {};
}

Rc ObjectChanges::removeMembers(std::uint64_t leader, std::span<const std::uint64_t> members,
                                std::int64_t node) {
    if (const Rc rc = checkOwned(leader, node); rc.failed()) return rc;
    for (const std::uint64_t member : members) {
        Rc rc = sql_.run("DELETE FROM members WHERE leader = ? AND member = ?", leader, member);
        if (rc.failed()) return rc;
        description.rows(Told::members, static_cast<std::int64_t>(member));
        // The flag goes only with the last group. thin passes over members other than deltas, so a
        // version that kept the flag without a group would escape the rules.
        const auto others = sql_.value(rc, "SELECT count(*) FROM members WHERE member = ?", member);
        if (rc.ok() && others == 0) rc = flag(member, StoredVersion::isMember, false);
        if (rc.failed()) return rc;
    }
    return {};
}

Rc ObjectChanges::moveStream(std::uint64_t id, const StoredStream& from, const StoredStream& to) {
    // IS also matches a container that is NULL, which = would not. The old place is part of the
    // condition, so a version that has moved meanwhile isn't touched.
    const Rc rc =
        sql_.run("UPDATE versions SET container = ?, start = ? WHERE id = ? AND container IS ? AND start = ?",
                 to.container, to.start, id, from.container ? std::optional(from.container) : std::nullopt,
                 from.start);
    return rc.ok() && countMoved(id, from, to) ? tellAgain(id) : rc;
}

Rc ObjectChanges::finishDescription(const StoredStream& place) {
    std::ranges::sort(changed_);
    const auto twice = std::ranges::unique(changed_);
    changed_.erase(twice.begin(), twice.end());
    for (const std::uint64_t id : changed_)
        if (const Rc rc = tellAgain(id); rc.failed()) return rc;
    if (const Rc rc = description.finish(sql_); rc.failed()) return rc;
    // Taken after the versions of this transaction have theirs, so it is higher than those.
    if (const Rc rc = takeNumber(number_); rc.failed()) return rc;
    Account& account = containers_[place.container];
    // Known only now that the description is complete. With a start of 1000 and 300 bytes of
    // facts, the container ends at 1300 plus the trailer.
    account.told = description.facts().size() + descriptionTrailer;
    account.toldOf = toldHere_;
    account.end = place.start + account.told;
    return {};
}

Rc noteDeletedIn(SqlDatabase& sql, std::uint32_t container) {
    return sql.run("INSERT OR IGNORE INTO facts VALUES('deletedIn ' || ?1, ?1)", container);
}

Rc ObjectChanges::finish(const StoredStream& place) {
    if (failure_.result().failed()) return failure_.result();
    // The order matters: changed classes add to what is told again, new rows are told while they
    // are written, and the description must hold both. It takes a number itself, so the next
    // number is stored after it.
    if (const Rc rc = rebindAll(); rc.failed()) return rc;
    if (const Rc rc = writeNewRows(); rc.failed()) return rc;
    if (const Rc rc = removeUnusedPieces(); rc.failed()) return rc;
    if (place.container != 0)
        if (const Rc rc = finishDescription(place); rc.failed()) return rc;
    if (nextVersion_ != 0) {
        Rc rc = sql_.run("UPDATE facts SET value = ? WHERE name = 'nextVersion'", nextVersion_);
        if (rc.ok()) rc = time_.keep(sql_, firstNumber_);
        if (rc.failed()) return rc;
    }
    for (const auto& [id, account] : containers_) {
        // Accounts hold differences: 500 bytes alive and an account of -200 make 300. The size can
        // only grow, so a container that merely loses versions keeps its own, and ids can only
        // widen the range from firstId to lastId.
        const Rc rc = sql_.run(
            "INSERT INTO containers VALUES(?1, ?2, ?3, ?4, ?5, ?6, 0, ?7, ?8) ON CONFLICT(id) DO UPDATE SET "
            "size = max(size, ?2), live = live + ?3, versions = versions + ?4, told = told + ?5, "
            "toldOf = toldOf + ?6, firstId = min(firstId, ?7), lastId = max(lastId, ?8)",
            id, account.end, account.live, account.versions, account.told, account.toldOf, account.firstId,
            account.lastId);
        if (rc.failed()) return rc;
        if (isDeleting_ && account.live < 0)
            if (const Rc noted = noteDeletedIn(sql_, id); noted.failed()) return noted;
    }
    containers_.clear();
    return {};
}

}  // namespace zar
