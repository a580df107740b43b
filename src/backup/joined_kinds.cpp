// Which kinds there are. Files are there from the beginning, and are kinds like all others.
#include "backup/backup_kind.h"
#include "backup/file_kinds.h"
#include "backup/groups/component_files.h"
#include "backup/groups/grouped_files.h"
#include "backup/transactions/followers.h"
#include "backup/walk/backup_walks.h"
#include "base/current.h"

namespace zar {
namespace {

FileKind incremental(baIncremental, FileKind::Tapes::read), byDate(baPartIncremental),
    selective(baSelective, FileKind::Tapes::read);
GroupedFileKind groupedIncremental(baIncremental), groupedSelective(baSelective);
ComponentFileKind components;
ArchivedFileRemover archivedFiles;
StoreDateKeeper storeDates;
RunKeeper runs;
FigureKeeper figures;

}  // namespace

BackupKinds::BackupKinds()
    : kinds{{RequestType::incremental, &incremental},
            {RequestType::incrByDate, &byDate},
            {RequestType::selective, &selective},
            {RequestType::groupIncremental, &groupedIncremental},
            {RequestType::groupSelective, &groupedSelective},
            {RequestType::groupList, &groupedSelective},
            {RequestType::vssGroup, &components}},
      followers{&archivedFiles, &storeDates, &runs, &figures} {}

const BackupKinds& backupKinds() {
    static const BackupKinds filesAlone;
    const BackupKinds* const joined = current<BackupKinds>();
    return joined ? *joined : filesAlone;
}

BackupKind* kindOf(RequestType type) {
    const auto& kinds = backupKinds().kinds;
    const auto found = kinds.find(type);
    return found == kinds.end() ? nullptr : found->second;
}

}  // namespace zar
