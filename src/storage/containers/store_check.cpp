/*
 * Checks that what the catalogue of an object store lists can still be read, and puts the findings
 * into words. checkStore() borrows a catalogue and runs one Checking over it, which goes through
 * the containers stream by stream and then follows the damage by queries: from pieces to the
 * versions that use them, from a damaged base to the deltas made to it. The steps share sets of
 * damaged versions, damaged pieces and versions that are sound again, so their order matters.
 * Counts and findings go to the caller's StoreCheck, whose progress callback can stop the run, and
 * a writable catalogue gets its damage marks set or cleared. In quick mode no stream is read, just
 * held against the length of its container file.
 */
#include "storage/containers/store_check.h"

#include <array>
#include <optional>
#include <set>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "storage/catalogue/long_texts.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/containers/container_file.h"
#include "storage/containers/piece_reader.h"
#include "storage/containers/seal_check.h"
#include "storage/containers/stored_places.h"
#include "storage/kept_sets.h"
#include "storage/object_store.h"
#include "wire/data_verbs.h"
#include "wire/object_info.h"
#include "wire/verb_reader.h"

namespace zar {
namespace {

constexpr std::size_t readSize = 256 * 1024;

// Steps are of 1000, not 1024, and one decimal is shown from KB up while the number is below 100:
// 999 gives "999 bytes", 1500 gives "1.5 KB", 123456 gives "123 KB". From TB on there is no larger
// unit and the number just grows.
std::string amountOf(std::uint64_t bytes) {
    constexpr std::array units = {"bytes", "KB", "MB", "GB", "TB"};
    double amount = static_cast<double>(bytes);
    std::size_t unit = 0;
    for (; amount >= 1000 && unit + 1 < units.size(); ++unit) amount /= 1000;
    return formatNarrow(unit == 0 || amount >= 100 ? "%.0f %s" : "%.1f %s", amount, units[unit]);
}

// Good for one run: the sets and counters fill up as run() goes and are not reset.
class Checking {
public:
    Checking(ObjectStore& store, ObjectCatalogue& catalogue, StoreCheck& check)
        : store_(store), catalogue_(catalogue), sql_(catalogue.sql()), check_(check), room_(readSize) {}

    // The order is part of the result: reportUsers() needs the damaged pieces of all containers,
    // and checkDeltas() the versions found damaged before it. A failed Rc ends the run, while
    // damage that was found is no failure and is told through check_.
    Rc run() {
        if (const Rc rc = catalogue_.verify(); rc.failed()) return rc;
        Rc rc;
        all_ = static_cast<std::uint64_t>(sql_.value(rc, "SELECT sum(live) FROM containers").value_or(0));
        std::vector<std::uint32_t> containers;
        if (rc.ok()) rc = sql_.list(containers, "SELECT id FROM containers ORDER BY id");
        for (std::size_t i = 0; i < containers.size() && rc.ok(); ++i) rc = checkContainer(containers[i]);
        // Taken over before rc is looked at, so that a run that was broken off still tells what
        // its seals showed until then.
        check_.unopened = seals_.unopened();
        check_.isNoteLost = seals_.isNoteLost();
        if (rc.ok()) rc = reportUsers();
        if (rc.ok()) rc = checkUnseen();
        if (rc.ok() && !check_.quick) rc = compareDigests();
        if (rc.ok()) rc = checkDeltas();
        if (rc.ok()) rc = checkTexts();
        if (rc.ok()) rc = checkSets();
        if (rc.ok() && !check_.keys.empty())
            rc = findNotes(catalogue_, check_.keys, CompareStates::all, check_.notes);
        // Comes last because reportAll() and compareDigest() still take versions out of
        // soundAgain_. In quick mode, or when the catalogue can't be written, nothing is ever put
        // in, so this loop writes nothing.
        for (auto id = soundAgain_.begin(); rc.ok() && id != soundAgain_.end(); ++id)
            rc = catalogue_.forgetDamage(*id);
        return rc;
    }

private:
    Rc checkContainer(std::uint32_t container) {
        FileHandle file;
        ContainerMark mark;
        const Rc opened = store_.containers.openToRead(container, file, mark);
        if (opened == rc::tooManyOpen) return opened;  // that says nothing of the data
        // Stays 0 when the container could not be opened. checkStream() then finds that no stream
        // with data fits in, so all of these count as damaged, while empty ones pass.
        std::uint64_t size = 0;
        if (opened.ok())
            if (const Rc rc = sizeOf(file, size); rc.failed()) return rc;
        const Rc rc = forPlacedStreams(catalogue_, container, [&](const std::vector<PlacedStream>& versions) {
            // Opened for the versions handed over in this call and ended after them, so that no
            // moment stays open between two calls.
            moment_.emplace(sql_);
            Rc checked;
            for (auto version = versions.begin(); checked.ok() && version != versions.end(); ++version)
                checked = checkStream(*version, size);
            moment_.reset();
            return checked;
        });
        // A size of 0 also stands for a container that did not open, whose file can't be walked.
        return check_.quick || size == 0 || rc.failed() ? rc : checkDescriptions(container, file, mark);
    }

