/*
 * Turns a provider's text into shell commands that copy whole devices. The constructor splits the
 * text: its first part speaks for the provider, the others for one disk each. plan() finds the
 * disk under a mount and packs set, type and mount directory into the piece's `copy` string; what
 * comes later reads them back from there with CopyName and reaches the shell through run(). Target
 * disks are locked in take() and given back by remove() or a failed take(). What take() and
 * bringBack() print waits in said_ for whyNot().
 */
#include "platform/snapshots/provider.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <sstream>
#include <utility>

#include "platform/errors.h"
#include "platform/files/debts.h"
#include "platform/machine.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/set_record.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

// Whether a mounted device is the disk: by its name or device number, or a loop device over that file.
bool isDisk(const std::string& source, const std::string& disk) {
    // Asks the cheapest first: the same file, also through links, then two block devices by
    // number, as two nodes in different places may mean one device. Only when `disk` is no block
    // device can it be the file behind a loop device.
    std::error_code error;
    if (std::filesystem::equivalent(source, disk, error)) return true;
    struct stat one, other;
    if (stat(source.c_str(), &one) != 0 || !S_ISBLK(one.st_mode)) return false;
    if (stat(disk.c_str(), &other) == 0 && S_ISBLK(other.st_mode)) return one.st_rdev == other.st_rdev;
    return std::filesystem::equivalent(fileOfLoop(entryOfDevice(one.st_rdev)), disk, error);
}

// Whether the kernel has this file about a device: others shall not wait for a shell.
bool hasFile(const std::string& device, const std::string& name) {
    struct stat facts;
    return stat(device.c_str(), &facts) == 0 &&
           access((entryOfDevice(facts.st_rdev) + '/' + name).c_str(), F_OK) == 0;
}

// A copy is called "ID-NUMBER TYPE DIRECTORY": by its set, its number there, the file system's type
// and where that was mounted.
struct CopyName {
    // Only the first two spaces part the fields, so the directory may have spaces itself: "ab-2
    // ext4 /srv/my data" has afterId 5 and afterType 10, which gives "ab-2", "ext4" and "/srv/my
    // data". An empty directory stands for "/".
    explicit CopyName(const std::string& copy) {
        const std::size_t afterId = copy.find(' ') + 1, afterType = copy.find(' ', afterId) + 1;
        id = copy.substr(0, afterId - 1);
        type = copy.substr(afterId, afterType - afterId - 1);
        directory = copy.substr(afterType);
    }
    // Cuts at the last dash, as the set's id may have dashes of its own: "a-b-2" is number 2 of
    // set "a-b".
    std::string set() const { return id.substr(0, id.rfind('-')); }

    std::string id, type, directory;
};

std::string mountOf(const SnapshotPiece& piece) {
    return CopyName(piece.copy).directory;
}

// The kind of debt that bringBack() begins and tellOfHalfReverts() looks for: both must use the
// same word.
constexpr std::string_view halfReverted = "reverting";

}  // namespace

ProviderMaker::ProviderMaker(std::string_view text) : parts_(readText(text, {"disk"})) {
    name_ = parts_.front().get("provider");
}

const std::vector<TextPart>& ProviderMaker::disks() {
    if (listed_) return disks_;
    // Set before the command runs, so that a `list` that fails is not asked again by this object;
    // the disks from the text remain.
    listed_ = true;
    disks_.assign(parts_.begin() + 1, parts_.end());
    std::string output;
    const std::string_view list = parts_.front().get("list");
    if (!list.empty() && runCommand({.line = list, .variables = {}}, output) == 0) {
        const std::vector<TextPart> found = readText(output, {"disk"});
        disks_.insert(disks_.end(), found.begin() + 1, found.end());
    }
    return disks_;
}

