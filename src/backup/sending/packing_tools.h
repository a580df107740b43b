// What it takes to compress and encipher an object, apart from the object: a cipher with its
// key, tables, areas. Making them takes longer than many an object, so a consumer and its crew
// hand them on from one object to the next.
//
//     ToolBox::Lease tools = box.borrow();   // it goes back by itself
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "backup/transactions/transaction_item.h"
#include "reduction/cipher.h"
#include "reduction/lzw.h"

namespace zar {

class PackingTools {
public:
    // Null for an object that is not enciphered, or sealed, or with the reason.
    Crypto* cipherFor(const TxnItem& item, Rc& rc);
    cmCompressObj& compressor();
    // They hold until the next call for the same one.
    std::span<std::uint8_t> inputArea(std::size_t size) { return areaOf(input_, size); }
    std::span<std::uint8_t> outputArea(std::size_t size) { return areaOf(output_, size); }
    // One of several that are in use together. Nobody has written to it yet, or the last object has.
    std::span<std::uint8_t> blockArea(std::size_t index, std::size_t size);
    std::vector<std::uint8_t>& sealedArea(std::size_t index);

private:
    struct Area {
        std::unique_ptr<std::uint8_t[]> bytes;
        std::size_t size = 0;
    };
    static std::span<std::uint8_t> areaOf(Area& area, std::size_t size);

    std::unique_ptr<Crypto> cipher_;
    EncrAlg cipherIsFor_ = EncrAlg::none;
    std::unique_ptr<cmCompressObj> compressor_;
    Area input_, output_;
    std::vector<Area> blocks_;
    std::deque<std::vector<std::uint8_t>> sealed_;
};

class ToolBox {
public:
    struct GiveBack {
        ToolBox* box = nullptr;
        void operator()(PackingTools* tools) const { box->take(tools); }
    };
    using Lease = std::unique_ptr<PackingTools, GiveBack>;

    Lease borrow();

private:
    void take(PackingTools* tools);

    std::mutex mutex_;
    std::vector<std::unique_ptr<PackingTools>> idle_;
};

}  // namespace zar
