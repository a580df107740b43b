// One run over what the server has of the objects that a command line names: it brings them, or
// changes them there.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "programs/commands/commands.h"
#include "programs/run_output.h"
#include "programs/stored_objects.h"
#include "restore/choosing/selection.h"
#include "restore/restore_controller.h"
#include "restore/restore_spec.h"
#include "verbs/object_sets.h"
#include "wire/codes.h"

namespace zar {

struct StoredCommand {
    RestoreFunc func = RestoreFunc::restore;
    Repository repository = Repository::backup;
    bool bringsObjects = true;           // then a folder behind the others takes them
    bool isSingle = false;               // one object; what stands behind it is its new name
    std::optional<SetVolumes> set = {};  // read in place of a server; without operands all of it
    std::string typedSet = {};           // as it stood before the other operands
    std::function<void(restoreSpec& request)> choose = {};  // what else the command says of each request
};
// "old/" and "." are folders, whatever there is.
bool namesFolder(std::string_view typed);
std::u16string withoutEnd(std::u16string path);  // without the "\\" that makes it one
// As cp has it: what names a folder or is one here.
bool isFolderHere(const std::string& typed);
// The last name takes the others, or comes back as they do: the lines that say which.
void refuseTwoMeanings(Console& console, const CommandLine& line, std::span<const std::string> others,
                       const std::string& typedSet = {});
// The last of several names takes the others when it ends in a slash, or is a folder here that was never
// backed up: it is `place` then, and no source any more. `storedAs` looks among what could come back.
Rc takePlace(Console& console, const CommandLine& line, std::vector<std::string>& sources,
             const std::function<Stored(const std::string& typed)>& storedAs, std::u16string& place,
             const std::string& typedSet = {});
void refuseUnknownPlace(Console& console, const std::string& typed);

// Backups of an ordinary user's may have a file for any place here. Root brings those back whose paths nobody
// has typed only into a folder that he has typed. Without a set it is a store.
Rc refuseOldPlacesOfOthers(const Client& client, Console& console, const std::string& set = {});
// Who that could be; empty for one's own backups.
std::string whoElseWroteBackupsText(const Client& client, const std::string& set = {});

bool isDeletion(RestoreFunc func);  // of backups and archives by their names

// "-subdir=no": of a folder only what lies directly in it.
bool leavesOutSubfolders();
// What the name `path` means, which the request's source was made of: one that ends in "\\" is a folder with
// its contents. `ofPattern`: those of folders that a pattern fits.
void chooseNames(restoreSpec& request, std::u16string_view path, const CommandOptions& options,
                 Selection::Contents contents, Selection::Contents ofPattern);

// The disks below folders that take what comes back.
class DisksBelow {
public:
    // `areNamed`: they were typed as places for it.
    DisksBelow(const std::vector<std::u16string>& folders, bool areNamed);
    // Of one that was taken out nothing has failed: what came later lies in the empty folder below it. `line`
    // brings all of it again.
    Rc check(Console& console, const std::string& line) const;

private:
    std::vector<std::pair<std::string, std::uint64_t>> disks_;  // 0 when it is gone
};
// The same once more, over what has come.
std::string replacingLine(const CommandLine& line, const std::string& typedSet = {});

// The words of -preservepath, which may be cut down; nothing for others.
std::optional<PreservePath> preservePathOf(std::string_view value);
// What the options of a command say of each request.
void chooseObjects(const CommandOptions& options, restoreSpec& request);

// Carries requests out and tells how it went. They are added while the first ones are worked through.
using AddRequests = std::function<Rc(QzcRestoreController& controller)>;
Rc runRequests(RunOutput& output, const QzcRestoreController::Run& run, const AddRequests& addRequests);

Rc runStored(Client& client, Console& console, const CommandLine& line, const StoredCommand& command);

}  // namespace zar