std::vector<SnapshotPiece> ProviderMaker::plan(const MountedFileSystem& mount, const Wanted& wanted) {
    // Only what is mounted from a path can be a device.
    if (!mount.source.starts_with('/') || mount.readOnly) return {};
    const std::string& needs = parts_.front().get("needs");
    // Comes before disks(), which may run the `list` command.
    if (!needs.empty() && !hasFile(mount.source, needs)) return {};
    for (const TextPart& disk : disks()) {
        const std::string& name = disk.get("disk");
        if (!isDisk(mount.source, name)) continue;
        const bool inside = isBelow(wanted.directory, mount.directory);
        // One piece at most, for the first disk that fits. A wanted folder inside the mount
        // becomes the piece's part; otherwise the mount's own root does. bringBack() refuses a
        // piece whose part is not empty. The third field keeps the disk's name as the provider
        // writes it, since targetsOf() looks for exactly that.
        return {{name_, mount.source, name,
                 wanted.id + "-" + std::to_string(wanted.number) + " " + mount.type + " " + mount.directory,
                 inside ? pathInside(mount, wanted.directory) : mount.root,
                 inside ? wanted.directory : mount.directory}};
    }
    return {};
}

std::string_view ProviderMaker::commandFor(std::string_view word) const {
    for (const TextPart& part : parts_)  // what stands below one disk holds for all
        if (const std::string_view command = part.get(word); !command.empty()) return command;
    return {};
}

DWORD ProviderMaker::run(std::string_view word, const SnapshotPiece& piece, const std::string& at,
                         std::string* output) {
    const std::string_view command = commandFor(word);
    // Optional commands end here: deviceOf() makes an empty name of this error, and stateOf() a
    // whole copy.
    if (command.empty()) return ERROR_NOT_SUPPORTED;
    const CopyName copy(piece.copy);
    std::string printed;
    // Only `back` runs under the lock of changes; the other commands get an empty lock name.
    const DWORD error = runCommand({.line = command,
                                    .variables = {{"DISK", piece.of},
                                                  {"ID", copy.id},
                                                  {"TARGET", targetsOf(piece).diskOf(copy.id)},
                                                  {"TYPE", copy.type},
                                                  {"ROOT", copy.directory.empty() ? "/" : copy.directory},
                                                  {"AT", at}},
                                    .lock = word == "back" ? lockOfChanges() : ""},
                                   printed);
    // Handed over after a failure, too: then it holds the reason that whyNot() tells.
    if (output) *output = std::move(printed);
    return error;
}

TargetDisks ProviderMaker::targetsOf(const SnapshotPiece& piece) {
    // Compares names as text, not with isDisk(), since plan() and storedOn() have put the
    // provider's own name into the piece. A disk that is no longer listed falls back to the
    // targets in the provider's first part.
    const auto its =
        std::ranges::find_if(disks(), [&](const TextPart& disk) { return disk.get("disk") == piece.of; });
    return TargetDisks((its == disks().end() ? parts_.front() : *its).all("target"));
}

bool ProviderMaker::hasRoom(const SnapshotPiece& piece, const std::string& withoutSet) {
    const TargetDisks targets = targetsOf(piece);
    // A provider without target disks has nothing to count here, so its answer is yes.
    return targets.empty() || targets.haveFree(piece.of, withoutSet);
}

DWORD ProviderMaker::take(const SnapshotPiece& piece) {
    const TargetDisks targets = targetsOf(piece);
    const std::string copy = CopyName(piece.copy).id;
    if (!targets.empty())
        if (const DWORD error = targets.lock(copy, piece.of)) return error;
    const DWORD error = run("take", piece, {}, &said_);
    if (error) targets.giveBack(copy);
    return error;
}

std::string ProviderMaker::whyNot(DWORD error) {
    std::string words;
    // Takes the words out, so that a later error is not explained by them. Reading word by word
    // makes one line of many: "no\n  space\n" becomes "no space". Without words, the error number
    // has to explain itself.
    std::istringstream said(std::exchange(said_, {}));
    for (std::string word; said >> word;) words += (words.empty() ? "" : " ") + word;
    return words.empty() ? SnapshotMaker::whyNot(error) : words;
}

// Its first word is a part of names in the commands.
bool ProviderMaker::mayBeCopy(std::string_view copy) const {
    // Looks only at the id, up to the first space; type and directory are not checked.
    return isNumberInSet(copy.substr(0, copy.find(' ')), '-');
}

// A full disk has no room for a record, and can be copied all the same: then only this machine knows the
// copy.
DWORD ProviderMaker::begin(const SetRecord& record) {
    if (!record.keep) return 0;
    // Several pieces may come from one mount, which needs the record once.
    std::set<std::string> disks;
    for (const SnapshotPiece& piece : record.pieces())
        if (piece.maker == name_) disks.insert(mountOf(piece));
    for (const std::string& disk : disks) static_cast<void>(noteOnDisk(disk, record));
    return 0;
}

