// Reads the small files of a transaction before their turn comes, with a crew of threads, so
// that the consumer finds them in memory and only sends.
//
// What does not go smoothly is forgotten: a file that can't be opened or read, or that changes,
// is read again by the consumer at its turn, and that is when somebody hears of it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "backup/transaction_item.h"
#include "base/crew.h"
#include "filedata/backup_stream.h"

namespace zar {

// The whole data stream of an object that did not change while it was read.
class ReadyData {
public:
    // Null when it must be read at its turn.
    static std::unique_ptr<ReadyData> of(const TxnItem& item, sendMarkerState marker);

    // As fioRead.
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker);

private:
    // What one read gave: bytes of one part of the stream.
    struct Piece {
        std::size_t end;
        sendMarkerState marker;
    };
    std::vector<std::uint8_t> bytes_;
    std::vector<Piece> pieces_;
    std::size_t piece_ = 0, position_ = 0;
};

class ReadAhead {
public:
    // The items stay where they are until the end of this object.
    ReadAhead(Crew& crew, std::span<const TxnItem> items, sendMarkerState marker);
    ~ReadAhead();
    ReadAhead(const ReadAhead&) = delete;
    ReadAhead& operator=(const ReadAhead&) = delete;

    // For an item whose turn it is; later calls are for later ones. Null: it is to be read now.
    std::unique_ptr<ReadyData> take(const TxnItem& item);

private:
    struct Reading {
        std::size_t index;
        std::atomic<bool> done{false};
        std::unique_ptr<ReadyData> data;
    };

    bool isReadAhead(const TxnItem& item) const;
    void readOn(std::size_t index);
    void begin(std::span<Reading* const> readings);
    void finish(Reading& reading);

    Crew& crew_;
    const std::span<const TxnItem> items_;
    const sendMarkerState marker_;
    std::atomic<bool> stopped_{false};
    std::size_t next_ = 0;          // nothing from here on was begun
    std::deque<Reading> underWay_;  // in the order of the items
};

}  // namespace zar
