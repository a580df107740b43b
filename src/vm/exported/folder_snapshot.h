// The files of a machine's disks as they were at one moment, where the file system keeps snapshots. Elsewhere
// they are read as they are, and hasChanged() tells whether somebody wrote to one meanwhile.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

class SnapshotSet;

class FolderSnapshot {
public:
    FolderSnapshot();
    ~FolderSnapshot();

    // Of the folders of these files. That there can be none is no failure.
    Rc take(const std::vector<std::u16string>& files);

    // The same file in the snapshot.
    std::u16string ConvertPathToSnapshot(const std::u16string& path) const;
    bool hasChanged() const;
    std::int64_t time() const { return time_; }  // seconds since 1970

private:
    struct Seen {
        std::u16string path;
        std::uint64_t size = 0, time = 0;
        friend bool operator==(const Seen&, const Seen&) = default;
    };
    static Seen look(const std::u16string& path);

    std::unique_ptr<SnapshotSet> set_;
    std::vector<Seen> seen_;
    std::int64_t time_ = 0;
};

}  // namespace zar
