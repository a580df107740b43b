// The files of a local version.
//
//     VersionFiles files;
//     Rc rc = files.open(version);
//     if (rc.ok()) request.extras.get<LocalSource>().volume = files.volumeOf(u"C:\\srv\\file");
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/snapshots/snapshot_set.h"
#include "versions/data_container.h"

namespace zar {

// "C:\srv": what the version is of.
std::u16string versionFolder(const CDataContainer& version);

class VersionFiles {
public:
    // They can be read while this object lives.
    Rc open(const CDataContainer& version);

    // What shows the drive of an object as it was; empty for one that the version is not of.
    std::u16string volumeOf(std::u16string_view path) const;

private:
    SnapshotSet snapshots_;
    std::u16string folder_;
};

// Shows a version to everybody at a directory that is new or empty, until unexposeSnapshot() or the end of
// the machine's run. rc::alreadyExists when something is in the directory.
Rc exposeSnapshot(const CDataContainer& version, std::u16string_view directory);
Rc unexposeSnapshot(std::u16string_view directory);

}  // namespace zar
