/*
 * Reads what is known of a lost machine's disks and finds out what would keep the rebuilt one from
 * starting. readLostDisks makes the list, and the caller then marks the disks that are replaced as
 * new; this must come before the two questions, whose answers depend on it. missingForStart
 * derives rows of folders from the new disks and asks StoredFolders for each, while
 * disksMissingForStart needs the list alone.
 */
#include "programs/lost_disks.h"

#include <algorithm>
#include <array>
#include <sstream>

#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "programs/stored_days.h"
#include "session/session.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// File systems that a machine may have for them, and needs.
constexpr std::array<std::string_view, 4> startPlaces = {"/usr", "/boot", "/boot/efi", "/efi"};

// "/" does not count, since every folder is below it: a root disk that stays would otherwise
// strike out "/boot" of a new disk as well.
bool hasPlaceOf(const LostDisk& disk, const std::vector<std::string>& folders) {
    return std::ranges::any_of(folders, [&](const std::string& folder) {
        return std::ranges::any_of(
            disk.places, [&](const std::string& place) { return place != "/" && isBelow(folder, place); });
    });
}

// One folder of each row has something in it.
std::vector<std::vector<std::string>> neededFolders(const std::vector<LostDisk>& disks) {
    std::vector<std::vector<std::string>> rows;
    bool starts = false;
    for (const LostDisk& disk : disks) {
        if (!disk.isNew) continue;
        if (disk.holds("/")) rows.insert(rows.end(), {{"/etc"}, {"/usr/bin", "/bin"}});
        for (const std::string_view place : startPlaces)
            if (disk.holds(place)) rows.push_back({std::string(place)});
        starts |= disk.starts && disk.holds("/");
    }
    // Either folder will do here, whereas a file system of its own at "/boot" has made a row above
    // that "/efi" can't satisfy.
    if (starts) rows.push_back({"/boot", "/efi"});
    // What lies on a disk that stays is none of the backups'.
    std::erase_if(rows, [&](const auto& row) {
        // One folder on a disk that stays is enough to drop the whole row.
        return std::ranges::any_of(
            disks, [&](const LostDisk& disk) { return !disk.isNew && hasPlaceOf(disk, row); });
    });
    return rows;
}

}  // namespace

std::string LostDisk::text() const {
    std::string text = name + " (" + size + ")";
    for (const std::string& place : places)
        text += (&place == &places.front() ? " with " : &place == &places.back() ? " and " : ", ") + place;
    return text;
}

std::vector<LostDisk> readLostDisks(std::string_view text) {
    std::vector<LostDisk> disks;
    std::istringstream lines{std::string(text)};
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        LostDisk disk;
        std::string state, starts;
        // A line with fewer than four words is skipped, so a disk without a loader still needs a
        // word there, such as "-".
        if (!(words >> disk.name >> disk.size >> state >> starts)) continue;
        disk.isHere = state == "here";
        disk.starts = starts == "loader";
        for (std::string place; words >> place;) disk.places.push_back(wordOfMounts(place));
        // text() lists the places in this order, which puts "/" before the other paths.
        std::ranges::sort(disk.places);
        disks.push_back(std::move(disk));
    }
    return disks;
}

StoredFolders::StoredFolders(SessionObject& session, const std::optional<dsDate>& pitDate)
    : session_(session), days_(session, {}, pitDate), isLoaded_(server_.load().ok()) {}

bool StoredFolders::hasIn(const std::string& folder) {
    fileSpec_t spec;
    if (!isLoaded_ || parseRestOperand(windowsPathOf(folder), server_, spec).failed() || spec.fsID == 0)
        return false;
    question_.pitDate = days_.of(spec).moment;
    // Without a moment to go by, a folder that was emptied since counts as having nothing. With
    // one, what was stored then is enough.
    return hasStoredIn(session_, spec, question_) &&
           (!question_.pitDate.isZero() || !wasEmptied(session_, spec, question_));
}

// A row that fails is named by its first folder: "/usr/bin" stands for "/bin" too.
std::string missingForStart(StoredFolders& stored, const std::vector<LostDisk>& disks) {
    std::string missing;
    for (const std::vector<std::string>& row : neededFolders(disks))
        if (std::ranges::none_of(row, [&](const std::string& folder) { return stored.hasIn(folder); }))
            missing += (missing.empty() ? "" : ", ") + row.front();
    return missing;
}

std::string disksMissingForStart(const std::vector<LostDisk>& disks) {
    std::string missing;
    for (const LostDisk& disk : disks)
        if (!disk.isNew && !disk.isHere &&
            std::ranges::any_of(startPlaces, [&](std::string_view place) { return disk.holds(place); }))
            missing += (missing.empty() ? "" : " and ") + disk.text();
    return missing;
}

}  // namespace zar
