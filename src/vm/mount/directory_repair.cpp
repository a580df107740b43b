#include "vm/mount/directory_repair.h"

#include <array>
#include <cstdint>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "sysstate/offline_hive.h"
#include "system/machine/commands.h"
#include "vm/mount/shown_volumes.h"
#include "vm/restore/codes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

constexpr std::array hives = {u"Windows/System32/config/SYSTEM", u"WINDOWS/system32/config/system"};

bool hears(std::vector<std::u16string> arguments, std::string& said) {
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::separate}, result);
    said = std::move(result.output);
    return rc.ok() && result.status == 0 && !said.empty();
}

// What a file on a volume holds; false when there is none, or one that only says that it is a registry.
bool readFrom(const std::string& volume, const char16_t* file, std::string& content) {
    constexpr std::uint64_t largest = 256 << 20;
    std::string line;  // "  100000 Dec 25 07:46 2026 SYSTEM"
    std::uint64_t size = 0;
    return hears({u"ntfsls", u"-l", u"-p", file, toUtf16(volume)}, line) &&
           std::istringstream(line) >> size && size <= largest &&
           hears({u"ntfscat", toUtf16(volume), file}, content);
}
bool writeTo(const std::string& volume, const std::u16string& from, const std::u16string& file) {
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = {u"ntfscp", u"-q", toUtf16(volume), toUtf16(typedPathOf(from)), file},
                      .output = Program::Output::capture},
                     result);
    return rc.ok() && result.status == 0;
}

bool repair(const std::string& volume, const char16_t* file, const std::string& content,
            std::u16string_view guest, std::u16string_view folder) {
    const std::u16string hive = std::u16string(folder) + u"\\SYSTEM", before = u".KRVREG";
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    return writeWholeFile(hive, {bytes}).ok() && protectActiveDirectory(hive, guest) &&
           writeTo(volume, hive + before, file + before) && writeTo(volume, hive, file);
}

}  // namespace

Rc RepairOnDisks::PerformRegistryModification(const std::vector<std::string>& disks,
                                              std::u16string_view guest, std::u16string_view folder) {
    ShownVolumes volumes(disks, typedPathOf(folder));
    if (const Rc rc = volumes.show(); rc.failed()) return rc;
    for (std::size_t i = 0; i < volumes.files().size(); ++i)
        for (const char16_t* const hive : hives) {
            std::string content;
            if (!readFrom(volumes.files()[i], hive, content)) continue;
            if (const Rc rc = volumes.showToWrite(i); rc.failed()) return rc;
            if (!repair(volumes.files().front(), hive, content, guest, folder))
                return rc::directoryUnprotected;
            return volumes.end();
        }
    return rc::directoryUnprotected;
}

}  // namespace zar
