// Restores that were interrupted and that the server can go on with.
//
//     std::vector<restartEntry> entries;
//     if (Rc rc = rpQueryRestartList(*session, node, owner, entries); rc.failed()) return rc;
//     rc = restartSpec(entries[chosen], fileSpaces, controller.getGlobalData(), *spec);
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "restore/global_data.h"
#include "restore/restore_spec.h"
#include "system/paths/known_file_spaces.h"
#include "verbs/restore_queries.h"

namespace zar {

struct restartEntry {
    RestartableRestore restore;

    // What its options say, as the client gave them with the request.
    PreservePath preservePath{};
    Replace replaceMode{};
    bool subdir = false, restoreIfNewer = false;
    std::u16string source, destination;  // operands; an empty destination: the objects' own places
};

// The options as they go with a request, for a restart. rc::nameTooLong for names that are too long.
Rc buildOptionsInfo(const restoreSpec& spec, Replace replaceMode, std::vector<std::uint8_t>& options);

// rc::outOfSequence for options that nobody can read.
Rc createRestartEntry(RestartableRestore restore, restartEntry& entry);

// abortReason::noMatch when there are none. One that can't be read is left out.
Rc rpQueryRestartList(SessionObject& session, std::u16string_view node, std::u16string_view owner,
                      std::vector<restartEntry>& entries);

// Those of a restore that was begun here: see BegunRestore. The last one is the newest.
std::vector<restartEntry> askedFor(SessionObject& session, const std::string& text);

// The request that goes on with it; its replace mode becomes the run's. rc::unknownFileSpace for a source
// whose file space the server does not know.
Rc restartSpec(const restartEntry& entry, KnownFileSpaces& server, QzcRestoreGlobalData& globalData,
               restoreSpec& spec);

}  // namespace zar
