/*
 * Keeps a machine that is being made findable for whoever comes after a kill. begin makes and
 * locks a note named by the machine's UUID, complete adds a .whole file with the final identity
 * and puts the machine in its place, and end takes the notes away. removeLeft goes through the
 * notes that are left: a machine with a noted identity goes through the same takePlace, one
 * without is destroyed. So the .whole file divides machines to finish from machines to remove, and
 * it is written before the old machine is touched.
 */
#include "vm/machine/unfinished_machine.h"

#include <algorithm>
#include <ctime>
#include <optional>
#include <sstream>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/paths/file_removal.h"
#include "vm/machine/disk_removal.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/host_notes.h"

namespace zar {
namespace {

constexpr std::u16string_view folder = u"\\unfinished", whole = u".whole", missed = u".missed";

// A line each, and then one for each disk, each state, each definition, each address, "kept" and "starts".
std::string textOf(const MachineIdentity& identity) {
    // The first three lines have no word in front, so they are written even when they are empty:
    // with no replaced machine the third line is blank, and readIdentity still finds the words
    // from the fourth on.
    std::string text = identity.name + '\n' + identity.uuid + '\n' + identity.replaced + '\n';
    for (const std::string& disk : identity.disks) text += "disk " + disk + '\n';
    for (const std::string& state : identity.before) text += "before " + state + '\n';
    // This word stands for identity.kept, while the word kept below stands for keepsReplaced.
    for (const std::string& disk : identity.kept) text += "goes-on " + disk + '\n';
    for (const auto& [key, address] : identity.addresses)
        text += "card " + std::to_string(key) + ' ' + address + '\n';
    if (identity.keepsReplaced) text += "kept\n";
    if (identity.startsWithComputer) text += "starts\n";
    return text;
}
std::optional<MachineIdentity> readIdentity(const std::u16string& file) {
    FileView view;
    // A missing file and one that can't be read look alike here; removeLeft tells them apart with
    // isMissing before it destroys anything.
    if (!psFileExists(file) || psFileMap(view, file).failed()) return std::nullopt;
    std::istringstream text(std::string(view.bytes().begin(), view.bytes().end()));
    MachineIdentity identity;
    std::getline(text, identity.name);
    std::getline(text, identity.uuid);
    std::getline(text, identity.replaced);
    for (std::string word; text >> word;) {
        if (word == "disk") {
            // ignore drops the one space after the word and getline takes the rest, so a path with
            // spaces stays whole: "disk C:\a b.vhdx" gives "C:\a b.vhdx".
            std::getline(text.ignore(), identity.disks.emplace_back());
        } else if (word == "before") {
            std::getline(text.ignore(), identity.before.emplace_back());
        } else if (word == "goes-on") {
            std::getline(text.ignore(), identity.kept.emplace_back());
        } else if (word == "card") {
            auto& [key, address] = identity.addresses.emplace_back();
            text >> key >> address;
        } else {
            identity.keepsReplaced |= word == "kept";
            identity.startsWithComputer |= word == "starts";
        }
    }
    return identity;
}

bool isMissing(const std::u16string& file) {
    DWORD error = 0;
    uc_GetFileAttributes(file, error);
    return error == ERROR_FILE_NOT_FOUND;
}

// Who makes a machine holds its note, and takes it away when that is whole. The look at the folder may be
// older than that: what is opened by its name must not be made for it.
bool isLeft(const std::u16string& file, FileHandle& note) {
    // FILE_SHARE_DELETE is needed because removeLeft removes the note while this handle is still
    // open.
    constexpr DWORD everybody = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
    OVERLAPPED begin;
    BY_HANDLE_FILE_INFORMATION about{};
    return psFileOpen(note, file, GENERIC_READ | GENERIC_WRITE, everybody, OPEN_EXISTING).ok() &&
           LockFileEx(note.get(), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &begin) &&
           GetFileInformationByHandle(note.get(), &about) && about.nNumberOfLinks > 0;
}

void removeNotes(const std::u16string& file) {
    (void)psFileRemove(file);
    // The note itself has gone first. After a kill in between, a lone .whole is just swept up by
    // removeLeft; the other way round, a note without its .whole would get a finished machine
    // destroyed.
    for (const std::u16string_view ending : {whole, missed})
        (void)psFileRemove(file + std::u16string(ending));
}

Reference find(const std::u16string& uuid) {
    Reference vm = nullptr;
    return !uuid.empty() && visdk()->visdkFindVmByUuid(vimP(), uuid, vm, false).ok() ? vm : nullptr;
}

// libvirt may still be making it for somebody who was killed: so for a minute after it was first missed.
bool mayStillCome(const std::u16string& note) {
    constexpr std::int64_t patience = 60;
    const std::int64_t now = std::time(nullptr);
    const std::u16string file = note + std::u16string(missed);
    FileView view;
    std::int64_t since = 0;
    // On the first miss the time is written down and the wait begins. If it can't be written there
    // is no wait, since without a beginning it would have no end.
    if (!psFileExists(file) || psFileMap(view, file).failed())
        return replaceFile(file, std::to_string(now)).ok();
    std::istringstream(std::string(view.bytes().begin(), view.bytes().end())) >> since;
    // First missed at 1000, the machine is waited for up to 1059 and given up at 1060. A clock set
    // back to before since ends the wait too, which could otherwise last as long as the clock was
    // moved.
    return now >= since && now - since < patience;
}

// The same machine may be there twice when somebody was killed between its two UUIDs.
Rc shareDisks(Reference one, Reference other, bool& share) {
    std::vector<VmDiskDevice> ours, theirs;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), one, ours, nullptr); rc.failed())
        return rc;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), other, theirs, nullptr); rc.failed())
        return rc;
    share =
        std::ranges::find_first_of(ours, theirs, {}, &VmDiskDevice::path, &VmDiskDevice::path) != ours.end();
    return {};
}

