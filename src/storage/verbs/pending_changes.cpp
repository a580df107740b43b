/*
 * Gathers the changes of a client's transaction and carries them out together at its end. Verbs
 * are kept in memory while their data goes through the packer into a container. Commit then puts
 * the containers on disk and runs all recorded changes in one transaction of the catalogue. A
 * failure before that is only noted: later data is taken and dropped, and commit gives the reason.
 * A mark of each commit with new objects lets a client that lost the answer send the same again
 * without storing it twice.
 */
#include "storage/verbs/pending_changes.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "options/codes.h"
#include "platform/names/path_map.h"
#include "reduction/cipher.h"
#include "session/codes.h"
#include "storage/catalogue/new_nodes.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/disk_failures.h"
#include "storage/maintenance.h"
#include "storage/verbs/change_run.h"
#include "verbs/packed_holes.h"
#include "wire/archive_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/object_info.h"

namespace zar {
namespace {

// Far beyond what a transaction of the announced size takes.
constexpr std::size_t mostVerbBytes = 64 << 20, mostInserts = 0xFFFF, mostChanges = 0x2000;
// Memory is asked for in steps of at least this size, 1 MiB, rather than for each verb.
constexpr std::size_t step = 1 << 20;
constexpr std::size_t largestSmallPiece = 64 << 10;
// Of a stream without chunks: a directory's, a link's, or that of a file of a few lines.
constexpr std::uint64_t largestPacked = 1024;
constexpr std::size_t longestShared = 256;
constexpr std::size_t dataHeaderSize = 11;  // in front of the data of each object

// Such objects are read in parts: see ObjectRtrvPartial.
bool isOfApplication(const VerbView& verb) {
    constexpr std::uint8_t application = 2;
    ObjectInfo info;
    // The four kinds are tried in turn until one can be read along with its attributes. The later
    // ones are then skipped, so info holds those of the one that fitted.
    const auto read = [&]<class Verb>(Verb insert) {
        return readVerb(verb, insert).ok() && info.read(insert.objInfo).ok();
    };
    return (read(verb::BackInsNormEnhanced()) || read(verb::BackInsEnhanced()) || read(verb::BackInsNorm()) ||
            read(verb::BackIns())) &&
           info.client == application;
}

// A list counts for all that it names.
std::size_t objectsIn(const VerbView& verb) {
    if (const auto group = readVerb<verb::GroupHandler>(verb)) return group->objList.size();
    if (const auto signal = readVerb<verb::ObjectSignal>(verb)) return signal->versIdList.size();
    return 0;
}

// Compressed or enciphered by the client. What it makes of holes still gets much smaller.
bool isReduced(ByteView data) {
    // The length is tested first, as the bytes behind it may be missing.
    return data.size() >= dataHeaderSize && (data[2] != 0 || data[3] != 0) &&
           sizeOfHole(data.subspan(dataHeaderSize)) == 0;
}

}  // namespace

void PendingChanges::begin() {
    forget();
    open_ = true;
}

// Used before a transaction and after it, whatever its outcome. It gives back the memory counted
// for the node and closes the writer, so every way out of commit has to pass here. The session's
// number stays, as it belongs to all of its transactions.
void PendingChanges::forget() {
    (void)proofs_.finish();
    open_ = inObject_ = inChunks_ = inPiece_ = false;
    reason_ = 0;
    verbs_.clear();
    verbBytes_ = 0;
    recorded_.clear();
    listed_ = 0;
    pieces_.clear();
    sentPieces_.clear();
    packer_.forget();
    writer_.close();
    // With 0 keepPacked no longer trusts lastStream_, whose place belonged to the transaction that
    // is over.
    lastPlace_ = 0;
    packed_.clear();
    if (memory_ != 0)
        (void)context_.store.sessions.takeMemory(context_.node, -static_cast<std::ptrdiff_t>(memory_));
    memory_ = 0;
    // clear() keeps the room of a vector. After a large transaction it is exchanged for an empty
    // one, so that the memory is really released.
    if (pieces_.capacity() * sizeof(SentPiece) > step) std::vector<SentPiece>().swap(pieces_);
}

// What a transaction keeps in memory until its end counts for its node, some at a time.
bool PendingChanges::takeMemory() {
    const std::size_t used = verbBytes_ + besideChunks_.size() + recorded_.size() * sizeof(Recorded) +
                             pieces_.size() * sizeof(SentPiece) +
                             sentPieces_.size() * sizeof(sentPieces_[0]) + packer_.memory();
    // Nothing is asked for until a whole step has come together. With 0 taken so far, 1048575
    // bytes pass for free, and at 1048576 all of them are taken.
    if (used < memory_ + step) return true;
    const std::size_t more = used - memory_;
    // When this is refused memory_ stays as it was, so forget gives back exactly what was taken.
    if (!context_.store.sessions.takeMemory(context_.node, static_cast<std::ptrdiff_t>(more))) return false;
    memory_ = used;
    return true;
}

void PendingChanges::endStream() {
    // Both record and commit call this, also for verbs without data; the exchange makes sure that
    // an object is ended once.
    if (!std::exchange(inObject_, false) || !writer_.open() || reason_ != 0) return;
    endPiece();
    Recorded& object = recorded_.back();
    // This is where the object's pieces end in the common list. They begin where those of the verb
    // before ended, which is how carryOut finds them.
    object.pieces = pieces_.size();
    object.isPacked = std::exchange(inChunks_, false);
    Rc rc;
    if (!object.isPacked) {
        object.length = packer_.sums().length;
        object.checksum = packer_.sums().checksum;
        // A stream of 800 bytes is taken back from the packer and packed for itself; one of 1025
        // bytes, or an empty one, is ended as a stream of its own.
        object.isPacked = object.length != 0 && object.length <= largestPacked;
        if (object.isPacked) {
            rc = packer_.takeBack(besideChunks_);
        } else {
            if (readInParts_) {
                parts_.sums = packer_.sums().all();
                object.checks = parts_.pack();
            }
            object.stream = packer_.end();
        }
    } else {
        // For an object in chunks this is the length of what lies beside them, with the marks of
        // the pieces but without their data.
        object.length = besideChunks_.size();
        object.checksum = streamChecksum(besideChunks_, 0);
    }
    if (rc.ok() && object.isPacked) rc = keepPacked();
    if (rc.failed()) giveUp(rc);
}

// Of the container: the catalogue tells its own.
void PendingChanges::tellDiskFailure(Rc rc) const {
    if (rc == rc::ioFailure && writer_.open())
        zar::tellDiskFailure(typedPathOf(context_.store.containers.pathOf(writer_.place().container)));
}

void PendingChanges::giveUp(Rc rc) {
    // Has to come before the writer is closed, as the message names the container that it has
    // open.
    tellDiskFailure(rc);
    fail(abortReason::of(rc));
    packer_.forget();
    writer_.close();  // others may wait for its room
}

// Most are the same as the one before.
Rc PendingChanges::keepPacked() {
    // A stream equal to the last one takes over its place without being packed again. A place of 0
    // means that there is none yet.
    if (besideChunks_ != lastStream_ || lastPlace_ == 0) {
        std::vector<std::uint8_t> packed;
        packChecked(besideChunks_, packed);
        std::size_t unshared = 0;
        // Looking up a new key puts a 0 there, which is filled in once the bytes are written.
        // Longer ones are counted in a variable of their own and so are written each time.
        std::size_t& place = packed.size() <= longestShared ? packed_[packed] : unshared;
        if (place == 0) {
            packer_.begin();
            packer_.leaveAsItIs();
            if (const Rc rc = packer_.append(packed); rc.failed()) return rc;
            place = packer_.end();
        }
        lastPlace_ = place;
        lastStream_.swap(besideChunks_);
    }
    recorded_.back().stream = lastPlace_;
    return {};
}

void PendingChanges::record(const ChangeRow& row, const VerbView& verb) {
    // Has to come first, as it completes the object at the end of recorded_, which is no longer
    // the last one after this.
    endStream();
    // Set even if the transaction has already failed: the data that follows is then dropped and
    // not taken for a breach of order.
    inObject_ = row.data == Data::follows;
    readInParts_ = inObject_ && isOfApplication(verb);
    parts_.clear();
    if (reason_ != 0) return;
    // Others wait until the last of them is carried out.
    const std::size_t most =
        inObject_ ? mostInserts : std::max<std::size_t>(mostChanges, 2 * context_.settings.txnGroupLimit);
    listed_ += objectsIn(verb);
    // The verb itself and all objects named in lists so far count towards the limit, which is
    // lower for a verb without data unless the session allows large transactions.
    if (verbBytes_ + verb.size() > mostVerbBytes || recorded_.size() + listed_ >= most || !takeMemory())
        return fail(abortReason::system);
    // The present number of pieces is both the start for an object with data and the end for a
    // verb without any, whose share is then empty.
    recorded_.push_back({keep(verb.bytes()), &row, {}, pieces_.size()});
    packer_.begin();
    digest_.begin();
    atDataHeader_ = true;
}

ByteView PendingChanges::keep(ByteView verb) {
    constexpr std::size_t blockSize = 64 << 10;
    // A block is filled only as far as the room reserved for it, so it never moves and the views
    // kept in recorded_ stay valid. With 60 KiB used, a verb of 5 KiB opens a new block; one of
    // more than 64 KiB gets a block of its own size.
    if (verbs_.empty() || verbs_.back().capacity() - verbs_.back().size() < verb.size())
        verbs_.emplace_back().reserve(std::max(blockSize, verb.size()));
    std::vector<std::uint8_t>& block = verbs_.back();
    block.insert(block.end(), verb.begin(), verb.end());
    verbBytes_ += verb.size();
    return ByteView(block).last(verb.size());
}

Rc PendingChanges::openWriter() {
    if (writer_.open()) return {};
    ContainerStore& containers = context_.store.containers;
    ContainerStore::TriesForRoom tries(containers, writer_);
    Rc rc;
    do {
        // The lease lives only inside the loop's body, so the connection is given back before
        // another try for room.
        CataloguePool::Lease catalogue;
        rc = context_.store.catalogues.borrow(catalogue);
        if (rc.ok()) rc = containers.borrow(*catalogue, writer_);
        if (rc.ok() && context_.node != 0) shareRoom(*catalogue);
    } while (rc == rc::diskFull && tries.again());
    return rc;
}

void PendingChanges::shareRoom(ObjectCatalogue& catalogue) {
    const ContainerStore::Room room = context_.store.containers.room();
    // That is less than an eighth: of 800 GB in all, from just below 100 GB. Only then is the
    // catalogue asked whether the node is new.
    const bool isNearlyScarce = room.left < room.all / 8;
    Rc rc;
    writer_.writeFor({.node = context_.node,
                      .name = context_.session.client.node,
                      .isNew = isNearlyScarce && isNewNode(catalogue, context_.node, secondsNow()),
                      .isAlone = !catalogue.sql().value(
                          rc, "SELECT 1 FROM nodes WHERE id NOT IN (0, ?) LIMIT 1", context_.node)});
}

Rc PendingChanges::data(const VerbView& verb) {
    // The only failure that is returned. Those of the data itself are noted by giveUp and told at
    // the commit.
    if (!inObject_) return rc::outOfSequence;
    if (reason_ != 0) return {};
    Rc rc = openWriter();
    if (rc.ok()) rc = append(verb);
    if (rc.failed()) giveUp(rc);
    return {};
}

Rc PendingChanges::append(const VerbView& verb) {
    const bool isData = verb.is<verb::Data>() || verb.is<verb::ExtData>();
    if (inPiece_ && isData) {
        proofs_.add(verb.body());
        // Once the piece has grown too large this stays false. With 40 KiB gathered, another 30
        // KiB make more than 64, and the copy is no longer continued or used.
        isSmall_ &= smallPiece_.size() + verb.body().size() <= largestSmallPiece;
        if (isSmall_) smallPiece_.insert(smallPiece_.end(), verb.body().begin(), verb.body().end());
        return packer_.append(verb.body());
    }
    // Any verb other than data ends the piece, also the one that begins the next.
    endPiece();
    if (const auto chunk = readVerb<verb::DistDedupChunk>(verb)) return beginPiece(*chunk);
    if (inChunks_) return appendBesideChunks(verb);
    if (const auto end = readVerb<verb::EndDataStream>(verb)) {
        // The digest covers the verbs before this one, which is why the end is compared with it
        // and not added.
        if (!digest_.isThat(end->MD5Value)) return rc::crcMismatch;
    } else {
        digest_.add(verb);
    }
    // Only the first data behind another verb has the header that isReduced reads. The exchange
    // stands after isData, so that other verbs don't use up the mark.
    if (isData && std::exchange(atDataHeader_, false) && isReduced(verb.body())) packer_.leaveAsItIs();
    if (!isData) atDataHeader_ = true;
    if (readInParts_) {
        // As long as every run so far was all header, no data has come yet, and this verb holds
        // the data header too. In a first verb of 1004 bytes with a body of 1000, the leading 15
        // are header and 989 are data; in later ones the whole body is data.
        const bool isFirst = isData && std::ranges::all_of(parts_.runs, [](const VerbRun& run) {
                                 return run.header == run.size;
                             });
        const std::size_t data = isData ? verb.body().size() : 0, header = isFirst ? dataHeaderSize : 0;
        parts_.addVerb(static_cast<std::uint32_t>(verb.size()),
                       static_cast<std::uint32_t>(verb.size() - (data > header ? data - header : 0)));
    }
    return packer_.append(verb.bytes());
}

// --- Chunks ---

// The digest of a small file is made again when somebody wants the file: see retrieval.cpp.
Rc PendingChanges::appendBesideChunks(const VerbView& verb) {
    if (besideChunks_.size() + verb.size() > mostBesideChunks || !takeMemory()) return rc::noMemory;
    auto end = readVerb<verb::EndDataStream>(verb);
    // An end without a digest is taken only for an object of exactly one piece.
    if (end && end->MD5Value.empty() && pieces_.size() != recorded_.back().pieces + 1) return rc::crcMismatch;
    if (!end || end->MD5Value.empty() || !isDigestOfPiece(*end)) {
        besideChunks_.insert(besideChunks_.end(), verb.bytes().begin(), verb.bytes().end());
        return {};
    }
    std::array<std::uint8_t, 64> room{};
    // The digest can be made again from the piece, so it is left out. Without it the ends of
    // different small files can be the same bytes, which lets keepPacked find them equal.
    end->MD5Value = {};
    if (const Rc rc = writeVerb(*end, room); rc.failed()) return rc;
    // The room is larger than the verb: only as many bytes are kept as its own header tells.
    besideChunks_.insert(besideChunks_.end(), room.begin(),
                         room.begin() + static_cast<std::ptrdiff_t>(VerbView::of(room)->size()));
    return {};
}

bool PendingChanges::isDigestOfPiece(const verb::EndDataStream& end) {
    Md5Value value;
    return isSmall_ && digestOf(DigestType::md5, smallPiece_, value).ok() &&
           std::ranges::equal(value, end.MD5Value);
}

Rc PendingChanges::beginPiece(const verb::DistDedupChunk& chunk) {
    if (!takeMemory()) return rc::noMemory;
    SentPiece& piece = pieces_.emplace_back();
    if (chunk.SHAvalue.size() != piece.chunk.digest.size() || chunk.chunkLength == 0 ||
        chunk.chunkLength > largestPiece)
        return rc::crcMismatch;
    std::ranges::copy(chunk.SHAvalue, piece.chunk.digest.begin());
    piece.chunk.size = chunk.chunkLength;
    if (chunk.version < verb::withSha256) piece.chunk.type = DigestType::sha1;
    piece.compressed = chunk.compressed != 0;
    // True only for the first piece of an object that comes with its data, as it is and not under
    // SHA-1. A second piece sets it to false, since the digest of the whole file is then no longer
    // that of one piece.
    isSmall_ = !inChunks_ && chunk.sendData != 0 && !piece.compressed && piece.chunk.type != DigestType::sha1;
    smallPiece_.clear();
    // What came before the first chunk went to the packer as an ordinary stream. It is taken back
    // here, so that it stands in front of the first mark.
    if (!std::exchange(inChunks_, true))
        if (const Rc rc = packer_.takeBack(besideChunks_); rc.failed()) return rc;
    // The mark keeps the place of the piece among the other verbs, also when the client sends no
    // data for it.
    putPieceMark(besideChunks_, piece.chunk.size);
    inPiece_ = chunk.sendData != 0;
    if (!inPiece_) return {};
    packer_.begin();
    packer_.leaveUnsummed();  // its digest is proven
    if (piece.compressed) packer_.leaveAsItIs();
    proofs_.begin(piece.chunk, piece.compressed);
    return {};
}

void PendingChanges::endPiece() {
    // The piece is noted by its number, as the list may move when it grows. What the packer
    // returns is turned into a place only at the commit.
    if (std::exchange(inPiece_, false)) sentPieces_.emplace_back(pieces_.size() - 1, packer_.end());
}

bool PendingChanges::isWellSoFar() {
    if (reason_ == 0)
        if (const Rc rc = packer_.catchUp(); rc.failed()) giveUp(rc);
    return reason_ == 0;
}

std::uint16_t PendingChanges::commit(std::uint64_t& leader) {
    endStream();
    if (reason_ == 0)
        if (const Rc rc = packer_.finish(); rc.failed()) giveUp(rc);
    // Asked even after another failure. The places below are filled in only when all pieces have
    // proved to match their digests.
    if (const Rc rc = proofs_.finish(); rc.failed()) fail(abortReason::of(rc));
    if (reason_ == 0)
        for (const auto& [piece, stream] : sentPieces_) pieces_[piece].stream = packer_.placeOf(stream);
    leader = 0;
    if (reason_ != 0 || recorded_.empty()) {
        const std::uint16_t reason = reason_;
        forget();
        return reason;
    }
    ContainerStore::TriesForRoom tries(context_.store.containers, writer_);
    // On a full disk even this needs some room first.
    const auto removes = [](const Recorded& recorded) { return recorded.row->data == Data::goes; };
    bool tookReserve = false;
    // First another container is tried. Only if every change removes something is the copy of the
    // catalogue given up to make room.
    const auto findsRoom = [&] {
        if (tries.again()) return true;
        if (!std::ranges::all_of(recorded_, removes) || !context_.store.giveUpCatalogueCopy()) return false;
        return tookReserve = true;
    };
    std::uint16_t reason;
    // Each try begins with a new transaction and a new ChangeRun, so nothing of the last one is
    // carried over.
    do {
        reason = carryOut(leader);
    } while (reason == abortReason::noSpace && findsRoom());
    // The commit already stands, so a failure here does not change the answer.
    if (std::exchange(settles_, false)) (void)settleVersions(context_.store, context_.settings.policy);
    forget();
    if (tookReserve || reason == 0) context_.store.keepReserve();  // for the next ones
    return reason;
}

// The verbs with all names and attributes, and what tells the data: a client that has lost the
// answer sends the same again.
Rc PendingChanges::markOf(Sha1Value& mark) const {
    // Each record adds 12 bytes, 8 for its length and 4 for its checksum, so two of them need 24
    // before the digests of the pieces. These tell apart transactions with the same verbs but
    // other data.
    std::vector<std::uint8_t> data(recorded_.size() * 12 + pieces_.size() * sizeof(Sha1Value));
    ByteWriter writer(data);
    for (const Recorded& recorded : recorded_) {
        writer.u64(recorded.length);
        writer.u32(recorded.checksum);
    }
    for (const SentPiece& piece : pieces_) writer.put(piece.chunk.digest);
    Digest digest(DigestType::sha1);
    Rc rc = digest.DigestInit();
    for (const std::vector<std::uint8_t>& block : verbs_)
        if (rc.ok()) rc = digest.DigestData(block);
    if (rc.ok()) rc = digest.DigestData(data);
    return rc.ok() ? digest.DigestFinal(mark) : rc;
}

Rc PendingChanges::findLastTime(SqlDatabase& sql, const Sha1Value& mark, bool& found, std::uint64_t& leader) {
    {
        // An earlier commit counts only if all its new versions are still active. With first 100
        // and number 103, the ids 100 to 102 are counted and have to be as many as were noted
        // then.
        SqlRows row = sql.query(
            "SELECT leader FROM lastCommits WHERE node = ? AND mark = ? AND session <> ? AND "
            "objects = (SELECT count(*) FROM versions WHERE id >= first AND id < number AND "
            "ended IS NULL)",
            context_.node, ByteView(mark), session_);
        found = row.next();
        if (row.result().failed()) return row.result();
        if (found) leader = row.number<std::uint64_t>(0);
    }
    // 0 means that the session has no number yet, so a random 0 is drawn again. The shift keeps
    // the number from being negative.
    while (session_ == 0) {
        std::array<std::uint8_t, 8> random;
        if (const Rc rc = utRand(random); rc.failed()) return rc;
        session_ = static_cast<std::int64_t>(ByteReader(random).u64() >> 1);
    }
    return {};
}

// One without new objects does no harm when it is carried out twice.
Rc PendingChanges::rememberCommit(SqlDatabase& sql, const Sha1Value& mark, const ChangeRun& run) {
    const ObjectChanges& objects = run.objects;
    // An older entry of the session goes, as there is nothing in this commit that a repetition
    // could store twice.
    if (objects.inserted() == 0) return sql.run("DELETE FROM lastCommits WHERE session = ?", session_);
    return sql.run("INSERT OR REPLACE INTO lastCommits VALUES(?, ?, ?, ?, ?, ?, ?, ?)", session_,
                   context_.node, ByteView(mark), run.leader, run.now, objects.firstNumber(),
                   objects.number(), objects.inserted());
}

// Without a number the session has never tried to commit, and there is nothing to remove. The full
// setting has to be restored afterwards, because the connection goes back to the pool and others
// commit with it.
void PendingChanges::allIsHeard() {
    CataloguePool::Lease catalogue;
    if (session_ == 0 || context_.store.catalogues.borrow(catalogue).failed()) return;
    // Nobody waits for the disk: what remains is forgotten after a day.
    SqlDatabase& sql = catalogue->sql();
    (void)sql.run("PRAGMA synchronous = NORMAL");
    (void)sql.run("DELETE FROM lastCommits WHERE session = ?", session_);
    (void)sql.run("PRAGMA synchronous = FULL");
}

std::uint16_t PendingChanges::carryOut(std::uint64_t& leader) {
    Sha1Value mark;
    if (const Rc rc = markOf(mark); rc.failed()) return abortReason::of(rc);
    CataloguePool::Lease catalogue;
    if (const Rc rc = context_.store.catalogues.borrow(catalogue); rc.failed()) return abortReason::of(rc);
    if (!writer_.open())
        if (const Rc rc = context_.store.containers.borrow(*catalogue, writer_); rc.failed())
            return abortReason::of(rc);
    // The data has to be on disk before the catalogue refers to it; otherwise a crash could leave
    // entries that point to nothing.
    if (const Rc rc = writer_.sync(); rc.failed()) {
        tellDiskFailure(rc);
        return abortReason::of(rc);
    }
    // Stands in for the place of a verb that has no stream of its own.
    const StoredStream end = writer_.place();

    SqlTransaction transaction(catalogue->sql());
    if (transaction.begun().failed()) return abortReason::of(transaction.begun());
    // An administrator may have shut the node out, or removed it, since it has signed on.
    Rc found;
    const auto locked = catalogue->sql().value(found, "SELECT locked FROM nodes WHERE id = ?", context_.node);
    if (found.failed()) return abortReason::of(found);
    // A node whose row is gone counts as locked, which is what the 1 is for. Node 0 is not held to
    // this.
    if (context_.node != 0 && locked.value_or(1) != 0) return abortReason::notServed;
    bool known = false;
    if (const Rc rc = findLastTime(catalogue->sql(), mark, known, leader); rc.failed())
        return abortReason::of(rc);
    if (known) {
        // From now on it is this session that has to hear of it.
        Rc rc = catalogue->sql().run(
            "UPDATE OR REPLACE lastCommits SET session = ?1 WHERE node = ?2 AND mark = ?3 AND session <> ?1",
            session_, context_.node, ByteView(mark));
        // The changes are not carried out again: the answer is the one from before, with the
        // leader read from its entry.
        if (rc.ok()) rc = transaction.commit();
        return abortReason::of(rc);
    }

    ChangeRun run(*catalogue, context_);
    std::size_t pieces = 0;
    for (const Recorded& recorded : recorded_) {
        const auto verb = VerbView::of(recorded.verb);
        // With ends of 3 and 5, the first object gets pieces 0 to 2 and the second 3 and 4. For
        // this the start has to be moved on after every verb, also after one without pieces.
        run.stream = {recorded.stream != 0 ? packer_.placeOf(recorded.stream) : end, context_.node,
                      std::span(pieces_).subspan(pieces, recorded.pieces - pieces), recorded.isPacked,
                      recorded.checks};
        pieces = recorded.pieces;
        if (context_.store.catalogues.interrupted()) return abortReason::system;
        // A refusal leaves without a commit, so the verbs before it have no effect either.
        if (const std::uint16_t refused = recorded.row->change.carryOut(run, *verb)) return refused;
    }
    if (const std::uint32_t fileSpace = run.objects.backedUp(); fileSpace != 0 && !run.isNamed)
        if (const Rc rc = run.runsIn(fileSpace).begin({}, run.now); rc.failed()) return abortReason::of(rc);
    if (const Rc rc = run.objects.finish(end); rc.failed()) return abortReason::of(rc);
    // Written in the same transaction as the objects, so there is never one without the other.
    if (const Rc rc = rememberCommit(catalogue->sql(), mark, run); rc.failed()) return abortReason::of(rc);
    if (const Rc rc = transaction.commit(); rc.failed()) return abortReason::of(rc);
    // What follows is done only once the commit stands, as it tells others of the new state.
    writer_.keep(run.objects.number(), run.objects.description.facts());
    leader = run.leader;
    context_.store.changed = true;
    // What is left of it is decided, and waits for others: the clean-up does it, too.
    if (run.objects.leavesVersions()) settles_ = true;
    return 0;
}

}  // namespace zar