DWORD ProviderMaker::remove(const SnapshotPiece& piece) {
    // The copy goes first: if its command fails, the target stays taken and the record on the disk
    // still names the copy, so that it can be removed later.
    if (const DWORD error = run("remove", piece, {})) return error;
    const CopyName copy(piece.copy);
    targetsOf(piece).giveBack(copy.id);
    static_cast<void>(forgetOnDisk(copy.directory, copy.set()));
    return 0;
}

// Another machine may know the disk by another name.
std::vector<SetRecord> ProviderMaker::storedOn(const MountedFileSystem& mount) {
    std::vector<SetRecord> found = notedOn(mount, name_);
    // Does two things in one pass: pieces of this mount get the device and disk names that hold
    // now, and a record is dropped if this provider has no disk for the mount. Pieces of other
    // makers or mounts stay as they were noted.
    std::erase_if(found, [&](SetRecord& record) {
        for (VolumeRecord& volume : record.volumes)
            for (SnapshotPiece& piece : volume.pieces) {
                if (piece.maker != name_ || mountOf(piece) != mount.directory) continue;
                const auto its = std::ranges::find_if(
                    disks(), [&](const TextPart& disk) { return isDisk(mount.source, disk.get("disk")); });
                if (its == disks().end()) return true;
                piece.device = mount.source;
                piece.of = its->get("disk");
            }
        return false;
    });
    return found;
}

DWORD ProviderMaker::place(const SnapshotPiece& piece, const std::string& at) {
    if (const DWORD error = run("place", piece, at)) return error;
    // The command can mount only the whole copy. If just a folder of it was wanted, that one is
    // then mounted over it at the same place.
    return piece.part.empty() ? 0 : mountLive(at + piece.part, at);
}

void tellOfHalfReverts() {
    payDebts(halfReverted, [](const std::string& directory) {
        noticeOnce("A restore of " + (directory.empty() ? "/" : directory) +
                   " to an earlier version was killed, and the disk may have only a part of it. Restore that "
                   "version again, with -instantrestore, before anybody works there.");
        return true;
    });
}

DWORD ProviderMaker::bringBack(const SnapshotPiece& piece) {
    // Other folders of the disk would go back, too.
    if (!piece.part.empty() || commandFor("back").empty()) return ERROR_NOT_SUPPORTED;
    // Looks for the disk anew among the mounts, and takes the device noted in the piece only if
    // none of them is on it.
    const std::vector<MountedFileSystem> mounts = mountsOf("");
    const auto its = std::ranges::find_if(mounts, [&](const MountedFileSystem& mount) {
        return mount.source.starts_with('/') && isDisk(mount.source, piece.of);
    });
    return whileUnmounted(its == mounts.end() ? piece.device : its->source,  // names change
                          [&] {
                              Debt debt;  // whoever kills this may kill that, too
                              // Must stand before the command starts: a process killed in between
                              // leaves the debt behind, and tellOfHalfReverts() finds it. If it
                              // cannot be noted, the disk is not touched.
                              if (const DWORD error = debt.begin(halfReverted, mountOf(piece))) return error;
                              const DWORD error = run("back", piece, {}, &said_);
                              debt.end();
                              return error;
                          });
}

std::string ProviderMaker::deviceOf(const SnapshotPiece& piece) {
    std::string output;
    if (run("device", piece, {}, &output) != 0) return {};
    // Only the first line counts; without a line break, find() gives npos and substr() takes all.
    return output.substr(0, output.find('\n'));
}

CopyState ProviderMaker::stateOf(const SnapshotPiece& piece) {
    std::string output;
    // No command, or one that fails, says nothing against the copy, so it counts as whole, as does
    // any word but the two below.
    if (run("state", piece, {}, &output) != 0) return CopyState::whole;
    // Cuts at the line break, so that "copying\n" compares equal; min() keeps the length if there
    // is none.
    output.resize(std::min(output.find('\n'), output.size()));
    return output == "copying" ? CopyState::stillMade : output == "gone" ? CopyState::gone : CopyState::whole;
}

}  // namespace zar
