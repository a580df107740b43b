// What the volume of a snapshot is: a live directory as it was. Its files are read where the
// snapshot keeps them; a few may be copies that lie elsewhere.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/files/folder.h"

namespace zar {

// The directory at the top of a file system in which its snapshots lie. Walks find nothing in it.
inline constexpr std::string_view snapshotStore = "/.zar-snapshots";

class LinuxPath;

class SnapshotView {
public:
    explicit SnapshotView(std::string live) : live_(std::move(live)) {}

    // The directory that it shows, without a slash at its end.
    const std::string& live() const { return live_; }

    // Paths begin at the volume's root: "/a/b". An object without a copy is not there. What is replaced in a
    // folder that is itself replaced comes after it. All is said before the volume is used. `folder`: the
    // number of the one that the copied object lay in, which may have another name by now; 0: any.
    void replace(std::string_view path, std::string copy, std::uint64_t folder = 0);

    struct Name {
        std::string name;
        std::string copy;
        std::uint64_t folder;
        bool isOf(std::uint64_t number) const { return folder == 0 || folder == number; }
    };
    // Those of one directory that are not its own; null when there is none. A copy goes by its whole path.
    const std::vector<Name>* in(std::string_view directory) const;

    // What lies in a folder is read where people work, or not: so until a folder below it that is told, too.
    void addPart(std::string_view folder, bool isReadLive);
    bool isReadLive(std::string_view path) const;

    // Where an object lies that is not in its place, or that lies below such a directory.
    bool find(std::string_view path, std::string& where) const;

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };

    const std::string live_;
    std::unordered_map<std::string, std::vector<Name>, Hash, std::equal_to<>> directories_;
    std::map<std::string, bool, std::greater<>> parts_;  // inner ones come first
    std::vector<std::string> copies_;
};

// Whether what such a volume shows in an open folder is read where people work.
bool isLivePart(const FolderPtr& folder);

// As the live directory is spelled, also in a snapshot of it. Empty for the root.
std::string liveSpelling(const LinuxPath& path);

}  // namespace zar