    // Judges one stream and sends it on: a piece to notePiece(), an unsound version to report(), a
    // sound one to soundAgain_ if its row still bears a damage mark. A failed result means that
    // the run can't go on, not that the stream is damaged.
    Rc checkStream(const PlacedStream& placed, std::uint64_t size) {
        if (threadStopRequested()) return rc::abortedByUser;
        const StoredStream& stream = placed.stream;
        if (!placed.isPiece) ++check_.versions;
        // With start 1000 and length 500 a container of 1400 bytes is too short, as 1500 is past
        // its end. An empty stream needs no container at all.
        const bool isThere = stream.length == 0 || stream.start + stream.length <= size;
        const Rc read = isThere && !check_.quick ? readAll(placed) : rc::success;
        // Lack of file handles must end the run here too, or a stream that nobody has read would
        // be marked as damaged.
        if (read == rc::tooManyOpen) return read;
        const bool sound = isThere && read.ok();
        // report() and notePiece() compare the place in the row with the one that was read, which
        // tells something only if the row is read after the moment has ended.
        if (!sound) moment_.reset();  // it may have moved since
        check_.bytes += stream.length;
        // Data can be added during the run, so the total is raised to what was done: with 1000
        // expected and 1200 read it is 1200 of 1200, never more than the whole.
        if (check_.progress && !check_.progress(check_.bytes, std::max(all_, check_.bytes)))
            return rc::abortedByUser;
        if (placed.isPiece) return notePiece(placed, sound);
        if (!sound) return report(placed);
        if (seals_.takeExposed())
            if (const Rc rc = report(placed, Finding::readable); rc.failed()) return rc;
        // It may have been out of reach for a time.
        if (check_.quick || stream.length == 0 || !sql_.canWrite()) return {};
        Rc rc;
        if (sql_.value(rc, "SELECT 1 FROM versions WHERE id = ? AND flags & ?", placed.id,
                       StoredVersion::isDamaged))
            soundAgain_.insert(placed.id);  // unless one of its pieces is not
        return rc;
    }

    // 0 when it is sound.
    Rc readAll(const PlacedStream& placed) {
        Rc rc = reader_.open(store_.containers, placed.stream, ContainerStore::Reader::windowSize);
        if (rc.failed()) return rc;
        if (!placed.isPiece) {
            // Small streams end in their own checksum. That of the whole is 0 then, as that of zeros.
            bool isLost = placed.stream.length != 0;
            rc = reader_.readAll(room_, [&](ByteView bytes) {
                // Turns false at the first block with a byte other than 0, and later blocks are
                // not looked through any more. If it is still true at the end, the data is taken
                // as lost although the reader found no error.
                isLost = isLost && std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; });
                return Rc();
            });
            if (rc.ok() && isLost) rc = rc::crcMismatch;
            return rc.ok() ? seals_.check(placed.id) : rc;
        }
        StoredPiece piece;
        // A piece is proved by what its row says of the chunk, so the row is needed first. If it
        // was removed meanwhile, the failure makes the piece unsound for now, and notePiece() lets
        // it go.
        rc = findPiece(sql_, placed.id, piece);
        if (rc.ok()) rc = proof_.begin(piece.chunk, piece.compressed);
        if (rc.ok()) rc = reader_.readAll(room_, [this](ByteView bytes) { return proof_.add(bytes); });
        return rc.ok() ? proof_.end() : rc;
    }

