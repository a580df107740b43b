/*
 * Puts the write-ahead and rollback logs of databases on the restore list where the file pattern
 * of a restore or retrieve does not cover them. The databases are picked from the list first. The
 * server is then asked for each log name, a callback keeps the version that fits the database in
 * time, and a copy of the database's entry, changed to that log, joins the list.
 */
#include "restore/choosing/named_databases.h"

#include <optional>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/strings.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_kind.h"
#include "restore/writing/database_logs.h"
#include "wire/codes.h"

namespace zar {

Rc addLogsOfDatabases(restoreObj& restObj, restoreSpec& spec, std::size_t first) {
    const std::u16string_view pattern = spec.srcFileSpec.ll;
    const bool bringsFiles = spec.bringsObjects && !spec.keepDuplicates &&
                             (spec.func == RestoreFunc::restore || spec.func == RestoreFunc::retrieve);
    if (!bringsFiles || pattern == u"\\*") return {};
    // Collected before anything is added: rpAdd below extends this same list, so a loop over it
    // would meet its own additions.
    std::vector<restListEntry> databases;
    for (std::size_t i = first; i < restObj.list.count(); ++i)
        if (restListEntry entry = restObj.list.entry(i);
            !entry.ignore && entry.spec == &spec && mayBeDatabase(entry.attrib))
            databases.push_back(std::move(entry));

    const bool archived = restObj.rpType == RestoreMode::retrieve;
    for (const restListEntry& database : databases)
        for (const std::u16string_view end : {u"-wal", u"-journal"}) {
            const std::u16string name = std::u16string(database.ll).append(end);
            // The pattern \app.db leaves out \app.db-wal, so that log is asked for here; \app*
            // covers it already.
            if (StrWildMatch(name, pattern)) continue;  // it was asked for
            fileSpec_t place = spec.srcFileSpec;
            place.hl = database.hl;
            place.ll = name;
            std::optional<restListEntry> log;
            const auto choose = [&](BackupObject& version) {
                const dsDate ended = endOfVersion(spec, version.record);
                // Of archived copies the one nearest in time to the database wins, the first of
                // two equally near. Of backups the lifetimes must overlap: for a database that
                // ended on day 10, a log from day 12 is refused. The last one that fits stays.
                const bool isOfItsTime =
                    archived ? !log || timeBetween(version.record.insDate, database.insDate) <
                                           timeBetween(log->insDate, database.insDate)
                             : !endedBefore(ended, database.ended) &&
                                   (database.ended.isZero() || version.record.insDate < database.ended);
                if (version.isDefunct || version.attrib.fileSize == 0 || !isOfItsTime) return Rc();
                log = database;
                log->setVersion(version);
                log->ended = ended;
                log->attrib.flags |= database.attrib.flags & attribFlag::decision;
                log->comesAlong = true;
                return Rc();
            };
            std::size_t unreadable = 0;
            const BackupQuery question{.spec = place,
                                       .objType = ObjType::file,
                                       .node = spec.nodeName,
                                       .owner = spec.ownerName,
                                       .objState = restObj.objState,
                                       .pitDate = spec.pitDate.value_or(dsDate()),
                                       .tocSetToken = spec.corrTable ? spec.corrTable->ctGetObjSetId() : 0};
            const Rc rc = kindOf(spec)->query(restObj, spec, question, choose, unreadable);
            // A database without a log is normal, so noMatch goes on to the next name; other
            // failures end the request.
            if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
            if (!log) continue;
            // The log follows a renamed database: one that goes to \copy.db gets \copy.db-wal.
            const std::u16string to = std::u16string(database.destLl).append(end);
            log->ll = name;
            log->destLl = to;
            if (const Rc added = restObj.list.rpAdd(*log); added.failed()) return added;
        }
    return {};
}

}  // namespace zar
