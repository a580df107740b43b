#include "programs/folder_turn.h"

#include <algorithm>
#include <atomic>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "platform/names/path_map.h"

namespace zar {

using namespace std::chrono_literals;

FolderTurn::~FolderTurn() {
    for (psMutex& one : taken_) (void)one.unlock();
}

Rc FolderTurn::take(Console& console, const std::string& store, std::vector<std::u16string> folders) {
    std::atomic<bool> stopped{false};
    const StopAtInterrupt interrupt([&] { stopped = true; });
    for (std::u16string& folder : folders)
        if (folder.ends_with(u'\\')) folder.pop_back();
    std::ranges::sort(folders);  // who has the first one never waits for somebody who waits for it
    for (const std::u16string& folder : folders) {
        const std::string name = typedPathOf(folder), key = store + '\n' + name;
        const ByteView bytes(reinterpret_cast<const std::uint8_t*>(key.data()), key.size());
        psMutex& turn = taken_.emplace_back();
        Rc rc = turn.init(formatText(u"BACKUP_%08x", crc32c(bytes, 0)));
        if (rc.ok()) rc = turn.tryLock();
        if (rc == rc::busy)
            console.say("Another backup of " + name + " is at work: this one goes on when that has ended.");
        while ((rc == rc::busy || rc == rc::timedOut) && !stopped) rc = turn.lock(200ms);
        if (stopped || rc == rc::abortedByUser) rc = rc::abortedByUser;
        if (rc.ok()) continue;
        taken_.pop_back();
        if (rc == rc::abortedByUser) return rc;  // otherwise it is no reason to leave a backup out
    }
    return {};
}

}  // namespace zar