    // --- Pieces: whoever uses a damaged one is damaged ---

    Rc notePiece(const PlacedStream& placed, bool sound) {
        Rc rc;
        if (sound) {
            if (check_.quick || !sql_.canWrite() ||
                !sql_.value(rc, "SELECT 1 FROM pieces WHERE id = ? AND damaged <> 0", placed.id))
                return rc;
            // The moment has to be over before the write. On the path for damaged pieces
            // checkStream() has already ended it.
            moment_.reset();
            return notePieceDamage(sql_, placed.id, false);
        }
        StoredPiece now;
        rc = findPiece(sql_, placed.id, now);
        // Removed or moved meanwhile: then its data was read and found sound.
        if (rc == rc::notFound || now.stream.container != placed.stream.container ||
            now.stream.start != placed.stream.start)
            return {};
        // Kept in memory besides the row, because a catalogue that can't be written never gets the
        // mark, and reportUsers() still has to know.
        damagedPieces_.insert(placed.id);
        return rc.ok() && sql_.canWrite() ? notePieceDamage(sql_, placed.id, true) : rc;
    }

    // A version counts as damaged when one of its pieces was found damaged in this run or has no
    // row, or when its packed list of pieces can't be unpacked.
    Rc reportUsers() {
        Rc rc;
        // A query that fails looks like a missing row here, so rc has to be asked before the users
        // are reported.
        const auto isDamaged = [&](std::uint64_t piece) {
            return damagedPieces_.contains(piece) ||
                   !sql_.value(rc, "SELECT 1 FROM pieces WHERE id = ?", piece);
        };
        std::vector<std::uint64_t> pieces;
        std::vector<PlacedStream> users;
        SqlRows rows = sql_.query(
            "SELECT version, container, start, pieces FROM usedPieces JOIN versions ON id = version");
        while (rows.next()) {
            const PlacedStream user = placeIn(rows);
            if (!unpackPieces(user.id, rows.bytes(3), pieces) || std::ranges::any_of(pieces, isDamaged))
                users.push_back(user);
        }
        if (rc.ok()) rc = rows.result();
        return rc.ok() ? reportAll(users) : rc;
    }

    // Versions that no container was asked for, because of what their rows say.
    Rc checkUnseen() {
        // A version of length 0 with one of these flags is lost, whatever its info says.
        constexpr std::uint16_t onlyWithData =
            StoredVersion::isPacked | StoredVersion::hasPieces | StoredVersion::hasChecks;
        std::vector<PlacedStream> lost;
        // Two cases by length. An empty version is picked if it has such a flag, or if it is a
        // file and no leader. One with data is picked if its container has no row, or has one
        // whose range from firstId to lastId leaves the version out.
        SqlRows rows = sql_.query(
            "SELECT * FROM objects o WHERE iif(length = 0, flags & ? OR (type = ? AND flags & ? = 0), NOT "
            "EXISTS (SELECT 1 FROM containers c WHERE c.id = o.container AND o.id BETWEEN firstId AND "
            "lastId))",
            onlyWithData, ObjType::file, StoredVersion::isLeader);
        while (rows.next()) {
            const StoredVersion version = readVersion(rows);
            ObjectInfo info;
            const bool mayBeEmpty = version.stream.length == 0 && (version.flags & onlyWithData) == 0;
            // Info that can't be read, or that has another client value than 1, proves no loss and
            // passes as empty. A file of client 1 with fileSize 500, nothing stored and no
            // migration state is reported.
            const bool isEmpty = info.read(version.info).failed() || info.client != 1 || info.fileSize == 0 ||
                                 (info.flags & ObjectInfo::migrationState) != 0;  // its data is on tape
            if (!mayBeEmpty || !isEmpty) lost.push_back({version.id, version.stream});
        }
        return rows.result().ok() ? reportAll(lost) : rows.result();
    }

    // --- Files in pieces have a digest that their client has made of the whole ---

