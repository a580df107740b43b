/*
 * Brings an SQL catalogue up to what the containers themselves tell. Taking::find goes over the
 * listed containers and notes only where their transactions end; take then sorts these by number
 * across all containers and replays their facts in committed steps. The fact 'unsettled' is
 * written with the first step and deleted by countAll, so a run that stops in between leaves a
 * mark which isBehind and the next take both see. Containers that can't be read gather in
 * taken_.unread, and while the catalogue lists one, the next run replays what is known as well.
 */
#include "storage/containers/take_in.h"

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "restore/codes.h"
#include "storage/containers/container_file.h"
#include "storage/containers/description.h"

namespace zar {
namespace {

// No size is greater, so the test container.size <= known passes over a removed container by
// itself.
constexpr std::uint64_t wasRemoved = std::numeric_limits<std::uint64_t>::max();

// The end of what the catalogue knows of a container. One that was removed may have left its
// file: numbers are given out once.
Rc knownEnd(SqlDatabase& sql, std::uint32_t container, std::uint64_t& end) {
    Rc rc;
    const auto size = sql.value(rc, "SELECT size FROM containers WHERE id = ?", container);
    if (rc.failed()) return rc;
    // Without a row the number decides: if 9 was the last one given out, container 7 must have
    // been removed, while container 12 is new and known up to 0.
    const auto last =
        size ? std::nullopt : sql.value(rc, "SELECT seq FROM sqlite_sequence WHERE name = 'containers'");
    const bool removed = last && container <= static_cast<std::uint64_t>(*last);
    end = removed ? wasRemoved : static_cast<std::uint64_t>(size.value_or(0));
    return rc;
}

Rc hasFact(SqlDatabase& sql, std::string_view name, bool& has) {
    Rc rc;
    has = sql.value(rc, "SELECT 1 FROM facts WHERE name = ?", name).has_value();
    return rc;
}

// While something is unread there are also these facts, by the numbers of containers and of versions:
//     unread 7  where the part of container 7 ends that was taken in as a whole
//     gone 12   told elsewhere of version 12, whose own container was unread
// Catalogues of earlier versions have `unread` alone, with another value.
constexpr int unreadIsListed = 2;

// Whether the disk was given back some of its room.
bool hasHoles(const FileHandle& file) {
    // Less room on the disk than the length says, as 6 MiB for a file of 10 MiB. Compression by
    // the file system looks the same, so this is a hint that isFreed has to confirm; when the
    // question fails, the answer is no holes.
    FILE_STANDARD_INFO info;
    return GetFileInformationByHandleEx(file.get(), FileStandardInfo, &info, sizeof info) &&
           info.AllocationSize.QuadPart < info.EndOfFile.QuadPart;
}

// One transaction, as its container tells it.
struct Part {
    // Only the place is kept, not the facts: number gives the order among all containers, and end
    // is where takePart starts a walk to find the transaction again.
    std::uint64_t number = 0;
    std::uint32_t container = 0;
    std::uint64_t end = 0;
};

// Many small transactions become one, large ones stay by themselves.
constexpr std::size_t stepBytes = 1 << 20;

// Made for one run: find for each container first, then take once, since the order is right only
// when the parts of all containers are known.
class Taking {
public:
    // With `again` also what is known.
    Taking(ObjectStore& store, ObjectCatalogue& catalogue, TakenIn& taken, bool again)
        : store_(store), sql_(catalogue.sql()), taken_(taken), again_(again) {}

