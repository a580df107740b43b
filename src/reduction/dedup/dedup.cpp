#include "reduction/dedup/dedup.h"

namespace zar {

Rc Dedup::SearchFor(std::u16string_view storagePool, std::span<const ChunkId> chunks,
                    std::vector<Found>& found) {
    found.assign(chunks.size(), Found::no);
    std::vector<ChunkId> asked;
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < chunks.size(); ++i) {
        if (known_ && known_->QueryEntry(storagePool, chunks[i])) {
            found[i] = Found::inCache;
        } else if (!m_txnChunkTable.emplace(chunks[i], storagePool).second) {
            found[i] = Found::inTransaction;
        } else {
            asked.push_back(chunks[i]);
            places.push_back(i);
        }
    }
    if (asked.empty()) return {};
    std::vector<bool> has(asked.size());
    if (const Rc rc = askServer_(storagePool, asked, has); rc.failed()) return rc;
    for (std::size_t i = 0; i < has.size(); ++i)
        if (has[i]) found[places[i]] = Found::atServer;
    return {};
}

void Dedup::committed() {
    if (known_) {
        for (const auto& [chunk, storagePool] : sent_) (void)known_->SetEntry(storagePool, chunk);
        (void)known_->CheckDbSize();
    }
    clearTxnChunkList();
}

}  // namespace zar