// Since its restore began. A disk that is gone went with a removal that was interrupted.
Rc checkUnused(Reference old, const MachineIdentity& identity) {
    std::int32_t power = host::powerState::unknown;
    if (const Rc rc = visdk()->visdkGetVmPowerStateProp(vimP(), old, power); rc.failed()) return rc;
    std::vector<std::string> states;
    if (const Rc rc = diskStates(old, states); rc.failed()) return rc;
    // A state is a time and a path in one text, so a disk written since then has a text that is
    // not among the noted ones, and the machine counts as busy.
    const bool isAsBefore = std::ranges::all_of(states, [&](const std::string& state) {
        return std::ranges::find(identity.before, state) != identity.before.end();
    });
    return power == host::powerState::off && isAsBefore ? rc::success : rc::machineBusy;
}

Rc takePlace(Reference vm, const MachineIdentity& identity) {
    if (const Reference old = find(toUtf16(identity.replaced)); old && old != vm) {
        bool isSame = false;
        if (const Rc rc = shareDisks(old, vm, isSame); rc.failed()) return rc;
        // Also checked when the old machine is to be kept, so the new one doesn't take over from a
        // machine that was used meanwhile.
        if (!isSame)
            if (const Rc rc = checkUnused(old, identity); rc.failed()) return rc;
        // Comes before the new name and UUID are set. After a kill in here the .whole file is
        // still there, and removeLeft runs takePlace again, which then finds the old machine gone
        // or with fewer disks.
        if (!isSame && !identity.keepsReplaced)
            if (const Rc rc = destroyWith(old, identity.disks); rc.failed()) return rc;
    }
    host::ObjectStore store;
    host::VirtualMachineConfigSpec last;
    // The order points to texts in identity and to objects in store, so both have to live until
    // visdkReconfigVM returns.
    last.name = &identity.name;
    last.uuid = &identity.uuid;
    for (const auto& [key, address] : identity.addresses) {
        auto* const card = store.make<host::VirtualVmxnet3>();
        card->key = key;
        card->macAddress = &address;
        last.deviceChange.emplace_back(store.make<host::VirtualDeviceConfigSpec>())->device = card;
    }
    const auto note = [&](const char* key, const std::string& value) {
        auto* const setting = last.extraConfig.emplace_back(store.make<host::OptionValue>());
        setting->key = key;
        setting->value = store.text(value);
    };
    if (identity.startsWithComputer) note(host::startsWithComputer, "yes");
    for (const std::string& disk : identity.kept) note(host::keptDisk, disk);
    return visdk()->visdkReconfigVM(vimP(), vm, last);
}

}  // namespace