    // Writes nothing to the catalogue. A container that can't be read is put among the unread and
    // answered with success, so that the others are still looked at; errors of the catalogue and
    // tooManyOpen end the search.
    Rc find(const ContainerOnDisk& container) {
        std::uint64_t known = 0;
        Rc rc = knownEnd(sql_, container.id, known);
        if (rc.ok() && known != wasRemoved) rc = findWhole(container.id, known);
        // Walks from the beginning when all is taken in again. This has to follow findWhole, which
        // needs the real end, and it leaves the mark of a removed container alone.
        if (again_ && known != wasRemoved) known = 0;
        if (rc.failed() || container.size <= known) return rc;
        rc = openContainer(container.id);
        if (rc == rc::notFound) return {};     // removed meanwhile
        if (rc == rc::tooManyOpen) return rc;  // that says nothing of the container
        if (rc.ok()) {
            DescriptionWalk walk(file_, mark_, container.size, known);
            while (walk.next()) parts_.push_back({walk.place().number, container.id, walk.place().end});
            rc = walk.result();
            if (rc.ok() && walk.sawDamage()) taken_.untold.insert(container.id);
        }
        // Transactions that the walk had found before it failed stay in parts_ and are taken in
        // all the same.
        if (rc.failed()) taken_.unread.insert(container.id);
        return {};
    }

    Rc take() {
        // What ends or removes a version may be told in another container than the version itself,
        // so the replay needs one order for all. leaveRoomForUnread also relies on the last
        // element having the highest number.
        std::ranges::sort(parts_, {}, &Part::number);
        if (!taken_.unread.empty()) {
            if (const Rc rc = leaveRoomForUnread(); rc.failed()) return rc;
            // Read before the first part changes the table. isGone searches this list by halves,
            // hence the ORDER BY.
            if (again_)
                if (const Rc rc = sql_.list(versions_, "SELECT id FROM versions ORDER BY id"); rc.failed())
                    return rc;
        }
        // A step ends once its facts reach stepBytes, tested before each part: 1024 parts of 1 KiB
        // make one step, and a part of 3 MiB is taken whole and then closes its step. A request to
        // stop is heeded between steps, where everything so far is committed.
        for (std::size_t next = 0; next < parts_.size();) {
            if (threadStopRequested()) return rc::abortedByUser;
            SqlTransaction transaction(sql_);
            if (transaction.begun().failed()) return transaction.begun();
            // Until all are counted, each may hold any.
            if (next == 0) {
                Rc rc = sql_.run("UPDATE containers SET firstId = 0, lastId = 9223372036854775807");
                if (rc.ok()) rc = sql_.run("INSERT OR REPLACE INTO facts VALUES('unsettled', 1)");
                // Each part adds to these sums again. Without the reset a container with told =
                // 300 would have 600 after the second replay.
                if (rc.ok() && again_) rc = sql_.run("UPDATE containers SET told = 0, toldOf = 0");
                if (rc.ok()) rc = sql_.run("DELETE FROM sums");  // rows that are replaced don't count there
                if (rc.failed()) return rc;
            }
            // On the way through what is known, the catalogue is not as it was or will be.
            for (std::size_t bytes = 0; next < parts_.size() && (again_ || bytes < stepBytes); ++next)
                if (const Rc rc = takePart(parts_[next], bytes); rc.failed()) return rc;
            // nextVersion_ is one more than the highest transaction, version or piece number met
            // so far; max keeps a catalogue that is already further on from going back.
            Rc rc =
                sql_.run("UPDATE facts SET value = max(value, ?) WHERE name = 'nextVersion'", nextVersion_);
            if (rc.ok()) rc = transaction.commit();
            if (rc.failed()) return rc;
        }
        // Asked of the catalogue and not of parts_: when an earlier run was stopped after its last
        // step, there is nothing left to take in, but the settling below is still due.
        bool isUnsettled = false;
        Rc rc = hasFact(sql_, "unsettled", isUnsettled);
        if (rc.failed() || !isUnsettled) return rc;
        // What had been left in containers that are gone had been removed before.
        rc = sql_.run(
            "DELETE FROM versions WHERE container IS NOT NULL AND container NOT IN (SELECT id FROM "
            "containers)");
        // substr from the sixth character cuts off 'gone ', so 'gone 12' names version 12. Its own
        // container may have been read this time and told of it once more.
        if (rc.ok())
            rc = sql_.run(
                "DELETE FROM versions WHERE id IN (SELECT CAST(substr(name, 6) AS INTEGER) FROM facts WHERE "
                "name GLOB 'gone *')");
        // The order matters: rows that nothing refers to can be found only after the versions
        // above are gone, and countAll has to add up what is left at the very end.
        if (rc.ok()) rc = removeLostRows(sql_);
        if (rc.ok()) rc = settlePieces();
        // Days go on from the last one that is known.
        if (rc.ok())
            rc = sql_.run(
                "INSERT OR REPLACE INTO facts SELECT 'soundTime', inserted - ifnull((SELECT ahead "
                "FROM clocks WHERE number <= id ORDER BY number DESC LIMIT 1), 0) FROM versions "
                "ORDER BY id DESC LIMIT 1");
        // With the catalogue other data may be lost, of which a journal knows nothing: the next backups look
        // at everything.
        if (rc.ok())
            rc = sql_.run(
                "UPDATE fileSpaces SET deletion = max(?, max(backStart, backComplete, lastBackup) + 1)",
                secondsNow());
        return rc.ok() ? countAll() : rc;
    }

private:
    // Sets up to where parts of this container count as taken before. If it has size 5000 and the
    // fact 'unread 7' says 3000, a part that ends at 3000 is known and one that ends at 4000 is
    // not. When all is taken in again but the catalogue has no list of this kind, nothing counts
    // as known, so isGone never drops a version on its word.
    Rc findWhole(std::uint32_t container, std::uint64_t known) {
        Rc rc;
        const auto isListed =
            again_ ? sql_.value(rc, "SELECT 1 FROM facts WHERE name = 'unread' AND value = ?", unreadIsListed)
                   : std::optional<std::int64_t>(1);
        const auto until = sql_.value(rc, "SELECT value FROM facts WHERE name = 'unread ' || ?", container);
        whole_[container] = !isListed ? 0 : until ? static_cast<std::uint64_t>(*until) : known;
        return rc;
    }

