// The files of something that describes them by directory and pattern, as writers of shadow copies do:
// one name after the other, without those that the writer excludes.
//
//     ObjectEnumeration files(request, volumes);
//     EnumeratedObject file;
//     while ((rc = files.objEnumGetNextObj(file)).ok()) …   // rc::finished after the last
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "localdb/codes.h"
#include "options/statements/patterns.h"
#include "platform/snapshots/described_files.h"
#include "system/paths/directory_listing.h"

namespace zar {

struct SnapVolume {
    std::u16string volumeName;      // "C:", or a directory that another volume is mounted on
    std::u16string snapVolumeName;  // what stands for it in paths that lead into its snapshot
};

struct EnumeratedFiles : VssFiledesc {
    std::u16string alternateLocation = {};  // where they are now; for local copies: where they go
    std::uint8_t objectKind = 0;
};

struct objEnumeration {
    std::u16string writerName;
    std::vector<EnumeratedFiles> files;
    std::vector<std::u16string> excludes;  // patterns over names outside of snapshots
    bool alternateVolumeScan = false;      // names lead into the snapshots
    bool bInclDirEntries = false;          // directories are objects, too
    bool isLocalCopy = false;              // each object has a destination
};

struct EnumeratedObject {
    std::u16string name;
    std::u16string volume;       // that it belongs to; with alternateVolumeScan only
    std::u16string destination;  // of a local copy
    std::uint8_t objectKind = 0;
};

// The innermost volume that holds a path. rc::pathNotFound when none does.
struct VolumeMatch {
    const SnapVolume* volume = nullptr;
    std::u16string_view rest;  // of the path, behind the volume's name
};
Rc GetBestVolumeMatch(std::u16string_view path, std::span<const SnapVolume> volumes, VolumeMatch& match);

class ObjectEnumeration {
public:
    // Both outlive it.
    ObjectEnumeration(const objEnumeration& request, std::span<const SnapVolume> volumes)
        : request_(request), volumes_(volumes) {}

    // After a failure the next call goes on behind the files that could not be listed.
    Rc objEnumGetNextObj(EnumeratedObject& object);

private:
    Rc expand(const EnumeratedFiles& files);
    Rc ExcludeFile(std::u16string_view name, bool& isExcluded);
    Rc compileExcludes();

    const objEnumeration& request_;
    const std::span<const SnapVolume> volumes_;
    std::vector<mxCompiledPattern> excludes_;
    bool isCompiled_ = false;

    std::size_t next_ = 0;  // of the request's files
    // What the last of them has come to
    std::vector<std::u16string> found_;
    std::size_t nextFound_ = 0;
    std::u16string base_;  // the directory that was searched
    EnumeratedObject common_;
};

// Rewrites a list of names, one a line, so that they lead into the snapshots. A name in no volume leaves
// the list as it was.
Rc objEnumAuditFileSub(std::u16string_view file, std::span<const SnapVolume> volumes);

}  // namespace zar
