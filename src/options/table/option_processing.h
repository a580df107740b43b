// From many sources to one set of options. A program that starts calls, in this order:
//
//     optInitOptions, optSetDefaultLogNames
//     optSetOptionAnySource    for the options of its command line that cannot wait
//     optPrescanOptions        traces, logs, language and formats of the options file
//     optProcessOptions        the rest of the file
//     optSetOptionAnySource    the rest of its command line
//     optPostProcessOptions    settles what depends on several options
//
// and publishes the result (settings/current_options.h). The server's options
// come at sign-on. A later source replaces an earlier one, but a file never
// replaces what was marked, nor what the prescan found.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "options/codes.h"
#include "options/files/options_files.h"

namespace zar {

// What settling the options takes from the machine. The engine puts it in place;
// these answers are those of a machine without a directory service.
class MachineOptions {
public:
    virtual ~MachineOptions() = default;

    // Server and address of this node as the directory service has them.
    virtual Rc useDirectoryOverrides(clientOptions&) { return rc::notOffered; }

    // The options that the machine's own components read.
    virtual void applyOptions(const clientOptions&) {}
};

enum class OptionFileKind : std::uint32_t { user = 0, alternate = 1, system = 2, plain = 3 };

// Reads one file; input.error tells about the line that failed.
Rc optProcessOptions(OptionInput& input, OptionFileKind kind, std::u16string_view name,
                     std::uint16_t source = optionSource::file,
                     PrescanOptions prescan = PrescanOptions::read);

// rc::errorLogConflict and its neighbours, rc::nodeNameIsHost, or what the machine answers.
Rc optPostProcessOptions(OptionInput& input);
// Reads the rules of the user's files and of the machine once more, for they may have changed. A rule that
// can't be read leaves them as they were; people are told.
Rc optRefreshStatements(clientOptions& options);
// For the administrative client.
void optPostProcessAdminOptions(clientOptions& options);

// A log either wraps at a size or loses its old lines: rc::errorLogConflict and its neighbours.
Rc optCheckLogs(const clientOptions& options);
// rc::recallDaemons when MINRECALLDAEMONS is above MAXRECALLDAEMONS.
Rc optCheckRecallDaemons(const clientOptions& options);

// Sorted without regard to case, each text once.
void optSortUniqueList(std::vector<std::u16string>& texts);

}  // namespace zar
