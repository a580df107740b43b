// Whether a backup request is read from a snapshot, and what has to be known for that.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "base/codes.h"
#include "object/file_spec.h"
#include "snapshot/request_snapshot.h"
#include "system/paths/file_list.h"

namespace zar {

class SessionObject;

// On the submitting thread. Puts the request's volumes among those of the run. 0 also when it goes on
// without a snapshot; rc::refused when it can't run without one, and the request knows why.
Rc baHandleSnapshotPreProcess(std::shared_ptr<RunSnapshots> run, baSpec& spec, SessionObject& session);

// Whether the request is to use a snapshot; sets its provider.
bool baAllowSnapshot(const RunSnapshots& run, baSpec& spec, SessionObject& session);

// The file spaces that a list names, with the folders that will be read: see read_places.h.
struct ListedVolume {
    fileSpec_t top;
    std::u16string places;
};
std::vector<ListedVolume> BuildSnapListForFileList(FileList& list);

// Whether it is a kind of request that snapshots are for.
bool readsFiles(const baSpec& spec);

// All of its file space. Filers compare nothing less.
bool coversVolume(const baSpec& spec);

// The display name of a file-system type code.
std::string_view baFsTypeName(std::uint32_t type);

}  // namespace zar
