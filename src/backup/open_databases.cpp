#include "backup/open_databases.h"

#include <string_view>

#include "object/file_names.h"
#include "platform/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/sqlite_writer.h"
#include "system/path_parsing.h"

namespace zar {

bool OpenDatabases::isOne(const TxnItem& item) {
    if ((item.attrib.type & objectType::kind) != 1 && (item.attrib.type & objectType::kind) != 4)
        return false;
    // Most other files are told from their size: a database consists of pages.
    constexpr std::uint64_t smallestPage = 512;
    const std::u16string_view name = item.fileSpec.ll;
    const bool fits = item.attrib.fileSize != 0 && item.attrib.fileSize % smallestPage == 0;
    if (!fits && !name.ends_with(u"-wal") && !name.ends_with(u"-journal")) return false;
    const LinuxPath path(fmGetFullName(item.fileSpec));
    return path.error() == 0 && isDatabaseInUse(path.c_str());
}

bool OpenDatabases::lead(TxnItem& item) const {
    fileSpec_t& spec = item.fileSpec;
    const LinuxPath path(fmGetRealFullName(spec));
    if (path.error() != 0) return false;
    const std::string database = databaseOf(path.view());

    const std::lock_guard lock(copies_->mutex);
    std::shared_ptr<SnapshotSet>& copy = copies_->ofDatabase[database];
    if (!copy) {
        copy = std::make_shared<SnapshotSet>();
        if (copy->add(fmGetRealVolume(spec), {database}) != 0 || copy->take() != 0)
            copy = std::make_shared<SnapshotSet>();  // not tried again
    }
    if (copy->snapshots().empty() || !copy->snapshots().front().restless.empty()) return false;
    fmSetSpecUseVolAlias(spec, false);
    FileSpaceFacts& space = spec.space.edit();
    space.volAlias = copy->snapshots().front().device;
    space.volAliasId = 1;
    fmSetSpecUseVolAlias(spec, true);
    return true;
}

}  // namespace zar
