// Restores that have begun and not come to their end: some files are as they were then, and others as before,
// or missing. Each is written down by what it takes to go on with it, on this computer alone. A server may
// know how far it had come, which only makes it faster.
//
//     auto begun = std::make_shared<BegunRestore>(text);
//     begun->begin();
//     request.extras.get<std::shared_ptr<BegunRestore>>() = begun;
//     … the restore …
//     begun->end(result);
//
//     for (const LeftRestore& left : leftRestores()) …
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "platform/files/debts.h"
#include "restore/restore_spec.h"

namespace zar {

class RestoreNotes;

struct LeftRestore {
    std::string notes, text;  // empty where the disk has damaged what was written down
    std::string record;       // as it was written down

    bool isDamaged() const { return text.empty(); }

    std::uint64_t begun() const;  // nanoseconds since 1970; 0 for one that an earlier release has noted
};

class BegunRestore {
public:
    explicit BegunRestore(std::string text = {});  // nobody goes on with one that has no text
    explicit BegunRestore(LeftRestore left) : goesOn_(true), record_(std::move(left)) {}
    bool takeOver();  // false: somebody else goes on with it, or it is over

    bool begin();  // before the first file changes; false: it can't be noted
    // On the files that come. rc::onOtherDisk when an earlier run has begun on a disk that is not mounted
    // now.
    Rc giveNotes(restoreSpec& request);
    // A server could name others later than were begun here. So the options of the request are noted before.
    void asksServer(ByteView options);
    void endsAtServer() { isAtServer_ = false; }
    void end(Rc result);

    const std::string& text() const { return record_.text; }
    bool goesOn() const { return goesOn_; }
    std::uint64_t begun() const { return record_.begun(); }  // of one that goes on
    bool isLeft() const { return isLeft_; }                  // its end was not one

private:
    const bool goesOn_ = false;
    bool isBegun_ = false, isLeft_ = false, isAtServer_ = false;
    std::mutex mutex_;  // of a run's sessions
    LeftRestore record_;
    Debt debt_;
    std::shared_ptr<RestoreNotes> notes_;
};

bool wasAskedFor(const std::string& text, ByteView options);

std::vector<LeftRestore> leftRestores();   // of processes that have ended, the oldest first
std::vector<LeftRestore> begunRestores();  // also those on their way

}  // namespace zar