    // What of a known part is not there has been removed. What told so may be unread now.
    bool isGone(std::uint64_t version) const {
        // For example, version 12 is told in a known part but was not in the catalogue when the
        // run began: it had been removed, and storing it again would bring it back. In a part that
        // is not known, its absence says nothing.
        return again_ && !taken_.unread.empty() && isKnown_ &&
               !std::ranges::binary_search(versions_, version);
    }

    // Their containers stay, and what is stored from now on gets none of their numbers.
    Rc leaveRoomForUnread() {
        // With nextVersion at 100 and 250 as the highest number found, the next one becomes 250 +
        // 16777216 = 16777466. The unread containers may hold numbers above 250, and these must
        // not be given out twice.
        constexpr std::uint64_t moreThanATransactionHas = 1 << 24;
        SqlTransaction transaction(sql_);
        if (transaction.begun().failed()) return transaction.begun();
        const std::uint64_t last = parts_.empty() ? 0 : parts_.back().number;
        Rc rc = sql_.run("UPDATE facts SET value = max(value, ?) + ? WHERE name = 'nextVersion'", last,
                         moreThanATransactionHas);
        // noteUnread inserts into the very set that is walked here. The number is already in it,
        // so nothing changes, and a std::set keeps its iterators valid in any case.
        for (const std::uint32_t container : taken_.unread)
            if (rc.ok()) rc = noteUnread(container);
        return rc.ok() ? transaction.commit() : rc;
    }

    Rc noteUnread(std::uint32_t container) {
        taken_.unread.insert(container);
        // The row keeps knownEnd from taking the container for a removed one: without it,
        // container 7 would be passed over on later runs as soon as 9 had been given out. A row
        // that exists keeps its size.
        const Rc rc = sql_.run(
            "INSERT OR IGNORE INTO containers(id, size, live, firstId, lastId) "
            "VALUES(?, 0, 0, 0x7FFFFFFFFFFFFFFF, 0)",
            container);
        return rc.ok() ? listUnread(container) : rc;
    }
    Rc listUnread(std::uint32_t container) {
        // OR IGNORE leaves an end that was noted earlier as it is. countAll therefore deletes the
        // old list before it writes the new one.
        const Rc rc = sql_.run("INSERT OR IGNORE INTO facts VALUES('unread', ?)", unreadIsListed);
        return rc.ok() ? sql_.run("INSERT OR IGNORE INTO facts VALUES('unread ' || ?, ?)", container,
                                  whole_[container])
                       : rc;
    }

