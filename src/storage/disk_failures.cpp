/*
 * Words the failures of the disk as messages for the log and for the DiskWatcher that is current,
 * if there is one.
 */
#include "storage/disk_failures.h"

#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"

namespace zar {

static void tell(const std::string& text) {
    (void)errorLogWrite(text);
    // The log comes first and doesn't depend on a watcher.
    if (DiskWatcher* const watcher = current<DiskWatcher>()) watcher->failed(text);
}

void tellDiskFailure(std::string_view file) {
    tell(nlMsgText(17450, file));
}

void tellReadOnlyDisk() {
    tell(nlMsgText(26851));
}

// Shifting by 20 gives whole MiB, rounded down: 3145727 bytes are told as 2.
void tellScarceRoom(std::uint64_t left, std::u16string_view node, std::uint64_t bytes) {
    tell(node.empty() ? nlMsgText(27660, left >> 20) : nlMsgText(24644, left >> 20, node, bytes >> 20));
}

void tellTooManyOpen() {
    tell(nlMsgText(17680));
}

void tellDamagedCatalogue() {
    if (DiskWatcher* const watcher = current<DiskWatcher>()) watcher->catalogueDamaged();
}

void tellNoLocks(std::string_view folder) {
    tell(nlMsgText(17400, folder));
}

}  // namespace zar