    // Each is compared once, and the damaged ones again: later its pieces tell that they are what they were.
    // Those that have named their pieces by nothing weaker than SHA-256 need it not even once (pieces.h).
    Rc compareDigests() {
        Rc rc;
        const auto fact = [&](const char* name) {
            return sql_.value(rc, "SELECT value FROM facts WHERE name = ?", std::string_view(name))
                .value_or(0);
        };
        // Where no fact was kept yet and nextVersion is 500, versions 1 to 499 are compared and
        // both other facts become 500. If nextVersion is 800 in the next run, 500 to 799 are
        // taken, and below them just those marked as damaged.
        const std::int64_t first = fact("firstToCompare"), end = fact("nextVersion"),
                           proven = fact("piecesProve");
        std::vector<PlacedStream> versions;
        std::vector<bool> areProven;
        // Goes up by id in batches of at most 256, with last as the highest id seen. An empty
        // batch leaves the loop before versions.back() would be asked of it.
        for (std::uint64_t last = 0; rc.ok(); last = versions.back().id) {
            versions.clear();
            areProven.clear();
            SqlRows rows = sql_.query(
                "SELECT id, container, start, length, crc, flags FROM versions WHERE id > ? AND id < ? "
                "AND flags & ? AND (id >= ? OR flags & ?) ORDER BY id LIMIT 256",
                last, end, StoredVersion::hasPieces, first, StoredVersion::isDamaged);
            while (rows.next()) {
                versions.push_back({rows.number<std::uint64_t>(0),
                                    {rows.number<std::uint32_t>(1), rows.number<std::uint64_t>(2),
                                     rows.number<std::uint64_t>(3), rows.number<std::uint32_t>(4)}});
                // A version marked as damaged is not let off for its strong pieces: its digest has
                // to be made again before the mark may go.
                areProven.push_back(proven != 0 && rows.number(0) >= proven &&
                                    (rows.number<std::uint16_t>(5) & StoredVersion::isDamaged) == 0);
            }
            rc = rows.result();
            if (versions.empty()) break;
            for (std::size_t i = 0; i < versions.size() && rc.ok(); ++i)
                if (!areProven[i] || !hasStrongPieces(versions[i].id, rc)) rc = compareDigest(versions[i]);
        }
        // A run that failed or was stopped leaves both facts as they were, so the next one starts
        // from the same version.
        if (rc.failed() || !sql_.canWrite()) return rc;
        rc = sql_.run("INSERT OR REPLACE INTO facts VALUES('firstToCompare', ?)", end);
        // This one keeps the value it got first, while firstToCompare moves up with each full run.
        return rc.ok() ? sql_.run("INSERT OR IGNORE INTO facts VALUES('piecesProve', ?)", end) : rc;
    }

    bool hasStrongPieces(std::uint64_t version, Rc& rc) {
        std::vector<std::uint64_t> pieces;
        // If the list of pieces can't be had, the answer is no, and the version goes to
        // compareDigest() instead.
        return piecesOf(sql_, version, pieces).ok() && std::ranges::all_of(pieces, [&](std::uint64_t piece) {
                   return sql_
                       .value(rc, "SELECT 1 FROM pieces WHERE id = ? AND digestType = ?", piece,
                              DigestType::sha256)
                       .has_value();
               });
    }

    // What can't be read was reported before.
    Rc compareDigest(const PlacedStream& version) {
        Md5Value expected;
        std::vector<std::uint64_t> pieces;
        if (damaged_.contains(version.id) || !findDigest(version.stream, expected) ||
            piecesOf(sql_, version.id, pieces).failed())
            return {};
        pieces_.begin();
        // MD5 depends on the order of the bytes, so the pieces are announced and then taken in the
        // order of the version's own list.
        pieces_.expect(pieces);
        Digest md5(DigestType::md5);
        Rc rc = md5.DigestInit();
        std::vector<std::uint8_t> plain;
        for (std::size_t i = 0; i < pieces.size() && rc.ok(); ++i) {
            if (threadStopRequested() ||
                (check_.progress && !check_.progress(check_.bytes, std::max(all_, check_.bytes))))
                return rc::abortedByUser;
            const PieceReader::Piece* const piece = pieces_.take(sql_, i);
            // A refusal ends the whole run. A missing or unsound piece ends just this comparison,
            // since reportUsers() has dealt with the users of such pieces.
            if (pieces_.refusal().failed()) return pieces_.refusal();
            if (!piece || !piece->sound) return {};
            ByteView bytes = pieces_.bytesOf(*piece);
            // The digest is of the data before compression. The view points into plain from here
            // on, which the next compressed piece overwrites.
            if (piece->stored.compressed) {
                if (expandChunk(bytes, piece->stored.chunk.size, plain).failed()) return {};
                bytes = plain;
            }
            rc = md5.DigestData(bytes);
        }
        Md5Value found;
        if (rc.ok()) rc = md5.DigestFinal(found);
        if (rc.failed() || found == expected) return rc;
        // All pieces were sound and the whole still differs, so a mark from an earlier run must
        // not be cleared at the end.
        soundAgain_.erase(version.id);
        return report(version);
    }