    struct Held {
        std::uint64_t live = 0, versions = 0;
        // An empty range that the first id closes in on: ids 9 and 5 give 5 to 9. The start is the
        // largest signed value because SQLite's integers are signed.
        std::uint64_t firstId = std::numeric_limits<std::int64_t>::max(), lastId = 0;
    };

    Rc countAll() {
        SqlTransaction transaction(sql_);
        if (transaction.begun().failed()) return transaction.begun();
        std::map<std::uint32_t, Held> containers;
        // Takes rows of container, bytes and id, in this order. It runs for versions and for
        // pieces and adds both into the same map, so live, versions and the range of ids cover the
        // two together.
        const auto count = [&](SqlRows rows) {
            while (rows.next()) {
                Held& held = containers[rows.number<std::uint32_t>(0)];
                held.live += rows.number<std::uint64_t>(1);
                ++held.versions;
                held.firstId = std::min(held.firstId, rows.number<std::uint64_t>(2));
                held.lastId = std::max(held.lastId, rows.number<std::uint64_t>(2));
            }
            return rows.result();
        };
        Rc rc = count(sql_.query("SELECT container, length, id FROM versions WHERE container IS NOT NULL"));
        if (rc.ok()) rc = count(sql_.query("SELECT container, taken, id FROM pieces"));
        if (rc.ok()) rc = sql_.run("UPDATE containers SET live = 0, versions = 0");
        for (auto held = containers.begin(); rc.ok() && held != containers.end(); ++held)
            rc =
                sql_.run("UPDATE containers SET live = ?, versions = ?, firstId = ?, lastId = ? WHERE id = ?",
                         held->second.live, held->second.versions, held->second.firstId, held->second.lastId,
                         held->first);
        // In the same transaction as the counts: the mark must not go before they are right, or
        // isBehind would no longer ask for the settling.
        if (rc.ok()) rc = sql_.run("DELETE FROM facts WHERE name = 'unsettled'");
        if (rc.ok()) rc = sql_.run("DELETE FROM facts WHERE name = 'unread' OR name GLOB 'unread *'");
        for (const std::uint32_t container : taken_.unread)
            if (rc.ok()) rc = listUnread(container);
        // While a container is unread, it may still tell of a version that was removed, so these
        // notes are needed until nothing is unread.
        if (rc.ok() && taken_.unread.empty()) rc = sql_.run("DELETE FROM facts WHERE name GLOB 'gone *'");
        return rc.ok() ? transaction.commit() : rc;
    }

    // Which ones had been removed was not told: nobody uses them, or their room was given back, and
    // nobody is to refer to them again.
    Rc settlePieces() {
        SqlTransaction transaction(sql_);
        Rc settled = transaction.begun();
        if (settled.ok())
            settled = sql_.run("DELETE FROM pieces WHERE container NOT IN (SELECT id FROM containers)");
        // Comes after the pieces of missing containers are deleted, so that they are no longer
        // there when uses are counted.
        if (settled.ok()) settled = countUses(sql_);
        if (settled.failed()) return settled;
        SqlRows pieces = sql_.query("SELECT id, container, start FROM pieces");
        while (pieces.next()) {
            // Only a first suspicion, and cheap: a container with holes and a piece that starts
            // with four zero bytes. A piece may well begin with zeros, so it is read as a whole
            // below before it is marked.
            if (openContainer(pieces.number<std::uint32_t>(1)).failed() || !hasHoles_ ||
                !isFreed(pieces.number<std::uint64_t>(2)))
                continue;
            StoredPiece piece;
            Rc rc = findPiece(sql_, pieces.number<std::uint64_t>(0), piece);
            const Rc whole = rc.ok() ? read(piece) : rc;
            // Damage is noted for a wrong checksum or a proof that fails at its end. Any other
            // failure to read says nothing of the content and leaves the piece unmarked.
            if (rc.ok() && (whole == rc::crcMismatch || (whole.ok() && proof_.end().failed())))
                rc = notePieceDamage(sql_, piece.id, true);
            if (rc.failed()) return rc;
        }
        return pieces.result().ok() ? transaction.commit() : pieces.result();
    }

