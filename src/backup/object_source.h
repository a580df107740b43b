// Where the bytes of an object that is sent come from: its data stream, and afterwards the
// answer to whether it is still what its attributes say.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "backup/transaction_item.h"
#include "base/rc.h"
#include "filedata/fio.h"

namespace zar {

class ObjectSource {
public:
    Rc open(const TxnItem& item);
    // As fioRead.
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) {
        return fioRead(*file_, room, count, &marker);
    }
    // After the last read. It tells whether the object changed since its attributes were read.
    Rc close(const TxnItem& item, bool& changed);

private:
    fioHandlePtr file_;
};

}  // namespace zar
