// An object's data on its way: read, compressed and enciphered as the producer decided, sent.
//
// Metadata and data travel as two parts where the server knows markers. Each part begins with
// a header that tells how its bytes were treated, and is a compressed and enciphered stream
// of its own:
//
//      0  0x80                       6  check value of the encryption key: 4, or 0
//      1  version: 5                10  0; 1 for deduplicated data
//      2  1 when compressed
//      3  cipher: 0x80 + its bit, or 0
//      4  build and modification of the writer: 2 x 1
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "backup/data_verbs.h"
#include "backup/object_source.h"
#include "backup/read_ahead.h"
#include "reduction/cipher.h"
#include "reduction/lzw.h"

namespace zar {

class FileDataSender {
public:
    // Without data that was read before its turn the object is read now.
    FileDataSender(const SendContext& context, TxnItem& item, std::unique_ptr<ReadyData> ready)
        : context_(context), item_(item), verbs_(context), ready_(std::move(ready)) {}

    // How the streams of all objects are cut for this server.
    static sendMarkerState markerFor(SessionObject& session);

    // Before the server hears of the object: one that can't be opened costs no transaction.
    Rc open();
    // The result is that of sdSendObj. Fills the byte counts of the item.
    Rc SendFileData();

private:
    static constexpr std::size_t headerSize = 11;

    Rc createCipher();
    Rc sendStream();
    Rc UncompressedFileSend();
    Rc TransformedFileSend();
    Rc settleChange();
    Rc read(std::span<std::uint8_t> room, std::size_t& count) {
        return ready_ ? ready_->read(room, count, marker_) : source_.read(room, count, marker_);
    }

    // --- Parts ---
    bool partBegins();
    void putHeader(std::span<std::uint8_t> room) const;
    Rc beginPart(bool compressed);
    Rc endPart(bool isLast);

    // --- Bytes of a part ---
    // A block fits one verb, also when it does not get smaller.
    std::size_t blockSize() const { return verbs_.capacity() - headerSize - 2 * largestCipherBlock; }
    Rc put(ByteView bytes);
    Rc compress(ByteView bytes);
    Rc encipher(Piece piece, ByteView bytes);
    Rc sendVerb();
    bool hasGrown() const;  // by being compressed
    Rc goOnUncompressed();

    const SendContext& context_;
    TxnItem& item_;
    DataVerbs verbs_;
    std::unique_ptr<ReadyData> ready_;
    ObjectSource source_;
    std::unique_ptr<Crypto> cipher_;
    std::unique_ptr<cmCompressObj> compressor_;

    sendMarkerState marker_;
    bool begun_ = false;

    std::size_t areaSize_ = 0;
    std::unique_ptr<std::uint8_t[]> input_, compressed_;
    ByteView block_;  // that was read last
    struct {
        bool open = false, compressed = false, sent = false;
        bool mayBeginAgain = true;
        std::uint64_t read = 0, produced = 0;
    } part_;
};

}  // namespace zar
