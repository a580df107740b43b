// The disks of a lost machine as its backup tells of them, and what the backups hold of what lay there.
//
//     std::vector<LostDisk> disks = readLostDisks(said);     what the list of StateObject::rebuild says
//     disks[0].isNew = true;                                 it is laid out
//     StoredFolders stored(*session, pitDate);
//     std::string why = missingForStart(stored, disks);
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "programs/stored_days.h"
#include "programs/stored_objects.h"

namespace zar {

class SessionObject;

struct LostDisk {
    std::string name;                 // "sda"
    std::string size;                 // "8.6GB"
    bool isHere = false;              // it is not lost
    bool starts = false;              // by a loader of its own
    bool isNew = false;               // another disk becomes what it was
    std::vector<std::string> places;  // where its file systems were mounted: "/", "/home", and "swap"

    bool holds(std::string_view place) const { return std::ranges::find(places, place) != places.end(); }
    std::string text() const;  // "sda (8.6GB) with / and /home"
};

std::vector<LostDisk> readLostDisks(std::string_view text);

// Asks the backups, of a moment by the clock here.
class StoredFolders {
public:
    StoredFolders(SessionObject& session, const std::optional<dsDate>& pitDate);
    bool hasIn(const std::string& folder);  // anything

private:
    SessionObject& session_;
    ServerCorrTable table_;
    ServerFileSpaces server_{table_, session_};
    StoredQuestion question_;
    StoredDays days_;
    const bool isLoaded_;
};

// The folders of the new disks without which the machine does not start, and of which the backups have
// nothing: "/etc, /usr/bin".
std::string missingForStart(StoredFolders& stored, const std::vector<LostDisk>& disks);
// The disks without which it does not start either, and that are neither new nor here.
std::string disksMissingForStart(const std::vector<LostDisk>& disks);

}  // namespace zar
