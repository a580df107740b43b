// The files of a local version.
//
//     VersionFiles files;
//     Rc rc = files.open(version);
//     if (rc.ok()) rc = files.copyBack(u"C:\\srv\\file", u"C:\\srv\\file", CopyOver::all, problems);
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/snapshots/copy_tree.h"
#include "platform/snapshots/snapshot_set.h"
#include "versions/data_container.h"

namespace zar {

// "C:\srv": what the version is of.
std::u16string versionFolder(const CDataContainer& version);

class VersionFiles {
public:
    // They can be read while this object lives.
    Rc open(const CDataContainer& version);

    // Where an object lies now, for every function that takes a name; empty for one that the version
    // is not of.
    std::u16string at(std::u16string_view path) const;

    // A file, or a folder with all that is in it. Folders on the way are made. `problems` names what
    // could not be copied, a line for each.
    Rc copyBack(std::u16string_view path, std::u16string_view target, CopyOver over,
                std::string& problems) const;

private:
    SnapshotSet snapshots_;
    std::u16string folder_;
};

// Shows a version to everybody at a directory that is new or empty, until unexposeSnapshot() or the end of
// the machine's run. rc::alreadyExists when something is in the directory.
Rc exposeSnapshot(const CDataContainer& version, std::u16string_view directory);
Rc unexposeSnapshot(std::u16string_view directory);

}  // namespace zar
