#include "storage/disk_failures.h"

#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"

namespace zar {

void tellDiskFailure(std::string_view file) {
    const std::string text = nlMsgText(17450, file);
    (void)errorLogWrite(text);
    if (DiskWatcher* const watcher = current<DiskWatcher>()) watcher->failed(text);
}

}  // namespace zar
