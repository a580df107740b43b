// txnSpec is a group of objects on its way from a producer to a consumer, which
// sends them in one server transaction or, when some are refused, in several.
// It is owned by whoever has it in hand, and ends in tlPostProcessTxnSpec.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "backup/transactions/func_spec_info.h"
#include "backup/transactions/transaction_item.h"
#include "base/threads/fifo_queue.h"
#include "session/conversation/transaction.h"

namespace zar {

enum class ListKind : std::uint16_t {
    backup = 1,
    archive = 2,
    functionSpec = 6,
    image = 8,
    nas = 11,
    monitor = 12,
};

// Management class and copy group of the first object with data, for servers that
// want them before it.
struct FirstCopyGroup {
    bool set = false;
    std::uint32_t mgmtClass = 0, copyGroup = 0;
    bool archive = false;
};

struct txnSpec {
    std::vector<TxnItem> items;
    std::uint64_t byteTotal = 0;
    ListKind listKind = ListKind::backup;
    funcSpecPtr funcSpec;  // never null in a queue

    std::vector<std::uint64_t> idList;  // of objects at the server that join a group
    std::uint64_t groupLeaderId = 0;

    bool compressAlways = false;
    bool withoutDirectories = false;  // of an archive
    std::uint64_t byteLimit = 0;
    std::uint32_t groupMax = 0;
    FirstCopyGroup firstCg;
    std::uint32_t fsValue = 0;  // file space to commit
    bool bigTxn = false;        // larger than the server takes at once
    Extras extras;

    // What became of it
    Rc result;  // of the last time it was sent
    ServerVote vote{.vote = Vote::commit};
    std::uint32_t retries = 0;
};

using txnSpecPtr = std::unique_ptr<txnSpec>;

// One more of the request, without objects.
inline txnSpecPtr transactionOf(const funcSpecPtr& request) {
    auto spec = std::make_unique<txnSpec>();
    request->addTransaction();
    spec->funcSpec = request;
    return spec;
}

using TxnQueue = FifoQueue<txnSpecPtr>;

}  // namespace zar
