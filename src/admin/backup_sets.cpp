#include "admin/backup_sets.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "admin/console.h"
#include "admin/output.h"
#include "admin/words.h"
#include "base/codes.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vserver/sets/set_file.h"

namespace zar {
namespace {

// How the server's commands end: a word of theirs beside the return codes.
enum CommandEnd : std::int32_t { incomplete = 4, nothingFound = 8, refused = 12 };

constexpr std::size_t longestName = 4096;

std::string wordOf(std::string_view command, int n) {
    const std::string word = admGetWord(command, n, longestName);
    const char quote = word.empty() ? '\0' : word.front();
    return std::string(quote == '"' || quote == '\'' ? admStripQuotes(word, quote) : word);
}

// "\\ANYBODY\c$" is the drive of every machine.
fileSpec_t onDrive(const std::u16string& path, std::u16string hl, std::u16string ll) {
    std::u16string drive = u"*\\c$";
    if (path.size() > 1 && path[1] == u':') drive[2] = path[0] | 0x20;  // it is a letter
    fileSpec_t spec = fmNewFileSpec(drive, std::move(hl), std::move(ll));
    spec.space.edit().fsCSType = 1;
    return spec;
}

// The object itself, and all below it: only the node knows whether it is a folder.
void want(std::string_view typed, std::vector<fileSpec_t>& wanted) {
    std::u16string path = windowsPathOf(typed);
    while (path.ends_with(u'\\')) path.pop_back();
    const std::u16string names = path.substr(std::min(path.size(), path.find(u':') + 1));
    const std::size_t last = names.rfind(u'\\');
    if (last != names.npos) wanted.push_back(onDrive(path, names.substr(0, last), names.substr(last)));
    wanted.push_back(onDrive(path, names + u"\\*", u"\\*"));
}

}  // namespace

bool admNamesSetAtServer(std::string_view command) {
    for (int n = 3; !wordOf(command, n).empty(); ++n)
        if (isKeyword(wordOf(command, n).substr(0, 5), "NAME=", 5)) return true;
    return false;
}

Rc admMakeBackupSet(admState& state, std::string_view command) {
    const auto say = [&](const std::string& text) { admWrite(state, text + '\n', Output::command); };
    const std::string node = wordOf(command, 3), file = wordOf(command, 4);
    if (!isKeyword(admGetWord(command, 2, longestName), "BACKUPSET", 1) || file.empty()) {
        say("make backupset NODE FILE [FOLDER...], or at the server: make backupset NODE name=NAME [days=N]");
        return CommandEnd::refused;
    }
    const std::u16string path = windowsPathOf(file);
    if (const std::string why = BackupSetFile::refusal(path); !why.empty()) {
        say(why);
        return CommandEnd::refused;
    }
    if (!state.noConfirm && isBackupSet(path)) {
        if (!state.asks()) {
            say("There is a backup set " + file + " already, and it stays. -noconfirm replaces it.");
            return CommandEnd::refused;
        }
        say("There is a backup set " + file + ", which will be replaced.");
        if (!clcConfirm(command)) return {};
    }
    std::vector<fileSpec_t> wanted;
    std::vector<std::pair<std::string, std::size_t>> folders;  // and where those of the next one begin
    for (int n = 5; !wordOf(command, n).empty(); ++n) {
        want(wordOf(command, n), wanted);
        folders.emplace_back(wordOf(command, n), wanted.size());
    }
    if (wanted.empty()) {
        wanted.push_back(fmNewFileSpec(u"\\\\*", u"\\*", u"\\*"));
        wanted.back().space.edit().fsCSType = 1;
    }

    BackupSetFile set;
    set.withDisks = folders.empty();
    if (set.begin(path).failed()) {
        say("No file can be made at " + file + ": its folder is missing, or belongs to somebody else.");
        return CommandEnd::refused;
    }
    Rc rc = set.takeAll(*state.session, wanted, toUtf16(node));
    if (rc.ok() && set.files() == 0) rc = abortReason::noMatch;
    if (rc == Rc(abortReason::noMatch)) {
        say("There are no such backups of " + node + ".");
        return CommandEnd::nothingFound;
    }
    if (rc.ok()) {
        bool areAllThere = true;
        std::size_t next = 0;
        for (const auto& [folder, end] : folders) {
            bool isThere = false;
            for (; next < end; ++next) isThere |= set.hasAnyOf(next);
            if (!isThere) say("There are no backups of files in " + folder + " of " + node + ".");
            areAllThere &= isThere;
        }
        if (!areAllThere) {
            say("No backup set was made.");
            return CommandEnd::nothingFound;
        }
        rc = set.commit();
    }
    if (rc.failed()) {
        admRcMessage(state, rc);
        return rc;
    }
    for (const std::string& text : set.describe()) say(text);
    return set.isWhole() ? rc::success : Rc(CommandEnd::incomplete);
}

}  // namespace zar
