// Where machines keep their disks: storage pools of libvirt, and folders that no pool has. A file there is
// called "[datastore] folder/file".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

struct Datastore {
    std::string name;
    std::string path;  // its folder
    std::string type;  // "dir", "logical"
    bool active = true;

    bool isThere() const;  // also its disk, where /etc/fstab names one
    std::int64_t capacity() const;
    std::int64_t freeSpace() const;
    bool isPool() const { return !type.empty(); }
    bool keepsFiles() const { return type.empty() || type == "dir" || type == "fs" || type == "netfs"; }
};

// "[name] path" in its two parts.
struct DatastorePath {
    std::string datastore, path;

    static DatastorePath parse(std::string_view text);
    std::string text() const { return '[' + datastore + "] " + path; }
};

class Datastores {
public:
    Datastores() = default;
    explicit Datastores(virConnect* connection);

    const std::vector<Datastore>& pools() const { return pools_; }
    // A pool by its name, or a folder by its path.
    std::optional<Datastore> find(const std::string& name) const;
    DatastorePath pathOf(const std::string& file) const;
    // Nothing when the path leads out of its datastore.
    std::optional<std::string> fileOf(const DatastorePath& path) const;

private:
    std::vector<Datastore> pools_;  // the longest path first
};

}  // namespace zar
