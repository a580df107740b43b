// Puts the data stream of an enciphered object into verbs: packed and sealed in pieces, as one part. Threads
// that may help work on a large one's pieces while its owner reads and sends.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "backup/sending/data_verbs.h"
#include "backup/sending/object_source.h"
#include "backup/sending/packing_rules.h"
#include "backup/sending/packing_tools.h"
#include "reduction/sealing/sealer.h"

namespace zar {

class SealedPacker {
public:
    // All of them outlive it. The source is open when it begins.
    SealedPacker(const PackingRules& rules, PackingTools& tools, const TxnItem& item, ObjectSource& source,
                 DataVerbs& verbs, ByteCounts& bytes);
    ~SealedPacker();
    SealedPacker(const SealedPacker&) = delete;
    SealedPacker& operator=(const SealedPacker&) = delete;

    // Once.
    Rc pack();

private:
    struct Slot {
        std::span<std::uint8_t> area;
        std::size_t size = 0;
        bool isHole = false;  // so many zeros
        std::uint64_t number = 0;
        std::vector<std::uint8_t>* sealed = nullptr;
        std::atomic<bool> done{true};
        Rc rc;
    };

    Rc begin();
    Rc fill(Slot& slot);
    void seal(Slot& slot, Piece piece);
    void finish(Slot& slot);
    Rc send(Slot& slot);
    Rc put(ByteView bytes);

    PackingTools& tools_;
    const PackingRules& rules_;
    const TxnItem& item_;
    ObjectSource& source_;
    DataVerbs& verbs_;
    ByteCounts& bytes_;
    Crew* const crew_;

    sendMarkerState marker_;  // without parts
    bool ended_ = false;
    std::uint64_t hole_ = 0;  // zeros that come next
    std::size_t areaSize_;
    std::vector<Slot> slots_;  // in turn
    SealedKey key_{};
};

}  // namespace zar
