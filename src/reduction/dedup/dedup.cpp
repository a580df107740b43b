/*
 * Settles what has to travel: first from the local database, then from the record that the
 * consumers share, and the server is asked about the rest. A search's claims last until the
 * transaction ends. A commit writes the sent chunks to the local database before it forgets them.
 */
#include "reduction/dedup/dedup.h"

#include "base/trace/trace.h"

namespace zar {

Rc Dedup::SearchFor(std::u16string_view storagePool, std::span<const ChunkId> chunks,
                    std::vector<Found>& found, bool ahead) {
    // Places from an earlier search keep their value; added ones start as under way, which is what
    // lets the steps below settle them.
    found.resize(chunks.size(), Found::underWay);
    for (std::size_t i = 0; known_ && i < chunks.size(); ++i)
        if (found[i] == Found::underWay && isKept(chunks[i]) && known_->QueryEntry(storagePool, chunks[i]))
            found[i] = Found::inCache;
    const std::vector<std::size_t> places = transaction_.take(storagePool, chunks, found, ahead);
    if (places.empty()) return {};

    std::vector<ChunkId> asked;
    for (const std::size_t place : places) asked.push_back(chunks[place]);
    std::vector<bool> has(asked.size());
    const Rc rc = askServer_(storagePool, asked, has);
    ZAR_TRACE(TR_DEDUPDETAIL, "Dedup::SearchFor(): %u of %u chunks asked for, the server has %u, rc = %d\n",
              asked.size(), chunks.size(), std::ranges::count(has, true), rc);
    for (std::size_t i = 0; i < has.size(); ++i) {
        if (rc.failed()) {
            // Without an answer the claim from take() goes back, so that other senders don't wait
            // for it.
            transaction_.giveBack(storagePool, asked[i]);
        } else if (has[i]) {
            transaction_.isAtServer(storagePool, asked[i]);
            found[places[i]] = Found::atServer;
        }
    }
    return rc;
}

void Dedup::committed() {
    if (known_) {
        for (const auto& [chunk, storagePool] : sent_) (void)known_->SetEntry(storagePool, chunk);
        (void)known_->CheckDbSize();
    }
    clearTxnChunkList();
}

}  // namespace zar
