/*
 * Tells the kernel to begin writing the changed pages of a range.
 */
#include "platform/files/write_back.h"

#include <fcntl.h>

#include "platform/files/open_file.h"

namespace zar {

void startWriteBack(HANDLE handle, std::uint64_t offset, std::uint64_t length) {
    // Handles without a descriptor are passed over, and the flag does not wait for the writes to
    // end.
    if (const OpenFile* file = openFile(handle); file && file->descriptor() >= 0)
        (void)sync_file_range(file->descriptor(), static_cast<off_t>(offset), static_cast<off_t>(length),
                              SYNC_FILE_RANGE_WRITE);
}

}  // namespace zar
