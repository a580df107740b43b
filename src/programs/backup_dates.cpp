#include "programs/backup_dates.h"

#include <algorithm>
#include <string_view>

#include "base/files/file_replacement.h"
#include "base/text/dates.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"

namespace zar {
namespace {

std::string file() {
    return homeDirectory() + "/machine/last-backups";
}

// "20261228030000", where the backups are, the folder: apart by tabs.
struct Line {
    std::string date, store, folder;
};
std::vector<Line> lines() {
    std::vector<Line> all;
    const std::string text = textOf(file());
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = takePart(rest, '\n');
        const std::size_t first = line.find('\t'), second = line.find('\t', first + 1);
        if (first == line.npos || second == line.npos) continue;
        all.push_back({std::string(line.substr(0, first)),
                       std::string(line.substr(first + 1, second - first - 1)),
                       std::string(line.substr(second + 1))});
    }
    return all;
}

}  // namespace

void noteBackup(const std::string& store, const std::vector<std::u16string>& operands, const dsDate& begun) {
    if (operands.empty()) return;  // the file's own date is that of the last good night
    constexpr std::size_t most = 500;
    std::vector<Line> all = lines();
    for (const std::u16string& operand : operands) {
        const DWORD attributes = GetFileAttributesW(operand.c_str());
        const std::string folder = withoutSlash(typedPathOf(operand));
        if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY) ||
            folder.find_first_of("\t\n") != folder.npos)
            continue;
        std::erase_if(all, [&](const Line& line) { return line.store == store && line.folder == folder; });
        all.push_back({toUtf8(dateToWString(begun)), store, folder});
    }
    if (all.size() > most) all.erase(all.begin(), all.end() - most);
    std::string text;
    for (const Line& line : all) text += line.date + '\t' + line.store + '\t' + line.folder + '\n';
    (void)replaceFile(windowsPathOf(file()), text);  // a note for people: nothing depends on it
}

std::vector<FolderDate> backupDates(const std::string& store) {
    std::vector<FolderDate> found;
    for (const Line& line : lines())
        if (line.store == store) found.push_back({line.folder, dateFromWString(toUtf16(line.date))});
    std::ranges::stable_sort(found, {}, &FolderDate::date);
    return found;
}

}  // namespace zar
