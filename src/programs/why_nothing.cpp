#include "programs/why_nothing.h"

#include <cstdlib>
#include <filesystem>

#include "base/text/words.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/security/accounts.h"
#include "programs/backed_up_folders.h"
#include "programs/left_out.h"
#include "programs/shown_names.h"
#include "vserver/sets/set_file.h"

namespace zar {
std::string whyNothingText(SessionObject& session, const fileSpec_t& named, const std::string& path,
                           const StoredQuestion& question, bool isOfNow) {
    if (question.set || !question.node.empty()) return {};
    const bool isHere = psFileExists(windowsPathOf(path));
    if (isHere && isBackupSet(windowsPathOf(path)))
        return "It is a backup set: zarc restore backupset " + forShell(path) + " FOLDER/";
    const bool isArchive = question.repository == Repository::archive;
    const bool isOne = !isPattern(named);
    const auto isIn = [&](Repository one) {
        return isOne && storedAs(session, named, {.repository = one}) != Stored::nothing;
    };
    if (isArchive) return isIn(Repository::backup) ? "It is backed up: zarc restore " + forShell(path) : "";
    const bool wasBackedUp = isIn(Repository::backup);
    if (isHere && isOne && isExcluded(path)) {
        std::string text = excludedText(path, RunKind::incremental);
        while (text.ends_with('\n')) text.pop_back();
        return text + (wasBackedUp ? " What was backed up of it before is still there." : "");
    }
    if (wasBackedUp && isOfNow)
        return isHere ? "The last backup did not find it, and what was stored of it before is still there."
                      : "It was deleted here, and its last version is still in the backups.";
    if (isIn(Repository::archive)) return "It is in an archive: zarc retrieve " + forShell(path);
    const std::string others = whatElseThereIs(session) + withoutSudoText();
    return others.empty() ? others : others.substr(1);
}

std::string withoutSudoText() {
    const char* const caller = RunningAsAdministrator() ? std::getenv("SUDO_USER") : nullptr;
    std::error_code unseen;
    if (!caller || !std::filesystem::exists(homeOfUser(caller) + "/.zar/zar.opt", unseen)) return {};
    return " What " + std::string(caller) + " has backed up is found without sudo.";
}

}  // namespace zar