    // That of a small file is not stored: it is made of its piece.
    bool findDigest(const StoredStream& stream, Md5Value& digest) {
        // Bounds the buffer below, whose size comes from the row.
        if (stream.length > mostBesideChunks) return false;
        std::vector<std::uint8_t> packed(static_cast<std::size_t>(stream.length)), verbs;
        if (reader_.open(store_.containers, stream).failed() || reader_.read(packed).failed() ||
            !reader_.sound() || !unpackBytes(packed, verbs))
            return false;
        // Goes from verb to verb until an EndDataStream has an MD5Value of full length. One of
        // another length is passed over, and running out of verbs means that there is no digest to
        // compare with.
        ByteView left = verbs;
        while (const auto verb = VerbView::of(left)) {
            const auto end = readVerb<verb::EndDataStream>(*verb);
            if (end && end->MD5Value.size() == digest.size()) {
                std::ranges::copy(end->MD5Value, digest.begin());
                return true;
            }
            left = left.subspan(verb->size());
        }
        return false;
    }

    // Differences are lost with the version that they were made to.
    Rc checkDeltas() {
        std::vector<PlacedStream> lost;
        const auto take = [&lost](SqlRows rows) {
            while (rows.next()) lost.push_back(placeIn(rows));
            return rows.result();
        };
        // First the deltas whose leader has no row any more, then those whose leader was found
        // damaged in this run.
        Rc rc = take(
            sql_.query("SELECT v.id, v.container, v.start FROM members m JOIN versions v ON v.id = m.member "
                       "WHERE m.type = ? AND m.leader NOT IN (SELECT id FROM versions)",
                       groupType::delta));
        // Nothing is reported inside this loop, because report() adds to damaged_, the very set
        // that is being walked.
        for (const std::uint64_t base : damaged_)
            if (rc.ok())
                rc =
                    take(sql_.query("SELECT v.id, v.container, v.start FROM members m JOIN versions v ON "
                                    "v.id = m.member WHERE m.leader = ? AND m.type = ?",
                                    base, groupType::delta));
        return rc.ok() ? reportAll(lost) : rc;
    }

    // No answer holds them: see long_texts.h.
    Rc checkTexts() {
        std::vector<PlacedStream> tooLong;
        SqlRows rows = sql_.query(
            "SELECT id, container, start FROM objects "
            "WHERE length(path) + length(name) + length(owner) + length(info) > ?",
            mostOfTexts);
        while (rows.next()) tooLong.push_back(placeIn(rows));
        return rows.result().ok() ? reportAll(tooLong) : rows.result();
    }

    // Backup sets are read by themselves and not through report(), which looks for a row in
    // objects. Quick mode just counts them.
    Rc checkSets() {
        for (const KeptSet& set : keptSets(store_)) {
            ++check_.versions;
            if (check_.quick) continue;
            const Rc rc = readKeptSet(set, [this](std::uint64_t bytes) -> Rc {
                check_.bytes += bytes;
                const bool goesOn =
                    !check_.progress || check_.progress(check_.bytes, std::max(all_, check_.bytes));
                return goesOn && !threadStopRequested() ? rc::success : rc::abortedByUser;
            });
            // A stop or a lack of file handles ends the run. Any other failure means that this set
            // is damaged, and the next one is still read.
            if (rc == rc::abortedByUser || rc == rc::tooManyOpen) return rc;
            if (rc.ok()) continue;
            ++check_.damages;
            DamagedObject object;
            object.node = set.node;
            object.name = u"backup set " + set.name;
            // The last part of the file name is taken with its backslash, so a file that ends in
            // \a.dat gives the directory, \sets and \a.dat. The name must contain a backslash, as
            // substr throws when rfind finds none.
            object.container = store_.directory() + u"\\sets" + set.file.substr(set.file.rfind(u'\\'));
            object.active = false;
            object.stored = dateFromTime(set.made);
            if (check_.damaged) check_.damaged(object);
        }
        return {};
    }