    Rc openContainer(std::uint32_t container) {
        // Parts in a row often lie in the same container, which then stays open. file_, mark_ and
        // hasHoles_ belong to opened_, and isFreed reads from whichever container was opened here
        // last.
        if (file_.isOpen() && opened_ == container) return {};
        opened_ = container;
        const Rc rc = store_.containers.openToRead(container, file_, mark_);
        hasHoles_ = rc.ok() && hasHoles(file_);
        return rc;
    }

    Rc takePart(const Part& part, std::size_t& bytes) {
        // Whoever else takes it in may have been quicker.
        Rc rc;
        const auto known = sql_.value(rc, "SELECT size FROM containers WHERE id = ?", part.container);
        // With size 9000 in the catalogue, a part that ends at 8000 is passed over. When all is
        // taken in again this test is left out, since known parts have to be replayed too.
        if (rc.failed() || (!again_ && part.end <= static_cast<std::uint64_t>(known.value_or(0)))) return rc;
        nextVersion_ = std::max(nextVersion_, part.number + 1);
        if (rc = openContainer(part.container); rc.failed()) return rc;
        DescriptionWalk walk(file_, mark_, part.end);
        const bool isHere = walk.isHere();
        // The container was readable in find and is not now. It joins the unread ones, and the run
        // goes on with the next part.
        if (walk.result().failed()) return noteUnread(part.container);
        if (!isHere) return rc::ioFailure;
        bytes += walk.facts().size();
        container_ = part.container;
        number_ = part.number;
        toldHere_ = 0;
        // isGone judges by this, so it has to be set before the facts are taken.
        isKnown_ = part.end <= whole_[part.container];
        if (rc = takeFacts(walk.facts()); rc.failed()) return rc;
        ++taken_.transactions;
        // told grows by the bytes of the facts, so an end at 9000 and a start at 8600 add 400;
        // toldOf grows by the versions and pieces of this part that lie here. max keeps size from
        // shrinking when an early part is replayed.
        return sql_.run(
            "INSERT INTO containers(id, size, live, told, toldOf) VALUES(?1, ?2, 0, ?3, ?4) "
            "ON CONFLICT(id) DO UPDATE SET "
            "size = max(size, ?2), told = told + ?3, toldOf = toldOf + ?4",
            part.container, part.end, part.end - walk.place().factsStart, toldHere_);
    }

    Rc takeFacts(ByteView bytes) {
        FactReader facts(bytes);
        while (const std::uint8_t kind = facts.begin()) {
            const Rc rc = takeFact(static_cast<Fact>(kind), facts);
            if (rc.failed()) return rc;
        }
        // begin gives 0 at the end as well as for a kind that it doesn't know; only ok() tells the
        // two apart.
        return facts.ok() ? rc::success : rc::dbCorrupt;
    }

