/*
 * Keeps runs that share a working folder from clearing away each other's files. A run marks itself
 * with a locked .run- file from enter to leave, and a mark that somebody else can lock belongs to
 * a run that is no more. enter takes turns through the .entry file, and removes folders left by
 * earlier runs only when it finds no live mark. Marks in doubt count as live, and folders in doubt
 * stay.
 */
#include "vm/machine/work_folders.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "base/files/files.h"
#include "base/text/uuid.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

constexpr std::u16string_view entry = u".entry", run = u".run-";

// Nothing when it can't be read.
std::optional<std::vector<std::u16string>> namesIn(const std::u16string& folder) {
    std::vector<std::u16string> names;
    DirectoryReader reader;
    if (reader.open(folder, DirectoryReader::Links::refuse) != 0) return std::nullopt;
    for (DirectoryEntry each; reader.next(each);) names.push_back(each.name);
    // A listing that broke off counts as none: removals are decided by it, and a name missing from
    // it could be the mark of a live run.
    return reader.error() == 0 ? std::optional(std::move(names)) : std::nullopt;
}

bool hasUuid(std::u16string_view name) {
    constexpr std::size_t length = 36;
    // At least one character has to stand before the hyphen, so the shortest name has 1 + 1 + 36 =
    // 38, and a bare UUID is not taken.
    if (name.size() < length + 2 || name[name.size() - length - 1] != u'-') return false;
    const std::u16string_view uuid = name.substr(name.size() - length);
    return std::ranges::all_of(uuid, [](char16_t c) { return c == u'-' || hexDigit(c) >= 0; });
}

// People choose where it lies, and may have folders of such names there.
bool isOurs(const std::u16string& folder) {
    constexpr std::u16string_view known[] = {u"CDF_Local", u"CDF_Chain",    u"vmkrvvss",
                                             u"Registry",  u"manifest.zip", workDisk};
    const auto names = namesIn(folder);
    // An empty folder passes and an unreadable one doesn't; a single unknown name is enough to
    // keep the folder.
    return names && std::ranges::all_of(*names, [&](const std::u16string& name) {
               return name.ends_with(u".nvram") || std::ranges::find(known, name) != std::end(known);
           });
}

// Files of runs that are no more go.
bool isAnybodyThere(const std::u16string& base) {
    const auto names = namesIn(base);
    bool isThere = !names;
    // Doesn't stop at the first live run, so that the files of all dead ones are tried.
    for (const std::u16string& name : names.value_or(std::vector<std::u16string>())) {
        if (!name.starts_with(run)) continue;
        psLockFile other;
        const std::u16string file = base + u'\\' + name;
        if (other.open(file).failed() || other.lock(psLockFile::Wait::no).failed())
            isThere = true;
        else
            (void)psFileRemove(file);
    }
    return isThere;
}

}  // namespace

std::u16string vmWorkingFolder(const clientOptions& options) {
    return options.vmBackDir.empty() ? options.configDir + u"\\vm" : options.vmBackDir;
}

void WorkFolders::enter(const std::u16string& base) {
    if (!file_.empty()) return;
    const std::u16string turn = base + u'\\' + std::u16string(entry);
    psLockFile one;
    bool isOurTurn = false;
    do {  // who leaves takes the file away
        one.close();
        if (psFileCreateDir(base).failed() || one.open(turn).failed()) return;
        isOurTurn = one.lock(psLockFile::Wait::tenSeconds).ok();  // somebody may clear up much
    } while (isOurTurn && !one.isAt(turn));
    // Has to come before our own mark is made: isAnybodyThere would find that one locked and take
    // it for another run.
    if (isOurTurn && !isAnybodyThere(base))
        for (const std::u16string& name : namesIn(base).value_or(std::vector<std::u16string>()))
            if (const std::u16string folder = base + u'\\' + name; hasUuid(name) && isOurs(folder))
                (void)psFileRemoveDirEx(folder);
    file_ = base + u'\\' + std::u16string(run) + toUtf16(uuidCreate().text());
    if (lock_.open(file_).ok()) (void)lock_.lock(psLockFile::Wait::no);
    // Comes last, because whoever gets the next turn has to find our mark there already.
    if (isOurTurn) (void)psFileRemove(turn);
}

void WorkFolders::leave() {
    if (file_.empty()) return;
    (void)psFileRemove(std::exchange(file_, {}));
    lock_.close();
}

}  // namespace zar
