#include "vm/guest/last_scans.h"

#include <algorithm>
#include <string>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/whole_file.h"
#include "base/text/dates.h"
#include "platform/current.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vm/model/machine_folder.h"

namespace zar {
namespace {

// Empty without a machine directory.
std::u16string folder() {
    const Machine* const here = current<Machine>();
    return here ? windowsPathOf(here->file("last-scans")) : std::u16string();
}
std::u16string fileOf(std::u16string_view machine) {
    return folder() + u'\\' + machineFileName(machine);
}

}  // namespace

LastScan lastScanOf(std::u16string_view machine) {
    std::string text;
    if (folder().empty() || !psFileExists(fileOf(machine)) || psReadWholeFile(fileOf(machine), text).failed())
        return {};
    const std::size_t end = std::min(text.find('\n'), text.size());
    return {dateFromWString(toUtf16(text.substr(0, end))), text.substr(std::min(end + 1, text.size()))};
}

Rc noteScan(std::u16string_view machine, const LastScan& scan) {
    if (folder().empty()) return rc::success;
    if (const Rc rc = psFileCreateDir(folder()); rc.failed()) return rc;
    return replaceFile(fileOf(machine), toUtf8(dateToWString(scan.date)) + '\n' + scan.applications);
}

}  // namespace zar
