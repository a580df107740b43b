// restoreSpec is one request to the server's stored objects: restore, retrieve, delete,
// expire them or tell of an event. It names the objects and their destination, and the
// choices among their versions.
//
//     auto spec = std::make_unique<restoreSpec>();
//     spec->initSpec(*session, source, {}, RestoreFunc::restore);
//     spec->subdir = true;
//     controller.addRequest(std::move(spec), LastOfUnit::yes);
//
// A plain value that belongs to one thread at a time: who asks, then the run.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/extras.h"
#include "base/rc.h"
#include "base/text/ds_date.h"
#include "filedata/restore_run.h"
#include "filespace/server_corr_table.h"
#include "object/file_spec.h"
#include "verbs/backup_answers.h"
#include "verbs/restore_queries.h"

namespace zar {

class DatabaseLogs;
class Selection;
class SessionObject;

enum class RestoreFunc : std::uint32_t {
    restore = 0,        // of backed-up objects
    retrieve = 1,       // of archived objects
    deleteArchive = 2,  // archived objects
    image = 3,
    systemObject = 4,
    legacyObject = 5,  // one system object of an old backup
    imageRequest = 6,
    restoreUnlooked = 7,  // like restore, without looking the file space up
    expire = 8,
    nasImage = 9,
    nasImageAgain = 10,
    deleteById = 11,
    retentionEvent = 12,
    deleteBackup = 13,
    groupware = 14,
    deleteImage = 15,
    unprepared = 16,
    vssComponent = 17,
    undefined = 18,
    reanimate = 19,  // deleted objects of the directory service
    directoryService = 20,
    vm = 21,
    vApp = 22,
    vmAgain = 23,
    vmFileCopy = 24,
    vmFileSearch = 25,
};

// How much of the source's path is repeated below the destination.
enum class PreservePath : std::uint8_t { none = 0, subtree = 1, complete = 2, noBase = 3 };

// The versions that a delete is about.
enum class StateSelector : std::uint8_t { active = 0, inactive = 1, any = 2 };

struct restoreSpec {
    // Node and owner come from the session.
    void initSpec(const SessionObject& session, fileSpec_t source, std::optional<fileSpec_t> destination,
                  RestoreFunc function);

    fileSpec_t srcFileSpec;  // as the server is asked, or the first part of it
    std::shared_ptr<const Selection>
        selection;  // what of its answers is meant; never null once the request is set up
    std::optional<fileSpec_t> destFileSpec;  // none: each object goes back to its place
    RestoreFunc func = RestoreFunc::restore;
    std::u16string nodeName, ownerName;

    bool subdir = false;
    bool dirPathEntries = false;  // the directories along the source path, too
    bool filesOnly = false, dirsOnly = false;
    bool latest = false;                               // of each object its newest version, active or not
    bool inactive = false;                             // inactive versions, too
    bool restoreIfNewer = false;                       // leaves newer local files alone
    bool pick = false;                                 // a person chooses among the answers
    bool needsNote = false;                            // asks for its key, see receiving/readable_files.h
    bool notifyAtStart = true;                         // a delete asks before it begins
    bool noQryRestore = false;                         // the server works through the request by itself
    std::uint8_t processLAN = 0;                       // of such a restore
    std::shared_ptr<const RestoreParameters> restart;  // of an interrupted one: it goes on
    bool followSymbolic = false;
    bool deletesInactive = false;  // of a backup set: what was deleted then goes at the destination, too
    PreservePath preservePath = PreservePath::subtree;
    StateSelector stateSelector = StateSelector::active;
    std::optional<dsDate> fromDate, toDate, pitDate;
    std::uint64_t versionId = 0;

    // One object that is known already: nothing is asked of the server.
    std::optional<BackupObject> singleObject;

    std::shared_ptr<ServerCorrTable> corrTable;  // of a backup set, or of the node

    // System objects and groups
    std::uint32_t objectType = 0;  // kind bits, see system/machine/system_objects.h
    bool keepDuplicates = false;   // objects of a group: all of them, whatever their names

    Extras extras;  // what one room alone understands of the request

    // --- Found out on the way ---
    bool bringsObjects = true;  // to this machine; a kind that changes them at the server says no
    std::u16string fsNameCopy;  // the file space as the server knows it
    bool useDirTree = false;
    bool objectsAdded = false;                   // to the restore list, or decided otherwise
    std::shared_ptr<RestoreRun> fileRun;         // for fioOpen; never null once the request is set up
    std::shared_ptr<DatabaseLogs> databaseLogs;  // of the whole run; likewise
};

}  // namespace zar
