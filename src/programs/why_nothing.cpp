/*
 * Explains an empty result by going through the possible reasons in a fixed order and stopping at
 * the first that holds. whyNothingText begins with what the question itself rules out, and only
 * then compares the files of this machine with what is stored, so each check relies on those
 * before it having failed. whyEmptyText does the same for a folder without visible content, and
 * both share the text for excluded names.
 */
#include "programs/why_nothing.h"

#include <cstdlib>
#include <filesystem>
#include <system_error>

#include "base/text/words.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/security/accounts.h"
#include "programs/backed_up_folders.h"
#include "programs/left_out.h"
#include "programs/shown_names.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vserver/sets/set_file.h"

namespace zar {
namespace {

// How older versions are found.
std::string_view olderText(const Sought& sought) {
    return sought.isList ? " -inactive shows it." : " -latest brings it back.";
}

std::string leftOutText(const std::string& path, bool wasBackedUp, const Sought& sought) {
    // Line breaks at the end are cut off so that further sentences can follow on the same line.
    std::string text = excludedText(path, RunKind::incremental);
    while (text.ends_with('\n')) text.pop_back();
    if (wasBackedUp) text += " What was backed up of it before is still there.";
    return wasBackedUp && sought.isOfNow ? text.append(olderText(sought)) : text;
}

}  // namespace

std::string whyNothingText(SessionObject& session, const fileSpec_t& named, const StoredQuestion& question,
                           const Sought& sought) {
    if (const std::string first = firstBackupText(session, named, question); !first.empty()) return first;
    if (!question.description.empty() || sought.hasDates)
        return "Nothing of " + sought.path + " has that " +
               (question.description.empty() ? "date." : "description.");
    if (sought.isVolume) return "'zarc query image -inactive' tells which images there are.";
    // Kept for later and not returned at once, because it may go with other hints: behind the one
    // about another node, or before those at the end.
    const std::string deeper =
        sought.isList && !optGetCurrentOptions()->subdir ? "-subdir=yes looks in all folders below." : "";
    if (!question.node.empty())
        return "Only what " + toUtf8(question.node) + " lets this machine read is seen: 'zarc grant' there." +
               (deeper.empty() ? "" : " ") + deeper;
    // What is on this machine explains nothing about a backup set, so the local checks below are
    // skipped.
    if (question.set) return deeper;

    const std::string path = withoutSlash(sought.path);
    // For "/srv/a" the pair "query backup" and "restore" gives "zarc query backup /srv/a" when a
    // list was wanted, else "zarc restore /srv/a".
    const auto command = [&](std::string_view list, std::string_view other) {
        return "zarc " + std::string(sought.isList ? list : other) + ' ' + forShell(path);
    };
    const bool isHere = psFileExists(windowsPathOf(path)), isOne = !isPattern(named);
    if (isHere && isBackupSet(windowsPathOf(path)))
        return "It is a backup set: " + command("query backupset", "restore backupset") +
               (sought.isList ? "" : " FOLDER/");
    // A pattern names no single object, so it counts as stored nowhere, and hasOnlyDeleted has to
    // answer for it further down.
    const auto storedIn = [&](Repository one) {
        return isOne ? storedAs(session, named, {.repository = one}) : Stored::nothing;
    };
    const Stored asked = storedIn(question.repository);
    // The path as typed is tested here, since `path` has lost its slash.
    if (asked == Stored::file && sought.path.ends_with('/'))
        return "It is no folder there: leave out the / at its end.";
    if (question.repository == Repository::archive)
        return storedIn(Repository::backup) != Stored::nothing
                   ? "It is backed up: " + command("query backup", "restore")
               : sought.isList
                   ? "'zarc query archive' tells which there are, and -description=NAME means all of one."
                   : "";
    const bool wasBackedUp = asked != Stored::nothing;
    // This has to come before the next check, which would hold as well for an excluded file with
    // stored versions and would blame the last backup.
    if (isHere && isOne && isExcluded(path)) return leftOutText(path, wasBackedUp, sought);
    if (sought.isOfNow && (wasBackedUp || (!isOne && hasOnlyDeleted(session, named)))) {
        const std::string why =
            isHere ? "The last backup did not find it, and what was stored of it before is still there."
                   : "It was deleted here, and its last version is still in the backups.";
        return why + std::string(olderText(sought));
    }
    if (storedIn(Repository::archive) != Stored::nothing)
        return "It is in an archive: " + command("query archive", "retrieve");
    const std::string others = whatElseThereIs(session) + withoutSudoText();
    // The hints begin with a blank that parts them from the sentence before. Without such a
    // sentence the blank is cut off, and the test for empty keeps substr(1) from throwing.
    return deeper + (deeper.empty() && !others.empty() ? others.substr(1) : others);
}

std::string whyEmptyText(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question,
                         const Sought& sought) {
    if (question.set || !question.node.empty() || question.repository == Repository::archive) return {};
    const std::string path = withoutSlash(sought.path);
    const bool wasFull =
        sought.isOfNow && (wasEmptied(session, folder, question) || hasOnlyDeleted(session, folder));
    if (isExcluded(path) || isExcludedFolder(windowsPathOf(path))) return leftOutText(path, wasFull, sought);
    return wasFull ? "-inactive shows deleted files, too." : "";
}

std::string withoutSudoText() {
    const char* const caller = RunningAsAdministrator() ? std::getenv("SUDO_USER") : nullptr;
    // With an error code to fill, exists() reports a failure there and throws nothing.
    std::error_code unseen;
    if (!caller || !std::filesystem::exists(homeOfUser(caller) + "/.zar/zar.opt", unseen)) return {};
    return " What " + std::string(caller) + " has backed up is found without sudo.";
}

}  // namespace zar
