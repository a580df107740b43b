// What a writer's components need around their files when they come back: who works with them stops, what is
// there goes aside, and afterwards all goes on. Without success everything is as it was before.
//
//     ComponentRestore restore(std::move(writer), {{"/srv/db", "/srv/db"}});
//     DWORD error = restore.begin();
//     … the files come
//     error = restore.end(succeeded);
//
// What goes aside lies beside or in the folder that it belongs to, and a record tells of it until all is done
// (restore_record.h).
#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/debts.h"
#include "platform/snapshots/replaced_folders.h"
#include "platform/snapshots/restore_record.h"
#include "platform/snapshots/writer.h"
#include "platform/types.h"

namespace zar {

class ComponentRestore : NoCopy {
public:
    struct Place {
        std::string from, to;  // where it was, and where it goes: the same path, or another
        bool isFolder = true;
    };
    // Without a writer nobody works with the files. `facts` are values for its commands beside its own.
    ComponentRestore(std::unique_ptr<Writer> writer, std::vector<Place> places, TextPart facts = {});
    ~ComponentRestore();

    // ERROR_BUSY when nobody can stop who works with the files, ERROR_LOCK_VIOLATION during another restore.
    DWORD begin(const std::stop_token& stop = {});
    DWORD end(bool succeeded);

    // Then: a failure may have been only that of a program which does not go on.
    enum class Files { asBefore, restored, ofBoth };
    Files files() const { return files_; }

private:
    DWORD makeRoom(const std::stop_token& stop);
    DWORD closeToOthers();
    DWORD takeOver();
    DWORD stopUsers(const std::stop_token& stop);
    bool isMoved() const;

    const std::unique_ptr<Writer> writer_;
    std::vector<Place> places_;
    const TextPart facts_;
    PlaceLocks locks_;
    RestoreRecord record_;
    std::vector<TextPart> stopped_;  // of what the record names
    std::optional<ReplacedFolders> replacedFolders_;
    bool begun_ = false;
    Files files_ = Files::asBefore;
};

// Who works in a folder is stopped while this lives, as far as writers know how. After a kill the next
// command lets them go on.
class StoppedPrograms : NoCopy {
public:
    explicit StoppedPrograms(const std::string& directory);
    ~StoppedPrograms();

    // Nobody can stop one, or it has files elsewhere, too, without which the folder can't become what it was.
    bool isAnyLeft() const { return isAnyLeft_; }

private:
    struct Stopped {
        Writer* writer;
        TextPart left;  // as it is noted
        Debt debt;
    };

    const std::vector<std::unique_ptr<Writer>> writers_ = machineWriters();
    std::vector<Stopped> stopped_;
    bool isAnyLeft_ = false;
};

// Restores that were killed come to their end: what was there before is there again, and who worked with it
// goes on. Answers where that was. Where somebody has worked with the files since, they stay, which is told.
std::vector<std::string> endKilledRestores();

// Whether the components of a writer are parts of one program: who stops it for one stops it for all.
bool restoresTogether(std::string_view writer);

// Whether each component of a writer belongs to whoever runs its program, and what others have in its folders
// to them.
bool areOfOwners(std::string_view writer);

// Whether a writer's program, which works in these places when it runs, does not run.
bool isProgramMissing(std::string_view writer, const std::vector<std::string>& places);

}  // namespace zar
