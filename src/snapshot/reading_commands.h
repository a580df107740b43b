// PRESNAPSHOTCMD and POSTSNAPSHOTCMD where a file is read that no snapshot has: what they stop and start is
// quiet while files are read. Requests of a run that have the same commands share them, so that nothing is
// started while another one still reads.
#pragma once

#include <cstddef>
#include <mutex>
#include <string>

#include "backup/transactions/producer_context.h"
#include "snapshot/quiet_time.h"

namespace zar {

class ReadingCommands {
public:
    ReadingCommands(std::u16string before, std::u16string after)
        : before_(std::move(before)), after_(std::move(after)) {}
    ~ReadingCommands();  // the command after it also runs when the run was ended
    ReadingCommands(const ReadingCommands&) = delete;
    ReadingCommands& operator=(const ReadingCommands&) = delete;

    // Another request will read.
    void expect();
    // It begins, and ends. rc::commandBeforeFailed: it must not read.
    Rc begin(baProducerCtx& ctx);
    Rc end(QzcTaskletStatus& tasklet);

private:
    Rc runAfter(QzcTaskletStatus* tasklet);

    const std::u16string before_, after_;
    std::mutex mutex_;
    std::size_t expected_ = 0, reading_ = 0;
    bool isQuiet_ = false;
    QuietTime quiet_;
    Rc failure_;  // of the command before
};

}  // namespace zar
