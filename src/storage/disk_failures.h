// A disk with backups that can't be read or written is no matter for the log alone.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zar {

// Who shows people what the server of this process has met; without one only the log has it.
class DiskWatcher {
public:
    virtual ~DiskWatcher() = default;
    // Both from any thread.
    virtual void failed(const std::string& text) = 0;
    virtual void catalogueDamaged() = 0;
};

void tellDiskFailure(std::string_view file);
void tellReadOnlyDisk();  // as the system makes one that fails
// File systems that give no locks, as some network disks: backups can't lie there.
void tellNoLocks(std::string_view folder);
// The last tenth of the disk is reached: who has brought most since the server began, or "".
void tellScarceRoom(std::uint64_t left, std::u16string_view node, std::uint64_t bytes);
// This process may open no more files: it can't get at the backups, though nothing is wrong with them.
void tellTooManyOpen();
// The log knows it by then.
void tellDamagedCatalogue();

}  // namespace zar
