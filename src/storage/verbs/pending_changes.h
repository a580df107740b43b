// What a client has sent since BeginTxn. Verbs that change something are kept as
// they came, the data behind each insert goes to a container at once, and the
// commit carries all of it out: first the data reaches the disk, then the
// catalogue learns of it, in one step. Until then nobody sees anything, and
// whatever ends the transaction otherwise leaves nothing behind.
//
// The first fault decides: later verbs are taken and dropped, and the answer to
// EndTxn is its reason.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/digest.h"
#include "session/conversation/buffer_lease.h"
#include "storage/containers/containers.h"
#include "storage/containers/packing_writer.h"
#include "storage/containers/part_sums.h"
#include "storage/containers/pieces.h"
#include "storage/containers/stored_verbs.h"
#include "storage/verbs/change_context.h"
#include "storage/verbs/verb_families.h"
#include "wire/data_verbs.h"
#include "wire/dedup_verbs.h"

namespace zar {

class PendingChanges {
public:
    explicit PendingChanges(ChangeContext context) : context_(context) {}
    ~PendingChanges() { forget(); }
    PendingChanges(const PendingChanges&) = delete;
    PendingChanges& operator=(const PendingChanges&) = delete;

    void begin();
    bool open() const { return open_; }

    // A sound verb that changes something.
    void record(const ChangeRow& row, const VerbView& verb);
    // Data of the object that was inserted last. rc::outOfSequence when there is none.
    Rc data(const VerbView& verb);

    void fail(std::uint16_t reason) {
        if (reason_ == 0) reason_ = reason;
    }
    // Once what has come was written.
    bool isWellSoFar();
    // 0 while all is well.
    std::uint16_t reason() const { return reason_; }

    // Answers the reason for an abort, 0 when everything is committed. `leader` is the
    // id of a group leader that was inserted.
    // A transaction whose answer was lost is known when it comes again, and answered as before.
    std::uint16_t commit(std::uint64_t& leader);
    void forget();
    // The client has signed off: it knows of all that was committed.
    void allIsHeard();

private:
    struct Recorded {
        ByteView verb;  // in verbs_
        const ChangeRow* row;
        std::size_t stream = 0;  // its number with the packer
        std::size_t pieces = 0;  // of pieces_, where those of the next one begin
        bool isPacked = false;
        std::uint64_t length = 0;  // of the stream as it came
        std::uint32_t checksum = 0;
        std::vector<std::uint8_t> checks{};
    };

    std::uint16_t carryOut(std::uint64_t& leader);
    ByteView keep(ByteView verb);
    Rc markOf(Sha1Value& mark) const;
    Rc rememberCommit(SqlDatabase& sql, const Sha1Value& mark, const ChangeRun& run);
    Rc findLastTime(SqlDatabase& sql, const Sha1Value& mark, bool& found, std::uint64_t& leader);
    void endStream();
    void tellDiskFailure(Rc rc) const;
    void giveUp(Rc rc);
    bool takeMemory();
    Rc openWriter();
    void shareRoom(ObjectCatalogue& catalogue);
    Rc append(const VerbView& verb);
    Rc beginPiece(const verb::DistDedupChunk& chunk);
    void endPiece();
    Rc appendBesideChunks(const VerbView& verb);
    bool isDigestOfPiece(const verb::EndDataStream& end);
    Rc keepPacked();

    ChangeContext context_;
    std::int64_t session_ = 0;  // once it has committed something
    bool open_ = false, inObject_ = false;
    bool settles_ = false;  // the commit has left long work behind
    std::uint16_t reason_ = 0;
    std::vector<std::vector<std::uint8_t>> verbs_;  // one behind the other, in blocks that don't move
    std::size_t verbBytes_ = 0;
    std::vector<Recorded> recorded_;
    std::size_t listed_ = 0;  // objects that their verbs name in lists
    std::size_t memory_ = 0;  // of the node's share
    ContainerStore::Writer writer_;
    PackingWriter packer_{writer_};
    StreamDigest digest_;
    bool atDataHeader_ = false;

    bool readInParts_ = false;  // the object may be
    PartSums parts_;

    // An object in chunks: they go to the container, and what else it has behind them.
    bool inChunks_ = false, inPiece_ = false;
    std::vector<std::uint8_t> besideChunks_;
    std::vector<SentPiece> pieces_;                                // of all objects
    std::vector<std::pair<std::size_t, std::size_t>> sentPieces_;  // of them, with their numbers as streams
    ProofsBehind proofs_;
    bool isSmall_ = false;  // the object is a single piece so far, and this one
    std::vector<std::uint8_t> smallPiece_;

    // Streams that are alike lie there once.
    std::vector<std::uint8_t> lastStream_;
    std::size_t lastPlace_ = 0;
    std::map<std::vector<std::uint8_t>, std::size_t> packed_;
};

}  // namespace zar
