#include "backup/walk/open_databases.h"

#include <string_view>
#include <utility>

#include "backup/sending/object_source.h"
#include "backup/sending/sent_attributes.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

bool isWhole(const SnapshotSet& copy) {
    return !copy.snapshots().empty() && copy.snapshots().front().restless.empty();
}

bool liesBesideDatabase(const TxnItem& item, std::string_view end) {
    const LinuxPath path(fmGetRealFullName(item.fileSpec));
    if (path.error() != 0 || !path.view().ends_with(end)) return false;
    const std::string database(path.view().substr(0, path.view().size() - end.size()));
    return sqliteFileAt(database.c_str()) == SqliteFile::database;
}

}  // namespace

bool OpenDatabases::isOne(const TxnItem& item, const FileSource* open) {
    if (!objectType::isFile(item.attrib.type) && !objectType::isForeignLink(item.attrib.type)) return false;
    // Most other files are told from their size: a database consists of pages.
    constexpr std::uint64_t smallestPage = 512;
    const std::u16string_view name = item.fileSpec.ll;
    const bool fits = item.attrib.fileSize != 0 && item.attrib.fileSize % smallestPage == 0;
    const bool isJournal = name.ends_with(u"-wal") || name.ends_with(u"-journal");
    if (!isJournal && (!fits || (open && !open->mayBeDatabase()))) return false;
    const LinuxPath path(fmGetFullName(item.fileSpec));
    return path.error() == 0 && isDatabaseInUse(path.c_str());
}

bool OpenDatabases::isLogThatWent(const TxnItem& item) {
    return liesBesideDatabase(item, "-wal") || liesBesideDatabase(item, "-journal") || isIndexOfLog(item);
}

bool OpenDatabases::isIndexOfLog(const TxnItem& item) {
    return liesBesideDatabase(item, "-shm");
}

// Empty for a name that does not exist here.
std::string OpenDatabases::databaseOfItem(const TxnItem& item) {
    const LinuxPath path(fmGetRealFullName(item.fileSpec));
    return path.error() == 0 ? databaseOf(path.view()) : std::string();
}

bool OpenDatabases::isCopied(const TxnItem& item) const {
    if (!copies_->any) return false;
    const std::string database = databaseOfItem(item);
    const std::lock_guard lock(copies_->mutex);
    const auto copy = copies_->ofDatabase.find(database);
    return copy != copies_->ofDatabase.end() && isWhole(*copy->second);
}

bool OpenDatabases::lead(TxnItem& item) const {
    fileSpec_t& spec = item.fileSpec;
    const std::string database = databaseOfItem(item);
    if (database.empty()) return false;

    const std::lock_guard lock(copies_->mutex);
    std::shared_ptr<SnapshotSet>& copy = copies_->ofDatabase[database];
    if (!copy) {
        copies_->any = true;
        copy = std::make_shared<SnapshotSet>();
        copy->without(isLeftOut_);
        if (copy->add(fmGetRealVolume(spec), {database}) != 0 || copy->take() != 0)
            copy = std::make_shared<SnapshotSet>();  // not tried again
    }
    if (!isWhole(*copy)) return false;
    fmSetSpecUseVolAlias(spec, false);
    fmUseVolAlias(spec, copy->snapshots().front().device);
    return true;
}

std::vector<TxnItem> OpenDatabases::restOf(const TxnItem& item) const {
    std::vector<TxnItem> rest;
    if (!rowOf(item.kind).hasData || item.extras.find<NewNames>() || !isCopied(item)) return rest;
    const std::u16string name = item.fileSpec.ll.str();
    const auto add = [&](const std::u16string& other, const auto& isWanted) {
        TxnItem belongs = item;
        belongs.fileSpec.ll = other;
        belongs.subfile = false;
        belongs.bytes = {};
        if (SubfileState* const ofItem = belongs.extras.find<SubfileState>()) *ofItem = {};
        if (rereadAttributes(belongs.fileSpec, belongs.attrib).ok() && isWanted(belongs.attrib))
            rest.push_back(std::move(belongs));
    };
    const std::u16string database = toUtf16(databaseOf(toUtf8(name)));
    if (database != name) {
        constexpr std::uint64_t second = 10'000'000;  // the clock of files is coarser than that of programs
        const std::uint64_t since = copies_->since - second;
        add(database, [&](const attrib_t& attrib) { return attrib.dep.ftLastWriteTime >= since; });
        return rest;
    }
    for (const char16_t* journal : {u"-wal", u"-journal"})
        add(name + journal, [](const attrib_t& attrib) { return attrib.fileSize > 0; });
    return rest;
}

}  // namespace zar
