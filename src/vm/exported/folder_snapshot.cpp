/*
 * Takes one snapshot of the folders that hold a machine's disk files and notes each file's size
 * and write time, so that a later change shows. take() must come first: ConvertPathToSnapshot()
 * and hasChanged() rest on the set_ and seen_ that it fills. Without a snapshot, paths stay as
 * they are and the live files are compared.
 */
#include "vm/exported/folder_snapshot.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <set>

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"

namespace zar {

// Defined here because the header only declares SnapshotSet, which unique_ptr must know in full to
// delete.
FolderSnapshot::FolderSnapshot() = default;
FolderSnapshot::~FolderSnapshot() = default;

FolderSnapshot::Seen FolderSnapshot::look(const std::u16string& path) {
    WIN32_FILE_ATTRIBUTE_DATA data;
    // An unreadable file gets size and time 0, so one that disappears later counts as changed.
    if (!GetFileAttributesExW(path.c_str(), GetFileExInfoStandard, &data)) return {path};
    return {path, std::uint64_t{data.nFileSizeHigh} << 32 | data.nFileSizeLow,
            std::uint64_t{data.ftLastWriteTime.dwHighDateTime} << 32 | data.ftLastWriteTime.dwLowDateTime};
}

Rc FolderSnapshot::take(const std::vector<std::u16string>& files) {
    std::map<std::u16string, std::set<std::string>> folders;  // by drive
    for (const std::u16string& file : files) {
        const std::u16string folder = file.substr(0, file.rfind(u'\\'));
        const LinuxPath path(folder);
        if (!path.error() && path.volume()) folders[path.volume()->name].insert(std::string(path.view()));
    }
    auto set = std::make_unique<SnapshotSet>();
    DWORD error = 0;
    for (const auto& [drive, below] : folders)
        if (!error) error = set->add(drive, {below.begin(), below.end()});
    // Read before the snapshot, so the time is not that of a later moment.
    time_ = std::time(nullptr);
    if (!error) error = set->take();
    if (error && error != ERROR_NOT_SUPPORTED)
        (void)errorLogWrite(
            nlMsgText(5250, "FolderSnapshot", psGetErrorText(error), error, __FILE__, __LINE__));
    ZAR_TRACE(TR_VMBACK, "a snapshot of %u disk files: error %u\n", files.size(), error);
    if (!error)
        set_ = std::move(set);
    else if (error != ERROR_NOT_SUPPORTED && error != ERROR_ACCESS_DENIED)
        return TransWin32RC(error, u"FolderSnapshot::take()", SnapshotErrors::yes);
    // Comes after set_ is filled, so that the files looked at are those in the snapshot.
    for (const std::u16string& file : files) seen_.push_back(look(ConvertPathToSnapshot(file)));
    return {};
}

std::u16string FolderSnapshot::ConvertPathToSnapshot(const std::u16string& path) const {
    if (set_)
        for (const Snapshot& snapshot : set_->snapshots())
            if (path.starts_with(snapshot.volume))
                return snapshot.device + path.substr(snapshot.volume.size());
    return path;
}

bool FolderSnapshot::hasChanged() const {
    return std::ranges::any_of(seen_, [](const Seen& file) { return look(file.path) != file; });
}

}  // namespace zar
