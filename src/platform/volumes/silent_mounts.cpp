/*
 * Ends file systems of ordinary users' programs once a thread of this process has been stuck for
 * too long. Each look of end() measures how long threads here have stood in such a wait, then
 * reads from the kernel's FUSE control files which connections have requests waiting. It aborts
 * one only when both times have reached the patience for that mount. The maps carry starting times
 * from one look to the next, so end() has to be called again and again.
 */
#include "platform/volumes/silent_mounts.h"

#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <string_view>
#include <system_error>
#include <utility>

#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenLooks = 1s;

// What the kernel calls a wait for such a program, or for a page that it has not brought.
bool isForAnswer(std::string_view wait) {
    constexpr std::string_view known[] = {"request_wait_answer", "fuse_", "__fuse_", "folio_wait_",
                                          "wait_on_page"};
    // Only the beginning has to match, since the kernel has many functions of these kinds. A page
    // wait for an ordinary disk matches, too, so this alone never condemns a mount.
    return std::ranges::any_of(known, [&](std::string_view begin) { return wait.starts_with(begin); });
}

}  // namespace

SilentMounts::SilentMounts(std::chrono::seconds patience) : patience_(patience) {
    if (!areSomeLeftToUsers()) return;
    for (const MountOfUser& mount : mountsLeftToUsers()) earlier_.insert(mount.number);
}

void SilentMounts::end() {
    const Clock::time_point now = Clock::now();
    if (now < next_) return;
    next_ = now + betweenLooks;
    if (!areSomeLeftToUsers()) return earlier_.clear();
    const Clock::duration longest = longestWait(now);
    const std::string connections = "/sys/fs/fuse/connections/";
    std::map<std::string, Clock::time_point> silent;
    std::set<std::string> earlier;
    for (const MountOfUser& mount : mountsLeftToUsers()) {
        // Root asks none of these: it rather waits for a slow disk, while others are at work there.
        const bool isEarlier = earlier_.contains(mount.number);
        // Only numbers that are still mounted are carried over. A later connection that gets a
        // number again counts as new and has the short patience.
        if (isEarlier) earlier.insert(mount.number);
        const std::chrono::seconds patience = isEarlier ? 10 * patience_ : patience_;
        const std::string connection = connections + mount.number;
        // When this mount fails, the read below fails as well, and the connection is passed over.
        if (access(connection.c_str(), F_OK) != 0)  // most systems have it there from their start
            static_cast<void>(::mount("fusectl", connections.c_str(), "fusectl", 0, nullptr));
        std::string waiting;
        if (readWholeFile(connection + "/waiting", waiting) != 0 || waiting.starts_with('0')) continue;
        const auto before = silent_.find(mount.number);
        const Clock::time_point since = before == silent_.end() ? now : before->second;
        silent.emplace(mount.number, since);
        // The thread may wait for another mount than this one, so the connection must have been
        // waiting as long, too. With a patience of 30 seconds, a thread stuck for 40 and a
        // connection seen waiting for 10 end nothing yet.
        if (longest < patience || now - since < patience) continue;
        std::ofstream abort(connection + "/abort");
        // The flush brings the write about here, so that a refused one is noticed and nothing is
        // told.
        if (!(abort << '1' << std::flush)) continue;
        if (Machine* const machine = current<Machine>())
            machine->noticeOnce(toUtf16("What a user's program showed in " + mount.directory +
                                        " was ended: it has not answered for " +
                                        std::to_string(patience.count()) + " seconds."));
    }
    silent_ = std::move(silent);
    earlier_ = std::move(earlier);
}

SilentMounts::Clock::duration SilentMounts::longestWait(Clock::time_point now) {
    const std::string threads = "/proc/self/task";
    std::map<std::string, Wait> found;
    std::error_code error;
    for (const std::string& thread : namesIn(threads, error)) {
        std::string wait, status;
        if (readWholeFile(threads + '/' + thread + "/wchan", wait) != 0 || !isForAnswer(wait) ||
            readWholeFile(threads + '/' + thread + "/status", status) != 0)
            continue;
        // The rest of the text from here on holds the counts of the thread's switches. While it
        // stays the same, the thread has not run, and the wait is still the same one; a new wait
        // starts with a length of 0.
        Wait one{status.substr(std::min(status.find("\nvoluntary_ctxt"), status.size())), now};
        const auto before = waits_.find(thread);
        if (before != waits_.end() && before->second.runs == one.runs) one.since = before->second.since;
        found.emplace(thread, std::move(one));
    }
    waits_ = std::move(found);
    Clock::duration longest{};
    for (const auto& [thread, one] : waits_) longest = std::max(longest, now - one.since);
    return longest;
}

}  // namespace zar