Rc diskStates(Reference vm, std::vector<std::string>& states) {
    std::vector<VmDiskDevice> disks;
    const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, disks, nullptr);
    for (const VmDiskDevice& disk : disks)
        if (!disk.writtenAt.empty()) states.push_back(disk.writtenAt + ' ' + disk.path);
    return rc;
}

Rc UnfinishedMachine::begin(const clientOptions& options, std::u16string_view uuid) {
    const std::u16string place = options.vmBackDir + std::u16string(folder);
    if (const Rc rc = psFileCreateDir(place); rc.failed()) return rc;
    uuid_ = uuid;
    file_ = place + u'\\' + uuid_;
    do {  // somebody who clears up may just take it away
        // A lock on a file that was removed keeps nobody out, since the next one makes a new file
        // of that name. So the lock counts only while the open file is still the one at file_;
        // otherwise all starts again.
        lock_.close();
        if (const Rc rc = lock_.open(file_); rc.failed()) return rc;
        if (const Rc rc = lock_.lock(psLockFile::Wait::tenSeconds); rc.failed()) return rc;
    } while (!lock_.isAt(file_));
    return {};
}

Rc UnfinishedMachine::complete(const MachineIdentity& identity) {
    const Rc noted = replaceFile(file_ + std::u16string(whole), textOf(identity));
    // A full disk: then a kill right now would cost it, and nothing else.
    if (noted.failed()) (void)psFileRemove(file_);
    const Reference vm = find(uuid_);
    return vm ? takePlace(vm, identity) : rc::machineMissing;
}

// When the host did not answer any more, it may still be there: then the next one who looks takes it away.
UnfinishedMachine::~UnfinishedMachine() {
    if (file_.empty()) return;
    Reference vm = nullptr;
    if (visdk()->visdkFindVmByUuid(vimP(), uuid_, vm, false) == rc::machineMissing)
        end();
    else
        (void)psFileRemove(file_ + std::u16string(whole));
}

void UnfinishedMachine::end() {
    if (file_.empty()) return;
    removeNotes(file_);
    lock_.close();
    file_.clear();
}

void UnfinishedMachine::removeLeft(const clientOptions& options) {
    const std::u16string place = options.vmBackDir + std::u16string(folder);
    if (!psFileExists(place)) return;
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW((place + u"\\*").c_str(), &found);
    if (search == INVALID_HANDLE_VALUE) return;
    do {
        const std::u16string name = found.cFileName, file = place + u'\\' + name;
        if (name == u"." || name == u"..") continue;
        if (name.ends_with(whole) || name.ends_with(missed)) {
            // Without its ending the name is that of the note: x.whole belongs to x and goes when
            // x is gone. As long as x exists, its own turn in this loop deals with both.
            if (!psFileExists(file.substr(0, file.rfind(u'.')))) (void)psFileRemove(file);
            continue;
        }
        FileHandle note;
        if (!isLeft(file, note)) continue;
        if (const Reference vm = find(name)) {
            const std::u16string noted = file + std::u16string(whole);
            const std::optional<MachineIdentity> identity = readIdentity(noted);
            if (!identity && !isMissing(noted)) continue;  // it is whole, and the note can't be read now
            // No identity means here that there was no .whole file: the making broke off, so the
            // machine goes.
            const Rc rc = identity ? takePlace(vm, *identity) : visdk()->visdkDestroy(vimP(), vm);
            const bool staysBeside = identity && rc == rc::machineBusy;
            // On other failures the notes stay, and the next call tries again.
            if (rc.failed() && !staysBeside) continue;
            if (staysBeside && identity->keepsReplaced)
                (void)visdk()->visdkDestroy(vimP(), vm);  // it has never run
            else if (staysBeside)
                nlPrintf(24462, identity->name, oldIsInUse);
        } else if (mayStillCome(file)) {
            continue;
        }
        removeNotes(file);
    } while (FindNextFileW(search, &found));
    // An open search holds the folder, so it is closed before the folder is removed.
    // RemoveDirectoryW fails on a folder that still has notes in it, which is why its result
    // doesn't matter.
    FindClose(search);
    (void)RemoveDirectoryW(place.c_str());
}

}  // namespace zar