    Rc takeFact(Fact kind, FactReader& facts) {
        std::uint64_t id = 0;
        std::uint32_t container = 0;
        switch (kind) {
            case Fact::version: {
                StoredVersion version;
                versionFacts(facts, version);
                // A packed fact comes just before the version it belongs to. Setting plain_ back
                // to 0 keeps its size from going to the next version too.
                version.stream.plain = std::exchange(plain_, 0);
                return facts.ok() ? takeVersion(version) : rc::dbCorrupt;
            }
            case Fact::ended: {
                Seconds when = 0;
                facts(id, container, when);
                return sql_.run("UPDATE versions SET ended = ?, endNumber = ? WHERE id = ?", when, number_,
                                id);
            }
            case Fact::gone:
                facts(id, container);
                return remove(id, container);
            case Fact::emptied: {
                std::uint32_t fileSpace = 0;
                Repository repository{};
                std::uint64_t before = 0;
                facts(fileSpace, repository, before);
                // With before = 50, version 49 goes and version 50 stays. Repository::all matches
                // directories of whichever repository.
                return sql_.run(
                    "DELETE FROM versions WHERE id < ?1 AND directory IN (SELECT id FROM directories WHERE "
                    "fileSpace = ?2 AND ?3 IN (repository, ?4))",
                    before, fileSpace, repository, Repository::all);
            }
            case Fact::rows: {
                ByteView table, rows;
                std::int64_t key = 0;
                facts(table, key, rows);
                return facts.ok() ? replaceToldRows(sql_, table, key, rows) : rc::dbCorrupt;
            }
            case Fact::piece: {
                StoredPiece piece;
                ByteView digest;
                pieceFacts(facts, piece, digest);
                // Here plain_ only says that the piece is packed; the size itself is taken from
                // the chunk.
                if (std::exchange(plain_, 0) != 0) piece.stream.plain = piece.chunk.size;
                return facts.ok() ? takePiece(piece, digest) : rc::dbCorrupt;
            }
            case Fact::packed:
                facts(plain_);
                return {};
        }
        return rc::dbDownlevel;
    }

    Rc takeVersion(const StoredVersion& version) {
        const ObjectKey& name = version.name;
        const StoredStream& stream = version.stream;
        // Counted before anything can return early: toldOf is about what the container tells, even
        // if the version turns out to be removed.
        if (stream.container == container_) ++toldHere_;
        std::int64_t directory = 0;
        if (const Rc rc = directoryOf(name, directory); rc.failed()) return rc;
        // Older descriptions tell of a version that was replaced only by the new one.
        if (version.active() && name.repository == Repository::backup) {
            // File, delta and base count as one kind: a new delta with id 40 ends the active file
            // version 31 of the same name, with 40 as its endNumber. An object of another type
            // with that name stays active.
            const Rc rc = sql_.run(
                "UPDATE versions SET ended = ?1, endNumber = ?4 WHERE directory = ?2 AND shortName = ?3 "
                "AND wholeName = ?9 AND ended IS NULL AND "
                "id < ?4 AND (type = ?5 OR (type IN (?6, ?7, ?8) AND ?5 IN (?6, ?7, ?8)))",
                version.inserted, directory, shortName(name.ll), version.id, name.type, ObjType::file,
                ObjType::delta, ObjType::base, name.ll);
            if (rc.failed()) return rc;
        }
        // Only after the update above: a version that was removed since has still replaced the one
        // before it.
        if (isGone(version.id)) return {};
        // Its room was given back, unless it has moved.
        if (stream.container == container_ && stream.length != 0 && hasHoles_ && isFreed(stream.start))
            return sql_.run("DELETE FROM versions WHERE id = ? AND container = ? AND start = ?", version.id,
                            stream.container, stream.start);
        nextVersion_ = std::max(nextVersion_, version.id + 1);
        ++taken_.versions;
        // A version may be told again, for instance from a new place, without its end. The inner
        // SELECTs read the old row before it is replaced, so an end that is already known is kept.
        return sql_.run(
            "INSERT OR REPLACE INTO versions VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, "
            "ifnull(?8, (SELECT ended FROM versions WHERE id = ?1)), ?9, ?10, ?11, ?12, ?13, ?14, "
            "packed(?15), "
            "?16, ifnull((SELECT endNumber FROM versions WHERE id = ?1), 0))",
            version.id, directory, storedName(name.ll), name.type, version.mgmtClass, version.copyGroup,
            version.inserted, version.active() ? std::nullopt : std::optional(version.ended),
            stream.container ? std::optional(stream.container) : std::nullopt, stream.start, stream.length,
            stream.crc, version.flags, version.owner, version.info, stream.plain);
    }

