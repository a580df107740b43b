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

constexpr std::string_view whole = "last-backups", failed = "failed-backups";

std::string file(std::string_view name) {
    return homeDirectory() + "/machine/" + std::string(name);
}

// "20261228030000", where the backups are, the folder: apart by tabs.
struct Line {
    std::string date, store, folder;
};
std::vector<Line> lines(std::string_view name) {
    std::vector<Line> all;
    const std::string text = textOf(file(name));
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

// Notes for people: nothing depends on them.
void write(std::string_view name, const std::vector<Line>& lines) {
    std::string text;
    for (const Line& line : lines) text += line.date + '\t' + line.store + '\t' + line.folder + '\n';
    (void)replaceFile(windowsPathOf(file(name)), text);
}

std::vector<FolderDate> datesIn(std::string_view name, const std::string& store) {
    std::vector<FolderDate> found;
    for (const Line& line : lines(name))
        if (line.store == store) found.push_back({line.folder, dateFromWString(toUtf16(line.date))});
    std::ranges::stable_sort(found, {}, &FolderDate::date);
    return found;
}

}  // namespace

void noteBackup(const std::string& store, const std::vector<std::u16string>& operands, const dsDate& begun) {
    if (operands.empty()) return;  // the file's own date is that of the last good night
    constexpr std::size_t most = 500;
    std::vector<Line> all = lines(whole), before = lines(failed), unmended = before;
    for (const std::u16string& operand : operands) {
        const DWORD attributes = GetFileAttributesW(operand.c_str());
        const std::string folder = withoutSlash(typedPathOf(operand));
        if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY) ||
            folder.find_first_of("\t\n") != folder.npos)
            continue;
        const auto isOfIt = [&](const Line& line) { return line.store == store && line.folder == folder; };
        std::erase_if(all, isOfIt);
        std::erase_if(unmended, isOfIt);
        all.push_back({toUtf8(dateToWString(begun)), store, folder});
    }
    if (all.size() > most) all.erase(all.begin(), all.end() - most);
    write(whole, all);
    if (unmended.size() != before.size()) write(failed, unmended);
}

void noteFailedBackup(const std::string& store, const std::vector<std::u16string>& operands,
                      const dsDate& begun) {
    const std::vector<Line> known = lines(whole);
    std::vector<Line> all = lines(failed);
    bool isNew = false;
    for (const std::u16string& operand : operands) {
        const std::string folder = withoutSlash(typedPathOf(operand));
        const auto isOfIt = [&](const Line& line) { return line.store == store && line.folder == folder; };
        if (std::ranges::none_of(known, isOfIt)) continue;
        std::erase_if(all, isOfIt);
        all.push_back({toUtf8(dateToWString(begun)), store, folder});
        isNew = true;
    }
    if (isNew) write(failed, all);
}

std::vector<FolderDate> backupDates(const std::string& store) {
    return datesIn(whole, store);
}

std::vector<FolderDate> failedBackups(const std::string& store) {
    std::vector<FolderDate> found = datesIn(failed, store);
    std::erase_if(found, [](const FolderDate& one) { return dateDiffDays(dateGetCurrent(), one.date) > 1; });
    return found;
}

}  // namespace zar
