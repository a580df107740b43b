/*
 * Reads the kernel's boot id up to its line end; an unopened file gives empty text.
 */
#include "platform/machine_run.h"

#include "platform/machine.h"
#include "platform/text/text.h"

namespace zar {

std::u16string runOfMachine() {
    std::string id;
    (void)readWholeFile("/proc/sys/kernel/random/boot_id", id);
    return toUtf16(id.substr(0, id.find('\n')));
}

}  // namespace zar
