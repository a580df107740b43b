/*
 * Looks through a backup folder for things that make it unwise or impossible to use, and words the
 * advice for the user. strangePartText asks three questions in turn: is there a link or device
 * among the parts, does somebody else own a part of root's store, is a part closed to its owner.
 * heldPartText looks at what others can reach and puts together the commands that end this. An
 * empty text means that nothing was found.
 */
#include "storage/containers/strange_parts.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <vector>

#include "base/files/long_path.h"
#include "base/text/words.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/run_time_files.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// People may keep other things beside them. A server's certificate may be a link.
constexpr std::u16string_view parts[] = {u"agent",   u"copied.opt", u"data",  u"engine",
                                         u"key",     u"machines",   u"marks", u"rescue",
                                         u"reserve", u"server.opt", u"sets",  u"turns"};

bool isPart(std::u16string_view name) {
    // The prefix takes in the copy, the logs and the catalogues set aside, whatever their endings.
    return name.starts_with(u"catalogue.") || std::ranges::find(parts, name) != std::end(parts);
}

std::optional<std::u16string> findStrange(const std::u16string& folder, bool isStore) {
    DirectoryReader reader;
    DirectoryEntry entry;
    // A folder that can't be opened counts as having nothing strange; closedPartText may still
    // have something to say about it.
    if (reader.open(w32AddLongPathPrefix(folder)) != 0) return std::nullopt;
    std::vector<std::u16string> below;
    while (reader.next(entry)) {
        // Only the top folder is filtered by name. Below it, everything belongs to the backups and
        // is looked at.
        if (isStore && !isPart(entry.name)) continue;
        std::u16string path = folder + u'\\' + entry.name;
        // Asked before the question about folders: a link to a folder is reported and not entered,
        // so the search can't leave the store or go round in circles.
        if (entry.attributes & (FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DEVICE)) return path;
        if (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) below.push_back(std::move(path));
    }
    for (const std::u16string& next : below)
        if (auto strange = findStrange(next, false)) return strange;
    return std::nullopt;
}

// Where the folder around root's backups is somebody else's, he can put a file of his among theirs: with a
// log that he has made the catalogue says what he likes.
std::string partOfAnother(const std::u16string& store) {
    DirectoryReader reader;
    DirectoryEntry entry;
    std::string found;
    bool isRoots = false;
    if (!RunningAsAdministrator() || reader.open(w32AddLongPathPrefix(store)) != 0) return {};
    while (reader.next(entry)) {
        // An entry whose details could not be read is not held against anybody.
        const bool isTheirs = entry.error == 0 && !isTrusted(entry.posix.owner);
        if (entry.name == u"data") isRoots = !isTheirs;
        if (isTheirs && (entry.name == u"key" || entry.name.starts_with(u"catalogue.")))
            found = typedPathOf(store + u'\\' + entry.name);
    }
    // Told only at the end, since "data" may come after the others in the folder. If it belongs to
    // somebody else too, or is missing, this isn't root's store with a foreign part in it, and
    // nothing is said.
    return isRoots ? found : std::string();
}

// Who copies them as root, and gives only the folder back to its owner, keeps him out.
std::string closedPartText(const std::u16string& store) {
    constexpr int toRead = 4;
    const std::string folder = typedPathOf(store);
    for (const std::string name : {"data", "key", "catalogue.db", "server.opt"}) {
        const std::string part = folder + '/' + name;
        // Four things must come together: reading fails, it fails for lack of permission and not
        // because the part is missing, the folder is the user's own, and the part isn't. errno is
        // looked at only after a failure, as it means nothing otherwise.
        if (_waccess(windowsPathOf(part).c_str(), toRead) == 0 || errno != EACCES || !isOwn(folder) ||
            isOwn(part))
            continue;
        return "You can't read " + part + ": it belongs to " + ownerOf(part) + ". " + ownFolderText(folder) +
               "\nOnly if those here are yours, this gives you all of them: sudo chown -R $USER " +
               forShell(folder);
    }
    return {};
}

}  // namespace

std::string ownFolderText(const std::string& store) {
    const std::string around = store.substr(0, store.rfind('/'));
    // People have other numbers on other computers: the folder may be what they have begun on one of those.
    const bool isNamed = store == around + '/' + ownerOf(homeDirectory());
    // $USER and $HOSTNAME stay outside the quoted part, so that the user's shell fills them in.
    return "Make a folder for your own backups, and let STORAGE in zar.opt name it: sudo install -d -o "
           "$USER " +
           forShell(around) + "/$USER" + (isNamed ? "-$HOSTNAME" : "");
}

std::string strangePartText(std::u16string_view store) {
    // Links come first because the advice about owners is of no use for a store with links in it.
    const std::optional<std::u16string> strange = findStrange(std::u16string(store), true);
    if (!strange) {
        const std::string part = partOfAnother(std::u16string(store));
        if (part.empty()) return closedPartText(std::u16string(store));
        return part + " belongs to " + ownerOf(part) +
               ", who could change root's backups by it. If you have put it there, give it to root. If not, "
               "move it away; 'zarc check -repair' makes a catalogue that is missing.";
    }
    return typedPathOf(*strange) +
           " is a link, a pipe or a device. Backups have none, since it would lead to other files of this "
           "computer. If you have made it, put in its place what it leads to. If not, somebody has prepared "
           "these backups: don't use them.";
}

std::string heldPartText(std::u16string_view store) {
    const std::string folder = typedPathOf(store);
    std::string first, commands;
    for (const std::string name : {"data", "key", "catalogue.db", "catalogue.db-wal"}) {
        const LinuxPath part(std::u16string(store) + u'\\' + toUtf16(name));
        const std::string held = othersHoldText(std::string(part.view()));
        if (held.empty()) continue;
        // Only the first part found is described, but the commands cover all of them.
        if (first.empty())
            first = folder + '/' + name + ' ' + held +
                    ": somebody could read there what is backed up, or change it. If these backups are "
                    "yours, type in " +
                    folder + ": ";
        // One command for the whole folder replaces those gathered so far, and no further part
        // needs a look.
        if (held.starts_with("belongs")) {
            commands = "sudo chown -R $USER .";
            break;
        }
        // For a part that has the right owner but is open to others, a private duplicate takes its
        // place. With key and catalogue.db this gives "install -m 600 key own && mv own key &&
        // install -m 600 catalogue.db own && mv own catalogue.db". The names are relative, so the
        // text tells the user in which folder to type them.
        commands += (commands.empty() ? "" : " && ") + ("install -m 600 " + name + " own && mv own " + name);
    }
    return first.empty() ? first : first + commands + "\nIf not, let -storage name a new folder.";
}

}  // namespace zar
