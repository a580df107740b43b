/*
 * Keeps two tab-separated text files in the home directory, one line per store and folder: in one
 * the last backup, in the other the last failure. No list stays in memory: each call reads the
 * file it needs anew, and a change rewrites the whole of it. noteBackup writes the first file and
 * strikes its folders from the second; noteFailedBackup adds to the second only folders that the
 * first knows. movedFolder depends on the folder numbers that noteBackup carries from one line to
 * the next, so it can find nothing before a backup has seen the number change.
 */
#include "programs/backup_dates.h"

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/files/file_replacement.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "platform/files/birth_mark.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "programs/known_stores.h"
#include "programs/shown_names.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::string_view whole = "last-backups", failed = "failed-backups";

std::string file(std::string_view name) {
    return homeDirectory() + "/machine/" + std::string(name);
}

// "20261228030000", where the backups are, the folder: apart by tabs. Then, where they are known, the
// folder's number, the one that it had before, and since when it has another one.
struct Line {
    std::string date, store, folder, number{}, before{}, changed{};
};
std::vector<Line> lines(std::string_view name) {
    std::vector<Line> all;
    const std::string text = textOf(file(name));
    for (std::string_view rest = text; !rest.empty();) {
        std::string_view line = takePart(rest, '\n');
        Line one;
        for (std::string* part : {&one.date, &one.store, &one.folder, &one.number, &one.before, &one.changed})
            *part = takePart(line, '\t');
        // A line without a store says nothing of use and is dropped here, blank lines among them.
        if (!one.store.empty()) all.push_back(std::move(one));
    }
    return all;
}

// Notes for people: nothing depends on them.
void write(std::string_view name, const std::vector<Line>& lines) {
    std::string text;
    for (const Line& line : lines) {
        text += line.date + '\t' + line.store + '\t' + line.folder;
        // The last three fields go together: without a number the line ends after the folder, and
        // the other two are read back as empty.
        if (!line.number.empty()) text += '\t' + line.number + '\t' + line.before + '\t' + line.changed;
        text += '\n';
    }
    (void)replaceFile(windowsPathOf(file(name)), text);
}

std::vector<FolderDate> datesIn(std::string_view name, const std::string& store) {
    std::vector<FolderDate> found;
    for (const Line& line : lines(name))
        if (line.store == store) found.push_back({line.folder, dateFromWString(toUtf16(line.date))});
    // Stable, so that folders of the same date keep the order of the file, where the latest noted
    // stands last.
    std::ranges::stable_sort(found, {}, &FolderDate::date);
    return found;
}

// A change on the 20th still counts on the 28th, and no longer on the 29th. An empty date, of a
// folder that has never changed its number, does not count.
bool isOfLastDays(const std::string& date) {
    constexpr std::int32_t someDays = 8;
    return !date.empty() && dateDiffDays(dateGetCurrent(), dateFromWString(toUtf16(date))) <= someDays;
}

// Number 7 last night and 9 now gives before = 7, changed = now; the following nights see 9 again
// and carry both on. If 11 comes within the eight days, before becomes empty: a folder that is
// replaced so often has no predecessor worth naming. A first line has no last number, which counts
// as the same.
void noteNumber(Line& now, const Line& last) {
    now.number = birthMarkOf(now.folder);
    if (now.number.empty()) return;
    const bool isSame = last.number.empty() || last.number == now.number;
    now.before = isSame ? last.before : isOfLastDays(last.changed) ? "" : last.number;
    now.changed = isSame ? last.changed : now.date;
}

// Some of those that somebody has moved away may stand in a new folder, too: restored, or copied.
bool hasMostOf(const std::string& folder, const std::string& old) {
    std::error_code unseen;
    const std::vector<std::string> names = namesIn(old, unseen);
    const auto isThere = [&](const std::string& name) {
        return std::filesystem::exists(std::filesystem::symlink_status(folder + '/' + name, unseen));
    };
    // Half is enough: of 3 names 2 must be there, of 4 also 2. An old folder that yields no names
    // counts as had, 0 >= 0, so an empty one is never offered as the moved folder.
    return std::ranges::count_if(names, isThere) * 2 >= std::ssize(names);
}

}  // namespace