    // The query must select id, container and start first and in this order. These are what
    // report() needs to see whether a version has moved; the length is not filled in.
    static PlacedStream placeIn(const SqlRows& row) {
        PlacedStream version;
        row.read(version.id, version.stream.container, version.stream.start);
        return version;
    }
    // Those that were not before.
    Rc reportAll(const std::vector<PlacedStream>& versions) {
        Rc rc;
        for (const PlacedStream& version : versions) {
            // Done for each version in the list, even one reported before or after a failure, so
            // that none of them has its mark cleared at the end.
            soundAgain_.erase(version.id);
            if (rc.ok() && !damaged_.contains(version.id)) rc = report(version);
        }
        return rc;
    }

    // A readable finding has its own counter and callback. It neither makes the version damaged
    // nor marks its row.
    enum class Finding : std::uint8_t { damaged, readable };
    // Reads the row afresh, and passes over a version that was deleted or moved since, without
    // counting it. Damage is counted, kept in damaged_, told to the caller and marked in the
    // catalogue if that can be written.
    Rc report(const PlacedStream& version, Finding finding = Finding::damaged) {
        if (sql_.isGone()) return rc::dbCannotOpen;  // with its data, or on the way
        DamagedObject object;
        std::uint32_t fileSpaceId = 0;
        {
            // The block ends the life of this query before the lookups and the write that follow.
            SqlRows rows = sql_.query("SELECT * FROM objects WHERE id = ?", version.id);
            if (!rows.next()) return rows.result();  // deleted meanwhile
            StoredVersion now = readVersion(rows);
            // checkTexts() sends versions here whose texts are too long together, so they are cut
            // before names are made of them.
            cutLongTexts(now);
            // Or moved: then its data was read and found sound.
            if (now.stream.container != version.stream.container || now.stream.start != version.stream.start)
                return {};
            object.id = version.id;
            object.name = nameText(now.name.hl) + nameText(now.name.ll);
            object.container = store_.containers.pathOf(now.stream.container);
            // Damage that an earlier run has marked already is no news, so it does not set this.
            check_.hasNews |= finding == Finding::damaged && !(now.flags & StoredVersion::isDamaged);
            object.active = now.active();
            object.archived = now.name.repository == Repository::archive;
            object.isImage = now.name.type == ObjType::image;
            object.stored = dateFromTime(now.inserted);
            fileSpaceId = now.name.fileSpace;
        }
        StoredFileSpace fileSpace;
        StoredNode node;
        // Names of the file space and the node are an extra: if they can't be found, the finding
        // is told without them.
        if (catalogue_.findFileSpace(fileSpaceId, fileSpace).ok()) {
            object.fileSpace = nameText(fileSpace.name);
            if (catalogue_.findNode(fileSpace.node, node).ok()) object.node = toUtf16(node.name);
        }
        if (finding == Finding::readable) {
            ++check_.readable;
            if (check_.exposed) check_.exposed(object);
            return {};
        }
        ++check_.damages;
        // Keeps later steps from reporting the version again, and gives checkDeltas() the bases to
        // ask for.
        damaged_.insert(version.id);
        if (check_.damaged) check_.damaged(object);
        return sql_.canWrite() ? catalogue_.noteDamage(version.id) : rc::success;
    }

    // What is missing there is told again by the maintenance.
    Rc checkDescriptions(std::uint32_t container, const FileHandle& file, const ContainerMark& mark) {
        Rc rc;
        const auto size = sql_.value(rc, "SELECT size FROM containers WHERE id = ?", container);
        const auto told = sql_.value(rc, "SELECT told FROM containers WHERE id = ?", container);
        if (rc.failed() || !size || !told || !sql_.canWrite()) return rc;
        // Adds up the bytes of descriptions that the container really holds, to compare with the
        // sum in its row. If told is 900 and the walk finds 600, toldOf is set back to 0.
        std::int64_t found = 0;
        DescriptionWalk walk(file, mark, static_cast<std::uint64_t>(*size));
        while (walk.next()) found += static_cast<std::int64_t>(walk.place().end - walk.place().factsStart);
        // A walk that failed has not seen everything, so its smaller sum proves nothing and the
        // row stays as it is.
        if (found >= *told || walk.result().failed()) return {};
        return sql_.run("UPDATE containers SET toldOf = 0 WHERE id = ?", container);
    }