    Rc takePiece(StoredPiece& piece, ByteView digest) {
        ++toldHere_;
        nextVersion_ = std::max(nextVersion_, piece.id + 1);
        // A digest of full length is taken as told, without reading the data. With any other
        // length the piece has to be read to get one, which is far slower.
        if (digest.size() == piece.chunk.digest.size()) {
            std::ranges::copy(digest, piece.chunk.digest.begin());
            return keepPiece(sql_, piece, 0);
        }
        const std::uint32_t told = piece.stream.crc;
        const Rc rc = read(piece);
        // The order counts: the digest is written by proof_.end only after all data went through
        // read, and checksumOf then sees the piece with it.
        const bool sound = rc.ok() && proof_.end(piece.chunk.digest).ok() && checksumOf(piece) == told;
        // The data could not be reached, which is no proof of damage. If the catalogue already has
        // the piece at this same place, its row is better than what could be written now and
        // stays.
        if (rc.failed() && rc != rc::crcMismatch) {
            if (const Rc noted = noteUnread(container_); noted.failed()) return noted;
            StoredPiece known;
            if (findPiece(sql_, piece.id, known).ok() && known.stream.container == piece.stream.container &&
                known.stream.start == piece.stream.start)
                return {};
        }
        if (!sound) piece.chunk.digest = {};  // not that of what lies there now
        return keepPiece(sql_, piece, 0, !sound);
    }

    // rc::crcMismatch when it is damaged.
    Rc read(StoredPiece& piece) {
        // Gives success when all bytes went through proof_; the caller still has to call
        // proof_.end for the verdict. reader_, proof_ and room_ are shared, so one piece must be
        // done with before the next is read.
        piece.stream.hasDigest = !piece.hasChecksum();
        Rc rc = reader_.open(store_.containers, piece.stream, ContainerStore::Reader::windowSize);
        if (rc.ok()) rc = proof_.begin(piece.chunk, piece.compressed);
        return rc.ok() ? reader_.readAll(room_, [this](ByteView bytes) { return proof_.add(bytes); }) : rc;
    }

    // The data of a version begins with the header of a verb, which is never all zeros.
    bool isFreed(std::uint64_t start) const {
        // Needs the right container open in file_. A failed read counts as not freed, so a version
        // isn't dropped because of it.
        std::array<std::uint8_t, 4> header{};
        return readAt(file_, start, header).ok() && header == decltype(header){};
    }

    Rc directoryOf(const ObjectKey& name, std::int64_t& directory) {
        // Versions of one directory often follow each other, and then the last id is used again
        // without asking the database.
        if (directory_ != 0 && fileSpace_ == name.fileSpace && repository_ == name.repository &&
            std::ranges::equal(path_, name.hl)) {
            directory = directory_;
            return {};
        }
        Rc rc = sql_.run("INSERT OR IGNORE INTO directories VALUES(NULL, ?, ?, ?)", name.fileSpace, name.hl,
                         name.repository);
        if (rc.failed()) return rc;
        // When the question fails, directory_ becomes 0, which the test above takes as nothing
        // remembered.
        directory = directory_ =
            sql_.value(rc, "SELECT id FROM directories WHERE fileSpace = ? AND repository = ? AND path = ?",
                       name.fileSpace, name.repository, name.hl)
                .value_or(0);
        fileSpace_ = name.fileSpace;
        repository_ = name.repository;
        path_.assign(name.hl.begin(), name.hl.end());
        return rc;
    }

