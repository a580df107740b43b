/*
 * Translates between files of this computer and paths that consist of a datastore and a name below
 * it. The constructor reads the storage pools of libvirt once, and pathOf looks for the pool whose
 * folder holds a file. A file outside of them gets its own folder, escaped, as the datastore. In
 * the other direction parse splits the text, find looks up the datastore among pools and then
 * folders, and fileOf puts the path together.
 */
#include "vm/host/disks/datastores.h"

#include <algorithm>
#include <filesystem>

#include "platform/files/home.h"
#include "platform/volumes/places_of_disks.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {
namespace {

// A folder's name may hold what ends the name of a datastore.
std::string escaped(std::string name) {
    // "a]b%" becomes "a%5Db%25". The step of 3 passes over what was just put in, or its own
    // percent sign would be replaced again without end.
    for (std::size_t at = 0; (at = name.find_first_of("%]", at)) != name.npos; at += 3)
        name.replace(at, 1, name[at] == '%' ? "%25" : "%5D");
    return name;
}
std::string unescaped(std::string name) {
    for (std::size_t at = 0; (at = name.find('%', at)) != name.npos; ++at) {
        if (name.compare(at, 3, "%25") == 0) name.replace(at, 3, "%");
        if (name.compare(at, 3, "%5D") == 0) name.replace(at, 3, "]");
    }
    return name;
}

// The slash is compared, too: /pool2/a is not below /pool, and neither is /pool itself.
bool isBelow(const std::string& file, const std::string& folder) {
    return file.size() > folder.size() && file.starts_with(folder) && file[folder.size()] == '/';
}

// Files there are gone with the next start.
bool isOfDevices(const std::string& folder) {
    std::error_code error;
    // Links are resolved first, so a folder that merely leads into /dev is found out. One that
    // does not exist gives an error and counts as not there.
    const std::string real = std::filesystem::canonical(folder, error).string();
    return !error && (real == "/dev" || isBelow(real, "/dev"));
}

// Whole parts are compared: "a/../b" is refused, "a..b" is a name like others.
bool staysBelow(const std::string& path) {
    if (path.starts_with('/')) return false;
    for (const auto& part : std::filesystem::path(path))
        if (part == "..") return false;
    return true;
}

}  // namespace

// Without its disk they would fill the one below. Where our home is, the table is of another computer.
bool Datastore::isThere() const {
    std::error_code error;
    const std::string place = placeWithoutDisk(std::filesystem::weakly_canonical(path, error));
    return active && (place.empty() || isBelow(homeDirectory(), place));
}
// 0 also stands for a folder that cannot be asked, here and in freeSpace.
std::int64_t Datastore::capacity() const {
    std::error_code error;
    const auto room = std::filesystem::space(path, error);
    return error ? 0 : static_cast<std::int64_t>(room.capacity);
}
std::int64_t Datastore::freeSpace() const {
    std::error_code error;
    const auto room = std::filesystem::space(path, error);
    return error ? 0 : static_cast<std::int64_t>(room.available);
}

DatastorePath DatastorePath::parse(std::string_view text) {
    // "[pool] vm/disk" gives "pool" and "vm/disk". The first closing bracket ends the name, which
    // is why names are escaped. Text without a pair of brackets becomes the path, with an empty
    // datastore.
    const std::size_t begin = text.find('['), end = text.find(']');
    if (begin == text.npos || end == text.npos || end < begin) return {"", std::string(text)};
    std::string_view path = text.substr(end + 1);
    // If nothing but spaces follows, the search gives npos, and the smaller size keeps
    // remove_prefix within the text.
    path.remove_prefix(std::min(path.find_first_not_of(' '), path.size()));
    return {std::string(text.substr(begin + 1, end - begin - 1)), std::string(path)};
}

Datastores::Datastores(virConnect* connection) {
    for (const StoragePool& pool : listed<StoragePool, virConnectListAllStoragePools>(connection)) {
        const LibvirtText text(virStoragePoolGetXMLDesc(pool.get(), 0));
        if (!text) continue;
        const XmlTree tree(text.get());
        // isBelow expects a folder without a slash at its end, so they are taken off, except from
        // "/" itself.
        std::string path = tree.root()["target"]["path"].text();
        while (path.size() > 1 && path.ends_with('/')) path.pop_back();
        pools_.push_back({escaped(virStoragePoolGetName(pool.get())), path, tree.root().get("type"),
                          virStoragePoolIsActive(pool.get()) == 1});
    }
    // Longest folder first: pathOf takes the first that fits, and with pools at /a and /a/b the
    // file /a/b/c belongs to the second.
    std::ranges::stable_sort(pools_, std::greater(), [](const Datastore& pool) { return pool.path.size(); });
}

std::optional<Datastore> Datastores::find(const std::string& name) const {
    const auto pool = std::ranges::find(pools_, name, &Datastore::name);
    // A pool goes before a folder of the same name. Otherwise the name must be the full path of an
    // existing folder outside /dev, and it counts as active, having no pool that could be stopped.
    if (pool != pools_.end()) return *pool;
    const std::string folder = unescaped(name);
    std::error_code error;
    if (!folder.starts_with('/') || !std::filesystem::is_directory(folder, error) || isOfDevices(folder))
        return std::nullopt;
    return Datastore{name, folder, "", true};
}

DatastorePath Datastores::pathOf(const std::string& file) const {
    for (const Datastore& pool : pools_)
        if (!pool.path.empty() && isBelow(file, pool.path))
            return {pool.name, file.substr(pool.path.size() + 1)};
    const std::size_t slash = file.rfind('/');
    if (slash == file.npos) return {"", file};
    // "/srv/vm/d.img" gives "/srv/vm" and "d.img". For "/d.img" the slash is at 0, and the 1 keeps
    // "/" as the folder instead of an empty name.
    return {escaped(file.substr(0, std::max<std::size_t>(slash, 1))), file.substr(slash + 1)};
}

// There is no answer for an unknown datastore or a path that would climb out of it. Whether the
// file exists is not checked.
std::optional<std::string> Datastores::fileOf(const DatastorePath& path) const {
    const std::optional<Datastore> datastore = find(path.datastore);
    if (!datastore || !staysBelow(path.path)) return std::nullopt;
    return datastore->path + '/' + path.path;
}

}  // namespace zar