void noteBackup(const std::string& store, const std::vector<std::u16string>& operands, const dsDate& begun) {
    if (operands.empty()) return;  // the file's own date is that of the last good night
    constexpr std::size_t most = 500;
    std::vector<Line> all = lines(whole), before = lines(failed), unmended = before;
    for (const std::u16string& operand : operands) {
        const DWORD attributes = GetFileAttributesW(operand.c_str());
        const std::string folder = withoutSlash(typedPathOf(operand));
        // A tab or line break in a name would be read back as the end of a field or of the line.
        if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY) ||
            folder.find_first_of("\t\n") != folder.npos)
            continue;
        const auto isOfIt = [&](const Line& line) { return line.store == store && line.folder == folder; };
        Line now{toUtf8(dateToWString(begun)), store, folder};
        const auto last = std::ranges::find_if(all, isOfIt);
        // `last` points into `all`, so the old line has to be used before it is erased below.
        noteNumber(now, last == all.end() ? Line() : *last);
        std::erase_if(all, isOfIt);
        std::erase_if(unmended, isOfIt);
        all.push_back(std::move(now));
    }
    // The newest lines stand at the end, so the cut takes the ones noted longest ago, whatever
    // their store: of 503 the first 3.
    if (all.size() > most) all.erase(all.begin(), all.end() - most);
    write(whole, all);
    if (unmended.size() != before.size()) write(failed, unmended);
}

void forgetBackups(const std::string& store, std::u16string_view fileSpace) {
    // The drive of the folder, the first two characters of its Windows path, is translated to the
    // name of its file space and compared. A line whose drive can't be translated stays.
    const auto isGone = [&](const Line& line) {
        constexpr std::size_t drive = 2;
        std::u16string its;
        return line.store == store &&
               psGetFsNameForDrive(windowsPathOf(line.folder).substr(0, drive), its).ok() &&
               StriCmp(its, fileSpace) == 0;
    };
    for (const std::string_view name : {whole, failed}) {
        std::vector<Line> all = lines(name);
        if (std::erase_if(all, isGone) > 0) write(name, all);
    }
}

void noteFailedBackup(const std::string& store, const std::vector<std::u16string>& operands,
                      const dsDate& begun) {
    const std::vector<Line> known = lines(whole);
    std::vector<Line> all = lines(failed);
    bool isNew = false;
    for (const std::u16string& operand : operands) {
        const std::string folder = withoutSlash(typedPathOf(operand));
        const auto isOfIt = [&](const Line& line) { return line.store == store && line.folder == folder; };
        // The disk is not asked here, so the failure of a folder that has vanished since its last
        // backup is still noted.
        if (std::ranges::none_of(known, isOfIt)) continue;
        std::erase_if(all, isOfIt);
        all.push_back({toUtf8(dateToWString(begun)), store, folder});
        isNew = true;
    }
    if (isNew) write(failed, all);
}

std::string movedFolder(const std::string& store, const std::string& folder) {
    const std::vector<Line> known = lines(whole);
    const auto line = std::ranges::find_if(
        known, [&](const Line& one) { return one.store == store && one.folder == folder; });
    if (line == known.end() || line->before.empty() || !isOfLastDays(line->changed)) return {};
    // For "/home/anna/docs" this is "/home/anna/": only a folder that was renamed beside the old
    // place is found, not one that went elsewhere.
    const std::string around = folder.substr(0, folder.rfind('/') + 1);
    std::error_code unseen;
    for (const std::string& name : namesIn(around, unseen)) {
        const std::string other = around + name;
        // A folder that this store already has a line for, by itself or through one above it,
        // needs no hint.
        const auto isBackedUp = [&](const Line& one) {
            return one.store == store && (one.folder == "/" || isBelow(other, one.folder));
        };
        if (birthMarkOf(other) == line->before &&
            std::filesystem::is_directory(std::filesystem::symlink_status(other, unseen)) &&  // no link to it
            std::ranges::none_of(known, isBackedUp) && !hasMostOf(folder, other))
            return other;
    }
    return {};
}

std::vector<FolderDate> backupDates(const std::string& store) {
    return datesIn(whole, store);
}

std::vector<FolderDate> failedBackups(const std::string& store) {
    std::vector<FolderDate> found = datesIn(failed, store);
    // Yesterday's failures still count, those of two days ago don't. They are only left out of the
    // answer and stay in the file.
    std::erase_if(found, [](const FolderDate& one) { return dateDiffDays(dateGetCurrent(), one.date) > 1; });
    return found;
}

}  // namespace zar
