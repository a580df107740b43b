// The files of a local version.
//
//     VersionFiles files;
//     Rc rc = files.open(version);
//     if (rc.ok()) request.extras.get<LocalSource>().volume = files.volumeOf(u"C:\\srv\\file");
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "platform/snapshots/snapshot_set.h"
#include "versions/data_container.h"

namespace zar {

// "C:\srv": what the version is of.
std::u16string versionFolder(const CDataContainer& version);

// Whether a folder ("C:\srv\docs") of it lies on another volume now.
bool isOfOtherVolume(const CDataContainer& version, std::u16string_view folder);

// A file server has taken it, and says how long it stays.
bool isOnFiler(const CDataContainer& version);
// Where the filer that keeps a version shows its snapshot, beside the files; empty for other versions.
std::u16string filersSnapshot(const CDataContainer& version);

class VersionFiles {
public:
    // They can be read while this object lives.
    Rc open(const CDataContainer& version);

    // What shows the drive of an object as it was; empty for one that the version is not of.
    std::u16string volumeOf(std::u16string_view path) const;
    // What holds a whole device as it was, where the version is of one; else empty.
    std::u16string deviceOf(std::u16string_view device) const;

private:
    SnapshotSet snapshots_;
    std::u16string folder_;
    std::u16string filersSnapshot_;  // a folder
};

// What a version consists of.
std::optional<SetRecord> snapshotsOf(const CDataContainer& version);
// A kept set of snapshots.
std::optional<SetRecord> keptSet(std::string_view id);
// The same, also one that only its disk knows: this machine has it from now on.
std::optional<SetRecord> importSet(std::string_view id);

}  // namespace zar
