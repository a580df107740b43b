// Puts an object's data stream into verbs: read, compressed and enciphered as the producer
// decided.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "backup/sending/data_verbs.h"
#include "backup/sending/object_source.h"
#include "backup/sending/packing_rules.h"
#include "backup/sending/packing_tools.h"

namespace zar {

class StreamPacker {
public:
    // All of them outlive it. The source is open when it begins.
    StreamPacker(const PackingRules& rules, PackingTools& tools, const TxnItem& item, ObjectSource& source,
                 DataVerbs& verbs, ByteCounts& bytes)
        : rules_(rules),
          tools_(tools),
          item_(item),
          source_(source),
          verbs_(verbs),
          bytes_(bytes),
          marker_(rules.marker) {}

    // Once. rc::grewCompressed: the object is to be sent again, as it is.
    Rc pack();

private:
    Rc packPlain();
    Rc packTransformed();
    Rc read(std::span<std::uint8_t> room, std::size_t& count) { return source_.read(room, count, marker_); }

    // --- Parts ---
    bool partBegins();
    void putHeader(std::span<std::uint8_t> room) const {
        putDataHeader(room, part_.compressed, cipher_, false);
    }
    Rc beginPart(bool compressed);
    Rc endPart(bool isLast);

    // --- Bytes of a part ---
    // A block fits one verb, also when it does not get smaller.
    std::size_t blockSize() const { return verbs_.capacity() - dataHeaderSize - 2 * largestCipherBlock; }
    Rc put(ByteView bytes);
    Rc compress(ByteView bytes);
    Rc encipher(Piece piece, ByteView bytes);
    Rc sendVerb();
    bool hasGrown() const;  // by being compressed
    Rc goOnUncompressed();

    const PackingRules& rules_;
    PackingTools& tools_;
    const TxnItem& item_;
    ObjectSource& source_;
    DataVerbs& verbs_;
    ByteCounts& bytes_;
    Crypto* cipher_ = nullptr;

    sendMarkerState marker_;
    bool begun_ = false;

    std::span<std::uint8_t> compressed_;  // on its way to the cipher
    ByteView block_;                      // that was read last
    struct {
        bool open = false, compressed = false, sent = false;
        bool mayBeginAgain = true;
        std::uint64_t read = 0, produced = 0;
    } part_;
};

}  // namespace zar
