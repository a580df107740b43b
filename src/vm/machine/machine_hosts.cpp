/*
 * Opens the machine hosts for a run, lists the machines that a selection names, and closes the
 * hosts again. A MachineRun goes through vmBackupInit, vmGetVMList and vmBackupEnd in that order,
 * and options_ is set only in between. Runs share one MachineHosts, whose mutex guards the count
 * of users: the first user settles options and checks the working folder, and the last one clears
 * up. A restore gets its list from the typed names without asking a host.
 */
#include "vm/machine/machine_hosts.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/files/home.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "session/sign_on/password_file.h"
#include "settings/client_options.h"
#include "system/machine/companion_products.h"
#include "system/machine/installation.h"
#include "vm/machine/codes.h"

namespace zar {
namespace {

// Where runs keep what they know of machines. Nobody needs to be root for it.
void settleFolder(clientOptions& options) {
    if (options.vmBackDir.empty()) options.vmBackDir = windowsPathOf(homeDirectory() + "/machines");
}

// Notes there say which machines a killed run has left unfinished, and those go.
Rc checkFolder(const clientOptions& options) {
    const std::u16string place = vmWorkingFolder(options);
    (void)psCreatePrivateDir(place);  // before somebody else does
    DWORD error = 0;
    // The folder is opened first and its rights are read from the open folder, so that both
    // concern the same one.
    const FolderPtr folder = Folder::open(place + u'\\', Folder::Links::trusted, error);
    const OthersAround others = folder ? othersAround(folder->number()) : OthersAround();
    const bool isShared = others.mayEnter && others.mayExchange();
    // An open folder passes unless others may both enter it and exchange what is in it. One that
    // can't be opened passes here too, except when the error is ERROR_UNTRUSTED_MOUNT_POINT.
    if (folder ? !isShared : error != ERROR_UNTRUSTED_MOUNT_POINT) return {};
    nlPrintf(27781, typedPathOf(place));
    return rc::accessDenied;
}

// Somebody else's login is kept for each host.
void settleLogin(clientOptions& options) {
    PasswordFile* const store = current<PasswordFile>();
    if (options.vmcHost.empty() || !store) return;
    // "****" stands for no password, so the stored one is looked up.
    const bool hasPassword = !options.vmcPw.empty() && options.vmcPw != Secret("****");
    if (hasPassword && !options.vmcUser.empty()) return;
    std::u16string name = options.vmcHost;
    // The host's name is looked up in capitals, so its spelling in the options doesn't matter.
    StrUpr(name);
    StoredLogin login;
    if (store->getLogin(StoredKind::vmManager, name, login).failed() || login.userId.empty()) {
        if (!options.vmcUser.empty()) nlPrintf(9331, options.vmcHost, options.vmcUser);
        return;
    }
    if (!hasPassword) {
        if (login.password.empty()) return;
        options.vmcPw = login.password;
        // The stored password is used with the user from the options, and the difference is told.
        if (!options.vmcUser.empty() && options.vmcUser != login.userId)
            nlPrintf(9368, login.userId, options.vmcUser);
    }
    if (options.vmcUser.empty()) options.vmcUser = login.userId;
}

// Single files can be backed up through an older product, whose programs are found by PATH.
Rc findOlderProduct(const clientOptions& options, MachineTask operation) {
    if (operation != MachineTask::backup || options.vmBackupType != VmBackupType::file ||
        !testFlag(TEST_VMBACKUSEVCB))
        return {};
    const std::optional<std::u16string> place = psGetVCBInstallLocation();
    // PATH is changed only when the product is found; a failure to change it ends the start.
    if (place) return psUpdateEnv(u"PATH", *place).failed() ? rc::systemError : rc::success;
    return testFlag(TEST_VMBACKUPTEST2) ? rc::success : rc::notOffered;
}

// A host that does not answer, by who asks for more than machines that others have.
bool isMissed(const VmSelection& selection, const VmList& machines) {
    // A narrow request that was met needs no word about the other host: "web,db" with both found
    // is silent. "web*" or "vmfolder=web" could have had more machines there, and so could an
    // empty list or a name that was not found.
    if (!selection.isForAll) return false;
    const std::u16string_view text = selection.text;
    return selection.keepsAll || machines.empty() || text.find_first_of(u"*?=") != npos ||
           text.find(u"all-") != npos || std::ranges::any_of(machines, [](const auto& machine) {
               return machine->vmFinalRCInternal == rc::vmNotFound;
           });
}

}  // namespace

Rc MachineRun::vmBackupInit(std::shared_ptr<OptionSet> options, MachineTask operation) {
    Rc rc;
    const TraceScope scope("vmBackupInit", &rc);
    // Closes an earlier run of this object, so that its user isn't counted twice. It comes before
    // the lock because it takes the same mutex.
    vmBackupEnd();
    MachineHosts* const hosts = current<MachineHosts>();
    if (!hosts) return rc = rc::otherPlatform;
    const std::lock_guard lock(hosts->mutex_);
    if (hosts->users_ == 0) {
        rc = options->change([operation](clientOptions& settled) {
            if (settled.vmBackupType == VmBackupType::hyperVFull) return Rc();
            if (operation == MachineTask::restore) settled.vmBackupType = VmBackupType::fullVm;
            settleFolder(settled);
            settleLogin(settled);
            return Rc();
        });
        if (rc.ok()) rc = checkFolder(*options->read());
        if (rc.ok()) rc = findOlderProduct(*options->read(), operation);
        // options_ isn't set yet, so a later vmBackupEnd has nothing to undo.
        if (rc.failed()) return rc;
    }
    options_ = std::move(options);
    operation_ = operation;
    if (operation != MachineTask::query) hosts->atWork_.enter(vmWorkingFolder(*options_->read()));
    rc = beginHosts(*hosts);
    if (rc.ok()) {
        // Counted only after the hosts have begun, to match the one decrement in vmBackupEnd.
        ++hosts->users_;
        return rc;
    }
    // Another run may still be at work in the folder, so it is left only when nobody is counted.
    if (hosts->users_ == 0) hosts->atWork_.leave();
    options_ = nullptr;
    return rc;
}

// Machines in folders are on the list beside the others, and alone when the options say so. Where one of the
// two hosts does not answer, the other one's machines are there all the same.
Rc MachineRun::beginHosts(MachineHosts& hosts) {
    const Options options = options_->read();
    const bool onlyFolders = options->vmBackupType == VmBackupType::hyperVFull;
    FirstFailure failure;
    // The order here is also the order in which vmGetVMList asks the hosts.
    for (MachineHost* const each : {hosts.library_, hosts.folders_}) {
        if (!each || !each->isThere() || (onlyFolders && each == hosts.library_)) continue;
        const Rc rc = each->begin(*options, operation_);
        failure.note(rc);
        if (rc.ok())
            begun_.push_back(each);
        else
            unanswered_ = each;
    }
    // One host that answers is enough; the other one stays in unanswered_ until a selection shows
    // that it is missed.
    if (!begun_.empty()) return {};
    if (unanswered_)
        unanswered_->tellWhyNot();
    else if (onlyFolders)
        nlPrintf(28260);
    // Where no host was even tried, there is no failure to pass on, and rc::otherPlatform is the
    // answer.
    return failure.result().failed() ? failure.result() : Rc(rc::otherPlatform);
}

void MachineRun::endHosts() {
    for (MachineHost* const each : begun_) each->end();
    begun_.clear();
    unanswered_ = nullptr;
}

void MachineRun::vmBackupEnd() {
    // Makes a second call, or one after a failed start, do nothing.
    if (!options_) return;
    MachineHosts* const hosts = current<MachineHosts>();
    const std::lock_guard lock(hosts->mutex_);
    endHosts();
    if (--hosts->users_ == 0) {
        hosts->atWork_.leave();
        // The two folders below go before the working folder itself, since RemoveDirectoryW
        // refuses a folder that isn't empty.
        const std::u16string folder = vmWorkingFolder(*options_->read());
        // Only what is empty goes, and nobody waits for that.
        for (const std::u16string_view below : {u"\\filelevel", u"\\fullvm", u""})
            (void)RemoveDirectoryW((folder + std::u16string(below)).c_str());
    }
    options_ = nullptr;
}

Rc MachineRun::vmGetVMList(const VmSelection& selection, VmList& machines) {
    if (!options_) return rc::invalidParameter;
    const Options options = options_->read();
    if (operation_ == MachineTask::restore) return vmListOfNames(*options, selection.text, machines);
    // Nothing was asked for, which is success with an unchanged list.
    if (selection.text.empty() && !selection.keepsAll) return {};
    for (MachineHost* const each : begun_) {
        VmList its;
        if (const Rc rc = each->list(*options, its); rc.failed()) return rc;
        std::ranges::move(its, std::back_inserter(machines));
    }
    const Rc rc = selectMachines(*options, selection, machines);
    // The exchange clears unanswered_, so the host's silence is told once in a run, however many
    // lists are asked for.
    if (unanswered_ && isMissed(selection, machines)) std::exchange(unanswered_, nullptr)->tellWhyNot();
    return rc;
}

// Each word becomes one selected entry. "web.lab[node1]" gives the host address "web.lab", the
// machine name "web" and the node "node1"; without the bracket the node is "web" too.
Rc vmListOfNames(const clientOptions& options, std::u16string_view text, VmList& machines) {
    while (const auto word = StrTok(text, u" ,'\"\t")) {
        std::u16string name(*word);
        // A numeric address is replaced by its host name if one can be found, and otherwise stays
        // as typed.
        if (CharIsDigit(name.front()))
            if (const auto address = winsock::Address::parse(toUtf8(name)))
                if (std::string host; winsock::getnameinfo(*address, host) == 0) name = toUtf16(host);
        auto entry = std::make_unique<vmEntry>();
        const std::size_t bracket = name.rfind(u'[');
        if (bracket == npos) {
            entry->krvNodeName = name.substr(0, name.find(u'.'));
        } else {
            const std::u16string_view node = std::u16string_view(name).substr(bracket + 1);
            entry->krvNodeName = node.substr(0, node.rfind(u']'));
            name.resize(bracket);
        }
        // An address that stayed numeric is kept whole as the machine's name, as a cut at the
        // first dot would leave only its first number.
        const std::size_t end = !name.empty() && CharIsDigit(name.front()) ? npos : name.find(u'.');
        // A name that doesn't fit ends the work, while entries made before it stay in machines.
        if (!entry->vi.hostAddress.put(name) || !entry->vi.vmName.put(name.substr(0, end)))
            return rc::invalidParameter;
        vmSetMountPaths(*entry, options.vmBackDir, entry->vi.vmName.view());
        if (!options.vmName.empty()) {
            // A temporary entry works out the folders for the name in the options, and only the
            // full machine folder is taken from it; the file-level folders keep the typed name.
            vmEntry named;
            vmSetMountPaths(named, options.vmBackDir, options.vmName);
            entry->vmMountpointDirStringFullVm = named.vmMountpointDirStringFullVm;
        }
        entry->vmBackupType = options.vmBackupType;
        entry->vmFinalRC = rc::vmNotProcessedYet;
        entry->selected = true;
        machines.push_back(std::move(entry));
    }
    return {};
}

}  // namespace zar
