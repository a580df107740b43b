/*
 * Judges whether a folder can be used for backups, and words what people are told when it can't.
 * The notes in stores_ tell which folders have held backups ("at") and which disks they were on
 * ("disk"); remember() writes them, and later runs compare them with what is mounted now.
 * stateOf() joins the checks for lost, strange and missing disks into one answer. The functions
 * that return text mostly give an empty string when there is nothing to say, so callers can append
 * or test them directly.
 */
#include "programs/known_stores.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <string_view>
#include <system_error>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/text/words.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/places_of_disks.h"
#include "programs/shown_names.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "storage/containers/strange_parts.h"

namespace zar {
namespace {

// Links are followed first, because the disk that counts is the one where the files really lie,
// not the one that the typed name suggests.
std::string realPath(const std::string& folder) {
    return typedPathOf(followLinks(windowsPathOf(folder)));
}

// People name the disk, and the backups lie in a folder on it.
std::string backupsBelow(const std::string& folder) {
    // Two codes are needed: why keeps the outcome of the look at data until it is tested at the
    // end of the loop, while errors of the other calls don't matter.
    std::error_code ignored, why;
    std::string closed;
    for (const std::string& name : namesIn(folder, ignored)) {
        const std::filesystem::path below = std::filesystem::path(folder) / name;
        if (std::filesystem::exists(below / "data", why) &&
            std::filesystem::exists(below / "catalogue.db", ignored))
            return " There are some in " + below.string() + ".";
        // A folder that can't be entered may hide backups, so the last such one is named if no
        // readable one is found. lost+found is closed to ordinary users on many disks and would be
        // named for nothing.
        if (why == std::errc::permission_denied && name != "lost+found") closed = below;
    }
    return closed.empty() ? "" : " Some may be in another folder: " + unreadableText(closed);
}

// Who checks a folder that is backed up means the backups of it.
std::string ownStoreText() {
    const std::string own = typedPathOf(optGetCurrentOptions()->storage);
    return KnownStores::look(own).failed() ? ""
                                           : " Those in " + own +
                                                 " are read by 'zarc check' alone: it takes a folder that "
                                                 "holds backups.";
}

}  // namespace

// Finds whole lines only. The newline put in front lets the first line match like the others: in
// "ab\nc\n" both "ab" and "c" are found, but "b" is not. A last line without a newline at its end
// does not count.
bool hasLine(const std::string& lines, const std::string& line) {
    return ('\n' + lines).find('\n' + line + '\n') != std::string::npos;
}

// The first reason that applies is the answer, and an empty state means that the folder can be
// used. Only a missing disk leaves a choice: with StoreUse::look and backups that look() finds, it
// becomes a remark instead of a refusal.
StoreState KnownStores::stateOf(const std::string& folder, StoreUse use) const {
    if (const std::string lost = lostDiskText(folder); !lost.empty()) return {rc::notFound, lost, {}};
    if (const std::string strange = strangePartText(windowsPathOf(folder)); !strange.empty())
        return {rc::accessDenied, strange, {}};
    const std::string missing = missingDiskText(folder);
    if (missing.empty()) return {};
    // Whoever wants to change something is refused even if there are backups below the place, for
    // what is written there would vanish from sight once the disk is mounted over it.
    if (use == StoreUse::change || look(folder).failed()) return {rc::notFound, missing, {}};
    return {{}, {}, "These are other backups, which lie below the place of a disk. " + missing};
}

// Takes the disk from where folder leads, but the identity from opened, the folder that is really
// open. The outcome of change() is dropped: backups go on even if the note could not be written.
void KnownStores::remember(const std::string& folder, const std::string& opened) const {
    const HoldingDisk holder = diskHolding(realPath(folder));
    const std::string &place = holder.directory, store = StoresOfHome::identityOf(opened);
    (void)stores_.change([&](StoreFacts& facts) {
        // The notes are kept one in a line, so a place with a newline in its name would break them
        // and is not noted.
        if (holder.stays && !place.empty() && place.find('\n') == place.npos)
            facts.put({store, "disk", place, holder.volume});
        // A note marked toBeAsked stays as it is; otherwise the folder gets the identity of the
        // store that is open now.
        const StoreFact* const known = facts.find("at", folder);
        if (!known || known->store != StoresOfHome::toBeAsked) facts.put({store, "at", folder});
    });
}

// Asks two sources in turn: first placeWithoutDisk(), then the disks that remember() has noted.
// Empty means that neither of them misses a disk for this folder.
std::string KnownStores::missingDiskText(const std::string& folder) const {
    const std::string real = realPath(folder);
    const std::string place = placeWithoutDisk(real);
    if (!place.empty() && !isBelow(home_, place))  // which is there: the table is of another computer
        return "The disk for " + place + " is not mounted: " + folder +
               " would lie on another one. This mounts it: sudo mount " + forShell(place) +
               "\nIf there is none any more, remove its line from /etc/fstab.";
    const HoldingDisk holder = diskHolding(real);
    for (const StoreFact& disk : stores_.facts()) {
        const std::string& was = disk.about;
        // A disk is missed only if the folder lies below its old place and what holds the folder
        // now is mounted higher up. With a note for /mnt/usb and the folder /mnt/usb/backups, a
        // holder "/" has 1 letter against 8, so the check goes on; a holder /mnt/usb has 8 as
        // well, so something is mounted there and the note is passed over.
        if (disk.kind != "disk" || was.size() <= holder.directory.size() || !isBelow(real, was)) continue;
        if (disk.number == holder.volume) continue;   // it is there, without a mount of its own
        if (isBelow(realPath(home_), was)) continue;  // this list lay there, too, and has moved
        // The pattern has a blank on both sides of the number, so that forgetting disk 77 leaves
        // the line of disk 770 alone.
        return "The disk with the backups is missing: nothing is mounted at " + was +
               ". Connect it. If the backups have moved, and lie in " + folder +
               " without it from now on, this lets them be used: " +
               forgetCommand("/ disk " + std::to_string(disk.number) + " /d");
    }
    return {};
}

std::vector<std::string> KnownStores::all() const {
    std::vector<std::string> folders;
    for (const StoreFact& fact : stores_.facts())
        if (fact.kind == "at") folders.push_back(fact.about);
    return folders;
}

std::string KnownStores::elsewhereText(const std::string& folder) const {
    const std::vector<std::string> folders = all();
    // Only the default folder gets this hint. Who has named another one has already said where to
    // look.
    if (folder != home_ + "/storage") return {};
    if (folders.empty())
        return RunningAsAdministrator() ? "" : " Those that were made with sudo are found with sudo.";
    return " There were some in " + folders.back() + ": " + forShell("-storage=" + folders.back()) +
           " leads there, and so does a line in zar.opt: STORAGE " + folders.back();
}

std::vector<std::string> KnownStores::inUse() const {
    std::vector<std::string> folders = all();
    std::erase_if(folders, [](const std::string& folder) {
        // mayNotAnswer() is asked first, so that no file is looked for on a disk that could keep
        // the program waiting. Such a folder stays in the list unchecked.
        return !mayNotAnswer(folder) && !psFileExists(windowsPathOf(folder + "/catalogue.db"));
    });
    return folders;
}

// True only when data is there and empty and the catalogue is certainly missing. A folder without
// data makes is_empty() fail, which gives false.
bool KnownStores::isEmptied(const std::string& folder) {
    std::error_code unreadable;
    // exists() also says false when it could not find out, so the error is tested last. Otherwise
    // an unreadable folder would pass for an emptied one.
    return std::filesystem::is_empty(folder + "/data", unreadable) &&
           !std::filesystem::exists(folder + "/catalogue.db", unreadable) && !unreadable;
}

// Goes by data first: if it can't be seen, the error tells a closed folder from one that isn't
// there. If it can, the folder still counts as without backups when isEmptied() holds.
Rc KnownStores::look(const std::string& folder) {
    if (GetFileAttributesW(windowsPathOf(folder + "/data").c_str()) == INVALID_FILE_ATTRIBUTES)
        return GetLastError() == ERROR_ACCESS_DENIED ? rc::accessDenied : rc::notFound;
    return isEmptied(folder) ? rc::notFound : rc::success;
}

std::string KnownStores::failedDiskText(const std::string& folder) {
    return "The disk with the backups has failed, or was taken out: " + folder + " can't be used any more.";
}

std::string KnownStores::lostDiskText(const std::string& folder) {
    if (GetFileAttributesW(windowsPathOf(folder + "/data").c_str()) != INVALID_FILE_ATTRIBUTES) return {};
    // This reads the error of the call just above, so nothing that could set another one may come
    // between them. Errors that don't speak of a lost disk, such as a missing folder, give an
    // empty text and are left to other checks.
    switch (GetLastError()) {
        case ERROR_IO_DEVICE:
        case ERROR_NETNAME_DELETED:
            return failedDiskText(folder);
        case ERROR_NOT_READY:
            return "The disk with the backups is missing: nothing is mounted where " + folder +
                   " was. Connect it, or let -storage name another folder." + movedDiskText(folder);
        default:
            return {};
    }
}

// Swaps the old place of the disk for each place where something is mounted now, and looks for a
// catalogue there. The first one that may be this home's own is named.
std::string KnownStores::movedDiskText(const std::string& folder) {
    Machine* const machine = current<Machine>();
    std::string place = machine ? machine->mounts().missingOne(folder) : "";
    // A link may lead to a disk whose place has nothing to do with the folder's name.
    if (const auto mounts = mountsOf(folder);
        place.empty() && !mounts.empty() && isBelow(folder, mounts.front().directory))
        place = mounts.front().directory;
    const StoreFacts known = StoresOfHome(homeDirectory()).facts();
    const StoreFact* const its = known.find("at", folder);
    const std::u16string node = optGetCurrentOptions()->nodeName;
    // Other people's backups may lie in a folder of the same name. Earlier versions have noted nothing.
    const auto isOwnStore = [&](const std::string& store) {
        // Without any notes, or with one that is still to be asked, there is nothing to compare
        // with, and any store that is found is accepted.
        if (known.empty() || (its && its->store == StoresOfHome::toBeAsked)) return true;
        const std::string identity = StoresOfHome::identityOf(store);
        return known.isOwn(identity) || known.isOwn(identity, node);
    };
    for (const MountedFileSystem& mount : mountsOf("")) {
        if (mount.directory.empty() || mount.type == "autofs") continue;  // a look would mount it, or wait
        // place must be a leading part of folder, as the cut goes by its length. With place
        // /media/usb and folder /media/usb/backups, a disk mounted at /media/usb1 is searched at
        // /media/usb1/backups.
        const std::string seen = mount.directory + folder.substr(place.size());
        // Many disks have a folder "data".
        if (seen != folder && !mayNotAnswer(seen) && psFileExists(windowsPathOf(seen + "/catalogue.db")) &&
            isOwnStore(seen))
            return "\nThere are backups in " + seen +
                   ". If their disk is mounted there now, let STORAGE in zar.opt name that folder.";
    }
    return {};
}

std::string KnownStores::exposedText(const std::string& folder, const std::string& opened) {
    const std::string exposed = exposedPlaceText(opened);
    if (exposed.empty()) return {};
    return "Somebody could exchange root's backups in " + folder + ": " + exposed +
           ". Give that folder to root alone, or name another one with -storage.";
}

std::string KnownStores::readableText(const std::string& folder) {
    const std::string readers = readersText(folder);
    if (readers.empty()) return {};
    return "The disk of " + folder + " keeps no owners and rights of files: " + readers +
           " can read root's backups there. With the line 'INCLUDE.ENCRYPT /.../*' in zar.opt they are "
           "encrypted.";
}

// Three cases: a folder that can't be read, one that is known to have had backups, and one that
// never was noted. Only the last gets the hints about other folders, where the backups may be.
std::string KnownStores::whyNoneText(const std::string& folder, Rc found) const {
    if (found == rc::accessDenied) return unreadableText(folder);
    if (has(folder))
        return goneText(folder) + " Put them back, or name the folder where they are now." +
               movedDiskText(folder);
    return "There are no backups in " + folder + "." + backupsBelow(folder) + elsewhereText(folder) +
           ownStoreText();
}

std::string KnownStores::goneText(const std::string& folder) {
    return "The backups that were in " + folder +
           " are gone: somebody has moved or deleted them, or their disk is not there.";
}

std::string KnownStores::beginAnewText(const std::string& folder) const {
    return "\nIf they are gone for good, or another disk takes turns with theirs, this lets new ones "
           "begin: " +
           forgetFolderCommand(folder);
}

std::string KnownStores::forgetFolderCommand(const std::string& folder) const {
    std::string pattern;
    for (const char letter : folder) {
        if (std::string_view("\\[*^$:").find(letter) != std::string_view::npos) pattern += '\\';
        pattern += letter;
    }
    // The backslash makes the colon sed's delimiter, so the slashes of the path can stand as they
    // are. For /mnt/a this gives "\: at /mnt/a$:d", where $ ties the name to the end of the line
    // and /mnt/ab is kept.
    return forgetCommand("\\: at " + pattern + "$:d");
}

std::string KnownStores::forgetCommand(const std::string& pattern) const {
    (void)stores_.change([](StoreFacts&) {});  // an earlier version's notes stand there from now on
    return "sed -i " + forShell(pattern) + ' ' + forShell(stores_.file());
}

std::string KnownStores::sharedText(const std::string& folder) {
    constexpr std::string_view expected[] = {"lost+found",   "System Volume Information",
                                             "$RECYCLE.BIN", "server.opt",
                                             "engine",       "agent"};  // of a server
    std::error_code failed;
    if (std::filesystem::exists(folder + "/data", failed)) return {};  // they have begun
    // A folder that isn't there yet or can't be read ends the loop at once, and the text is empty:
    // there is nothing to warn of.
    for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        const std::string name = entry->path().filename();
        // Hidden files and what a disk or a server puts there by itself don't count as files of
        // people. The first other name is enough for the message.
        if (name.starts_with('.') || std::ranges::find(expected, name) != std::end(expected)) continue;
        return folder + " holds other files, too, such as '" + name +
               "'. Backups leave out all that lies there: give them a folder of their own, as " + folder +
               "/backups.";
    }
    return {};
}

std::string KnownStores::ownDiskText(const std::string& folder) {
    constexpr std::string_view places[] = {"/mnt/", "/media/", "/run/media/"};
    const auto place = std::ranges::find_if(places, [&](auto one) { return folder.starts_with(one); });
    // The sizes in places include the slash at the end, hence the 1. For /mnt/usb/b, a holder "/"
    // gives 2, less than the 5 of "/mnt/", so no disk is mounted there and the text is given. A
    // holder /mnt gives 5 and /mnt/usb gives 9, and both keep it silent.
    if (place == std::end(places) || diskHolding(realPath(folder)).directory.size() + 1 >= place->size())
        return {};
    return "No disk is mounted where " + folder +
           " is: these backups lie on the computer's own disk, and are lost with it.";
}

}  // namespace zar