    // Its own container may be read on a day when this one can't be.
    Rc remove(std::uint64_t id, std::uint32_t container) {
        // If version 12 lies in an unread container, the DELETE may find no row now, and the note
        // 'gone 12' removes it when that container can be read.
        const Rc rc = taken_.unread.contains(container)
                          ? sql_.run("INSERT OR IGNORE INTO facts VALUES('gone ' || ?, 1)", id)
                          : rc::success;
        return rc.ok() ? sql_.run("DELETE FROM versions WHERE id = ?", id) : rc;
    }

    ObjectStore& store_;
    SqlDatabase& sql_;
    TakenIn& taken_;
    std::vector<Part> parts_;
    const bool again_;
    std::map<std::uint32_t, std::uint64_t> whole_;  // the ends of what was taken in of containers before
    std::vector<std::uint64_t> versions_;           // that were there before

    ContainerStore::Reader reader_;
    std::vector<std::uint8_t> room_ = std::vector<std::uint8_t>(256 * 1024);
    ChunkProof proof_;

    FileHandle file_;
    ContainerMark mark_{};
    std::uint32_t opened_ = 0;
    bool hasHoles_ = false;

    std::uint32_t container_ = 0;  // whose facts are taken
    std::uint64_t number_ = 0;     // of their transaction
    bool isKnown_ = false;         // they were taken before
    std::uint64_t toldHere_ = 0, nextVersion_ = 0;
    std::uint64_t plain_ = 0;  // of the version or piece that comes next
    std::uint32_t fileSpace_ = 0;
    Repository repository_{};
    std::vector<std::uint8_t> path_;
    std::int64_t directory_ = 0;
};

}  // namespace

// Opens only containers that are longer than the catalogue knows, so one that is up to date costs
// a listing and a few queries. An 'unsettled' catalogue is behind whatever the sizes say.
Rc isBehind(ObjectStore& store, ObjectCatalogue& catalogue, bool& behind) {
    if (const Rc rc = hasFact(catalogue.sql(), "unsettled", behind); rc.failed() || behind) return rc;
    std::vector<ContainerOnDisk> containers;
    if (const Rc rc = store.containers.list(containers); rc.failed()) return rc;
    for (const ContainerOnDisk& container : containers) {
        std::uint64_t known = 0;
        if (const Rc rc = knownEnd(catalogue.sql(), container.id, known); rc.failed()) return rc;
        if (container.size <= known) continue;
        FileHandle file;
        ContainerMark mark;
        // One that can't be opened doesn't make the catalogue behind; the others decide.
        if (store.containers.openToRead(container.id, file, mark).failed()) continue;
        behind = DescriptionWalk(file, mark, container.size).isHere();
        if (behind) return {};
    }
    return {};
}

// Goes by the name of the fact alone, so the other value in catalogues of earlier versions counts
// as well.
Rc hasUnread(SqlDatabase& sql, bool& has) {
    return hasFact(sql, "unread", has);
}

Rc takeIn(ObjectStore& store, ObjectCatalogue& catalogue, TakenIn& taken) {
    std::vector<ContainerOnDisk> containers;
    if (const Rc rc = store.containers.list(containers); rc.failed()) return rc;
    bool again = false;
    if (const Rc rc = hasUnread(catalogue.sql(), again); rc.failed()) return rc;
    Taking taking(store, catalogue, taken, again);
    // All containers are searched before anything is replayed, since the lowest number may be in
    // the last one.
    for (const ContainerOnDisk& container : containers)
        if (const Rc rc = taking.find(container); rc.failed()) return rc;
    return taking.take();
}

// After somebody has put back an older catalogue.
Rc ObjectStore::catchUp(ObjectCatalogue& catalogue) {
    bool behind = false;
    // A catalogue that is not behind ends here, without a line in the log.
    if (const Rc rc = isBehind(*this, catalogue, behind); rc.failed() || !behind) return rc;
    TakenIn taken;
    const Rc rc = takeIn(*this, catalogue, taken);
    (void)errorLogWrite(formatNarrow(
        "The storage server's catalogue was older than its data: %d transactions were taken in, rc = %d.\n",
        taken.transactions, rc));
    return rc;
}

}  // namespace zar
