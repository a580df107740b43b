#include "programs/costly_lines.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <set>

#include "backup/walk/awaited_objects.h"
#include "base/current.h"
#include "base/text/dates.h"
#include "base/text/words.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "options/statements/statement_display.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/left_out.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// Whether a line with INCLUDE takes anything in. One that stands above an EXCLUDE of all does not.
bool isTakenIn(const std::string& folder, const std::string& pattern) {
    const std::size_t anywhere = pattern.rfind("/.../");
    const std::string name = anywhere == pattern.npos ? pattern : pattern.substr(anywhere + 5);
    return !isExcluded(name.starts_with('/') ? name : folder + '/' + name);
}

// EXCLUDE leaves out each file of a folder, whatever its name. Who also has lines with INCLUDE means that.
std::string allExcludedText(const std::string& folder) {
    const Options options = optGetCurrentOptions();
    for (const IeKind kind : {IeKind::all, IeKind::file, IeKind::backup})
        for (const std::string& pattern : mxTypedStatements(*options, IeMode::include, kind))
            if (isTakenIn(folder, pattern)) return {};
    const std::string any = "/a name like no other";
    if (!isExcluded(folder + any) || !isExcluded(folder + any + any)) return {};
    return excludedText(folder + "/*", RunKind::incremental);
}

// Whether lines with EXCLUDE leave in some of what was deleted in a folder.
bool hasLostWanted(SessionObject& session, const fileSpec_t& spec, const std::string& folder) {
    bool isWanted = false;
    const Selection selection({.named = spec, .contents = Selection::Contents::files});
    (void)forEachMeant(session, spec, selection, {}, ObjState::inactive, [&](const BackupObject& object) {
        if (isWanted) return;
        const std::string path = withoutSlash(shownPath({spec.fs.str(), object.hl, object.ll}));
        isWanted = path != folder && !isExcluded(path) && !isExcludedFolder(windowsPathOf(path));
    });
    return isWanted;
}

// Of all that a folder held, its last backups found nothing: whoever has moved it backs up nothing any more.
// Some folders are emptied by habit, so it is told for some days.
std::string emptiedText(SessionObject& session, const std::u16string& operand) {
    constexpr std::int32_t someDays = 8;
    const std::string folder = withoutSlash(typedPathOf(operand));
    const bool isFile = !isFolderHere(folder);  // which has its name by now
    std::error_code unseen;
    if (!isFile && (!std::filesystem::is_empty(folder, unseen) || unseen)) return {};
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    fileSpec_t spec;
    if (server.load().failed() || parseRestOperand(windowsPathOf(folder), server, spec).failed()) return {};
    const dsDate since = emptiedAt(session, spec);
    if (since.isZero() || dateDiffDays(dateGetCurrent(), since) > someDays ||
        !hasLostWanted(session, spec, folder))
        return {};
    return folder +
           (isFile ? " was a folder, and what was backed up in it"
                   : " is empty, and what was backed up of it") +
           " counts as deleted. If it lies elsewhere now, name that folder; this brings it back: zarc "
           "restore " +
           forShell(folder + "/") + (isFile ? ' ' + forShell(folder + ".old/") : "") + " -latest";
}

// "zarc incremental ~/*": the shell makes of it all names that don't begin with a dot.
std::string hiddenText(const std::vector<std::string>& typed) {
    constexpr std::size_t fewest = 3;  // two may be all that somebody has, and names by hand
    if (typed.size() < fewest) return {};
    const std::filesystem::path folder = std::filesystem::path(typed.front()).parent_path();
    std::set<std::string> named;
    for (const std::string& path : typed) {
        if (std::filesystem::path(path).parent_path() != folder) return {};
        named.insert(std::filesystem::path(path).filename());
    }
    std::error_code unseen;
    std::string hidden;
    for (const std::string& name : namesIn(folder, unseen)) {
        if (!name.starts_with('.')) {
            if (!named.contains(name)) return {};
        } else if (hidden.empty() && !named.contains(name) && !isExcluded(folder / name) &&
                   !isExcludedFolder(windowsPathOf((folder / name).string()))) {
            hidden = name;
        }
    }
    if (hidden.empty() || unseen) return {};
    return "Left out is what begins with a dot, such as " + (folder / hidden).string() +
           ": the shell's * doesn't mean it. The folder itself has all: " + forShell(folder.string() + "/");
}

}  // namespace

void warnOfGone(Console& console, const std::vector<std::u16string>& gone) {
    if (gone.empty() || current<NewcomersBackup>()) return;  // of whose computer nothing counts as deleted
    const std::string first = typedPathOf(gone.front());
    console.warn(
        first + (gone.size() == 1 ? " is gone here, and counts" : " and others are gone here, and count") +
        " as deleted from now on. This brings it back: zarc restore " + forShell(first) + " -latest");
}

void warnOfCostlyLines(Console& console, SessionObject& session, const CommandLine& line,
                       const std::vector<std::u16string>& operands) {
    const auto warn = [&](const std::string& text) {
        if (!text.empty()) console.warn(text);
        return !text.empty();
    };
    for (const std::u16string& operand : operands) {
        const std::string folder = withoutSlash(typedPathOf(operand));
        if (operand.find_first_of(u"*?") != operand.npos) continue;
        if (!isFolderHere(folder)) {
            warn(emptiedText(session, operand));
            continue;
        }
        if (isExcludedFolder(operand) || warn(allExcludedText(folder))) continue;  // the walk tells the first
        warn(emptiedText(session, operand));
    }
    std::vector<std::string> typed;
    for (const std::string& name : line.operands)
        typed.push_back(withoutSlash(typedPathOf(enginePath(name))));
    warn(hiddenText(typed));
}

}  // namespace zar