    ObjectStore& store_;
    ObjectCatalogue& catalogue_;
    SqlDatabase& sql_;
    std::optional<SqlMoment> moment_;  // of some streams: a question by itself takes a lock each time
    StoreCheck& check_;
    std::uint64_t all_ = 0;
    std::set<std::uint64_t> damaged_;
    ContainerStore::Reader reader_;
    std::vector<std::uint8_t> room_;
    ChunkProof proof_;
    PieceReader pieces_{store_.containers};
    // Members are initialised in the order of their declaration, and this one uses store_,
    // catalogue_ and check_, so those have to stay above it.
    SealCheck seals_{store_.containers, catalogue_, check_.keys};
    std::set<std::uint64_t> damagedPieces_, soundAgain_;
};

}  // namespace

std::string describe(const DamagedObject& object, bool withNode, const char* what) {
    const std::string node = withNode && !object.node.empty() ? toUtf8(object.node) + ": " : "";
    // An id of 0 stands for a backup set. It has a plain name instead of a path, and checkSets()
    // gives it active = false, which must not be shown as an older version.
    const bool isSet = object.id == 0;
    const std::string path = isSet ? toUtf8(object.name) : typedPathOf(object.fileSpace + object.name);
    return formatNarrow("%s: %s%s, stored %s%s", what, node, path, dateToString(object.stored),
                        object.active || isSet ? "" : ", an older version");
}

std::string describe(const StoreCheck& result) {
    const std::string what = formatNarrow("%llu versions, %s", result.versions, amountOf(result.bytes));
    if (result.damages != 0) return formatNarrow("%s: %llu damaged.", what, result.damages);
    // These results are no damage, but they forbid the stronger sentence below, so the text claims
    // no more than that nothing is damaged.
    if (result.unopened != 0 || result.readable != 0 || result.isEarlier || result.isUnknown ||
        result.isChanged())
        return what + ": nothing is damaged.";
    // A quick check has compared lengths and read no data, so it may say that everything is there,
    // not that it is unchanged.
    return what + (result.quick ? ": everything is there." : ": everything is as it was stored.");
}

// The total is the divisor and must be above 0. 250 of 1000 gives 25 %, and fractions are cut off,
// not rounded.
std::string describeProgress(std::uint64_t done, std::uint64_t all) {
    return formatNarrow("%s of %s read, %llu %%", amountOf(done), amountOf(all), done * 100 / all);
}

// Compares the containers in the catalogue with the files on disk by id and size, without opening
// any stream. If the catalogue or the list of files can't be had, the answer is false, so false
// does not prove that all is there.
bool isDataMissing(ObjectStore& store) {
    CataloguePool::Lease catalogue;
    if (store.catalogues.borrow(catalogue).failed()) return false;
    // First: they only grow while somebody writes.
    std::vector<ContainerOnDisk> noted, onDisk;
    // Containers without live data are left out, so their files may be missing or short without
    // being noticed here.
    SqlRows rows = catalogue->sql().query("SELECT id, size FROM containers WHERE live > 0");
    while (rows.next()) noted.push_back({rows.number<std::uint32_t>(0), rows.number<std::uint64_t>(1)});
    if (store.containers.list(onDisk).failed()) return false;
    // lower_bound below needs the list in order of id.
    std::ranges::sort(onDisk, {}, &ContainerOnDisk::id);
    return std::ranges::any_of(noted, [&](const ContainerOnDisk& one) {
        const auto found = std::ranges::lower_bound(onDisk, one.id, {}, &ContainerOnDisk::id);
        // A larger file is fine, as it may have grown after the rows were read. A container noted
        // with 4096 bytes is missing data if its file has 4000.
        return found == onDisk.end() || found->id != one.id || found->size < one.size;
    });
}

// The lease has to outlive the Checking object, which keeps references to the catalogue and to its
// database.
Rc checkStore(ObjectStore& store, StoreCheck& check) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    return Checking(store, *catalogue, check).run();
}

}  // namespace zar
