/*
 * Makes backups to one store take turns by locking a byte for each folder in a file that they
 * share. The locks last as long as the file handle, so the FolderTurn must be kept until the
 * backup has ended.
 */
#include "programs/folder_turn.h"

#include <algorithm>
#include <atomic>
#include <set>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/current.h"
#include "base/threads/shutdown.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/threads.h"

namespace zar {

Rc FolderTurn::take(Console& console, const std::string& store, std::vector<std::u16string> folders) {
    constexpr DWORD nextTry = 200, anybody = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    std::atomic<bool> stopped{false};
    const StopAtInterrupt interrupt([&] { stopped = true; });
    const std::u16string file = windowsPathOf(current<Machine>()->file("turns"));
    if (psFileOpen(file_, file, GENERIC_READ | GENERIC_WRITE, anybody, OPEN_ALWAYS).failed())
        return {};  // no reason to leave a backup out
    for (std::u16string& folder : folders)
        if (folder.ends_with(u'\\')) folder.pop_back();
    std::ranges::sort(folders);  // who has the first one never waits for somebody who waits for it
    std::set<DWORD> taken;
    for (const std::u16string& folder : folders) {
        const std::string name = typedPathOf(folder), key = store + '\n' + name;
        const ByteView bytes(reinterpret_cast<const std::uint8_t*>(key.data()), key.size());
        OVERLAPPED place{crc32c(bytes, 0), 0};
        // A folder named twice, or two whose checksums agree, is locked once: this run would
        // otherwise wait for itself.
        if (!taken.insert(place.Offset).second) continue;
        // Only a lock violation counts as busy. After any other failure the backup goes on without
        // its turn, as when the file can't be opened.
        const auto isBusy = [&] {
            return !LockFileEx(file_.get(), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0,
                               &place) &&
                   GetLastError() == ERROR_LOCK_VIOLATION;
        };
        if (!isBusy()) continue;
        console.say("Another backup of " + name + " is at work: this one goes on when that has ended.");
        do {
            // Looked at between tries, so Ctrl-C ends the wait after about 200 ms at most.
            if (stopped) return rc::abortedByUser;
            Sleep(nextTry);
        } while (isBusy());
    }
    return {};
}

}  // namespace zar
