/*
 * Backs up one virtual machine from start to end. run() checks the name, logs in to the host,
 * meets the server and sets up protection of applications; backUp() then takes a snapshot and
 * chooses the disks, and attempt() sends configuration and disks as one group that is committed or
 * rolled back. The steps hand on a result code, and the first failure skips the later ones but not
 * the closing reports and cleanup. The mover calls back into the same object for messages,
 * progress and the configuration document, so these callbacks share its fields with the steps.
 */
#include "vm/backup/machine_backup.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "backup/codes.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "options/statements/statement_matching.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/backup/backup_chain.h"
#include "vm/backup/disk_sending.h"
#include "vm/backup/domain_controller.h"
#include "vm/backup/guest_applications.h"
#include "vm/backup/machine_snapshot.h"
#include "vm/backup/side_objects.h"
#include "vm/machine/capture.h"
#include "vm/machine/descriptor.h"
#include "vm/model/machine_folder.h"
#include "vm/model/task_status.h"
#include "vm/mover/job_services.h"
#include "vm/mover/run_summary.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/object_names.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

// Serves a single backup: vmVddkBackupVM makes one, calls run() once and lets it go.
class MachineBackup final : VmBackupHost {
public:
    // The members are initialised in the order of their declaration, so backup_ gets a reference
    // to this object before folder_ and snapshot_ exist. The request is held by reference and must
    // outlive the object.
    explicit MachineBackup(const MachineToSave& request)
        : request_(request),
          machine_(request.machine),
          options_(request.session->options()),
          backup_(request.session, *this),
          folder_(options_->vmBackDir, machine_.vmName.view(), machine_.uuid.view()),
          snapshot_(machine_, *options_, request.utility,
                    request.jqt ? toUtf8(request.jqt->snapshot) : std::string()) {
        // This copy can change when the backup has to become a full one; request_.operation stays
        // what was asked for.
        backup_.operation = request.operation;
        backup_.takesOverName = request.takesOverName;
        backup_.vmName = machine_.vmName.view();
        backup_.groupMgmtClass = request.mgmtClass;
        backup_.fsName = request.fsName.empty() ? vmFileSpaceOf(backup_.vmName) : request.fsName;
    }
    ~MachineBackup() override {
        // The folder goes only if backup_.turn was taken, and it stays when the test flag wants
        // the local files kept.
        if (!testFlag(TEST_VMBACKUP_SAVE_LOCAL) && backup_.turn.isTaken()) (void)folder_.remove();
        (void)backup_.api.endSession();
    }

    Rc run() {
        const BackupSummary summary(backup_);
        Rc rc = checkName();
        if (rc.ok()) rc = logIn();
        // Refused before the server is asked for anything, unless the options allow templates.
        if (rc.ok() && machine_.isTemplate && !options_->vmEnableTemplateBackups)
            rc = tell(VmMessageKind::warning, 2045, rc::vmBackupFailed, backup_.vmName);
        if (rc.ok()) {
            // Comes before vmMeetServer, which gets backup_ with the machine's description already
            // in it.
            describe();
            rc = vmMeetServer(backup_, request_.fsName.empty() ? u"KRVVM" : u"VCDVM", filespace_);
        }
        // A preview ends here: no snapshot is taken, and neither the closing summary nor stats and
        // outcome are filled.
        if (rc.ok() && vmIsPreview(*options_)) return vmOnlyLook(backup_);
        if (rc.ok()) {
            // A new filespace holds no earlier backup to build on, and a template is sent whole in
            // any case.
            if (filespace_.isNew || machine_.isTemplate) vmBecomeFull(backup_);
            rc = takeJqtWhole();
            if (rc.ok()) rc = protectApplications();
            const Rc told = summary.tellBegin(applications_             ? u"KRV VSS"
                                              : request_.fsName.empty() ? u"VMware"
                                                                        : u"VMware vCloud",
                                              applications_ ? applications_->GetAppProtectionText() : u"n/a");
            // The beginning is announced even if protecting the applications failed. The result of
            // that announcement counts only if nothing went wrong before it.
            if (rc.ok()) rc = told;
            (void)backup_.api.updateFilespace(backup_.fsName, {.backupStart = true});  // a note for people
        }
        if (rc.ok()) {
            bool isUnchanged = false;
            // An unchanged template skips the snapshot and the sending, and still counts as a
            // success.
            if (machine_.isTemplate) rc = lookAtTemplate(isUnchanged);
            if (rc.ok() && !isUnchanged) rc = backUpAsItIs();
        }
        (void)task_.setVSphereTaskState(rc.ok() ? host::taskState::success : host::taskState::error);
        if (rc == rc::noMountPoint) (void)tell(VmMessageKind::warning, 1004, rc, backup_.vmName);
        if (rc == rc::abortedByUser) (void)task_.cancelVSphereTask();
        summary.tellEnd(rc, noted_);
        if (request_.stats) *request_.stats = backup_.stats;
        // Filled after failures as well, so that the caller finds the code and whatever was
        // counted until then.
        if (request_.outcome)
            *request_.outcome = {rc, backup_.snapshot.ll(), sent_.capacity, sent_.bytes,
                                 infoTypeOf(backup_.operation) == VmInfoBackupType::ifFull};
        return rc;
    }

private:
    // One that is off can be started at any moment: then its backup begins anew, as it runs.
    Rc backUpAsItIs() {
        // One try and up to five more, so at most six. Any result other than machineBusy ends the
        // loop.
        Rc rc = backUp();
        for (int tries = 5; rc == rc::machineBusy && tries > 0; --tries) rc = backUp();
        if (rc != rc::machineBusy) return rc;
        return tell(VmMessageKind::information, 9385, rc::snapshotLater, backup_.vmName,
                    visdk()->visdkGetLastSOAPError());
    }

    // Once the snapshot and the sending are over, applications are completed and the disks closed
    // on failure as well as on success. Completion has to be noted first, because Complete() is
    // told whether the backup is good.
    Rc backUp() {
        Rc rc = takeSnapshot();
        const bool isTaken = rc.ok();
        if (rc.ok()) rc = chooseDisks();
        // attempt() opens a new group and resets info_ and sent_, so running it again does not
        // count the same disks twice.
        if (rc.ok()) rc = VmDespiteLostChunks(backup_, [this] { return attempt(); });
        if (rc == rc::datastoreFull)
            rc = tell(VmMessageKind::error, 24485, rc::vmBackupFailed, backup_.vmName);
        if (rc.ok()) rc = noteCompletion();
        if (applications_) completeApplications(rc.ok());
        // A snapshot that came with the request is kept by the host, so this message is left out
        // for it.
        if (isTaken && !(request_.jqt && !request_.jqt->snapshot.empty()))
            (void)tell(VmMessageKind::information, 2081, rc, backup_.vmName);
        (void)snapshot_.vmVddkFullVMCloseVMDKs();
        return rc;
    }

    // --- VmBackupHost ---

    Rc vmBackupPostMessage(VmMessageKind kind, const std::u16string& text) override {
        (void)task_.vmAddVSphereTaskEventMsg(static_cast<TaskMessage>(kind), text);
        // The text has also gone to the host's task, but only the result from the caller's side
        // counts.
        return request_.news.text(kind, text);
    }
    // Who looks at the host sees which disk is on its way.
    Rc objectBegins(const fileSpec_t& object, std::uint64_t size) override {
        // Kept for the percentage that objectGoesOn shows; the count of bytes starts at zero for
        // each object.
        onItsWay_ = toUtf8(object.ll.str());
        ofIt_ = {0, size};
        return {};
    }
    Rc objectGoesOn(std::uint64_t bytes, double seconds) override {
        const auto now = std::chrono::steady_clock::now();
        // Asks the host about a cancel at most once a second, since this is called again and again
        // while data flows. A failure returned from here tells the mover to stop.
        if (now - asked_ >= std::chrono::seconds(1)) {
            asked_ = now;
            if (const Rc rc = isStillWanted(); rc.failed()) return rc;
        }
        ofIt_.first += bytes;
        // An object of unknown or zero size gets no percentage, which also avoids a division by
        // zero. With 300 of 1200 bytes gone the task shows 25 %.
        if (task_.refreshTimer().popped() && ofIt_.second != 0)
            (void)task_.setVSphereTaskDescription(
                formatNarrow("%s: %d %%", onItsWay_, ofIt_.first * 100 / ofIt_.second));
        return request_.news.progress(bytes, seconds);
    }
    // From which the machine can be made anew.
    Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) override {
        visdkVmDeviceOptions options;
        options.jqtVm = request_.jqt;
        // Also fills lowestAddress_, which markComplete() later passes on with the completion.
        if (Rc rc = visdkQueryVmForDeviceOptions(vimP(), machine_.vmMoRefP, options, &lowestAddress_);
            rc.failed())
            return rc;
        options.datacenterName = toUtf8(machine_.datacenter.view());
        options.hostName = toUtf8(machine_.hostSystem.view());
        // For a handed-over machine the product's own places replace those of the host, since a
        // copy may stand elsewhere.
        if (const JqtMachine* const jqt = request_.jqt) {
            options.resourcePoolPath = toUtf8(jqt->resourcePoolPath);
            options.vAppPath = toUtf8(jqt->vAppPath);
            options.folderPath = toUtf8(jqt->folderPath);
            options.datacenterName = toUtf8(jqt->datacenter);
            options.hostName = toUtf8(jqt->host);
        }
        // Goes through the disks of the machine's configuration and finds for each the disk of the
        // snapshot with the same label. The size and the exclusion come from the snapshot, so the
        // document fits the data that is sent.
        options.devices.eachDisk([&](visdkVirtualDevice& device) {
            bool isRead = false;
            for (const SnapshotDisk& disk : snapshot_.disks()) {
                if (device.label() != toUtf8(diskName(disk.number))) continue;
                isRead = true;
                // Zero for a disk that is sent; otherwise the bits that say why it was left out.
                device.diskStatus = disk.excluded;
                // Of the snapshot: the machine may have ended since, or its disk have grown.
                auto* const described = host::as<host::VirtualDisk>(device.device);
                const auto size = static_cast<std::int64_t>(disk.reader->size());
                // Without a size from the reader the capacity given by the host stays as it is.
                if (!described || size == 0) continue;
                // A disk of 1,073,741,824 bytes becomes 1,048,576 KB.
                described->capacityInKB = size / 1024;
                described->capacityInBytes = options.devices.store.keep(size);
            }
            // The device stays in the document, though no data of it is in the backup.
            if (!isRead) (void)tell(VmMessageKind::warning, 26820, {}, device.label(), backup_.vmName);
        });
        // A later backup of a template compares this with the host's value to see whether anything
        // has changed.
        backup_.machine.changeVersion = toUtf16(options.changeVersion);
        std::string text;
        const Rc rc = zar::ovfPutConfiguration(options, text);
        document.assign(text.begin(), text.end());
        if (testFlag(TEST_VMBACKUP_SAVE_LOCAL) && folder_.make().ok())
            (void)writeWholeFile(folder_.below(machineFileName(backup_.vmName) + u".ovf"), {document});
        return rc;
    }
    Rc VmSendNvram(vmBackupData_t& backup, std::uint64_t& size) override {
        return zar::VmSendNvram(backup, toUtf8(machine_.pathName.view()), folder_.path(), size);
    }

    // Somebody may have cancelled it with the host's own tools.
    Rc isStillWanted() {
        // Only a real cancel stops the backup. If the question itself fails, the work goes on.
        const Rc asked = task_.checkForVSphereTaskCancel();
        return task_.isCancelled() ? asked : Rc();
    }

    // --- The steps ---

    Rc checkName() {
        // An empty name returns its code without a message; forbidden characters are told together
        // with the list of them.
        if (backup_.vmName.empty()) return rc::nameMissing;
        if (backup_.vmName.find_first_of(notInMachineNames) == std::u16string::npos) return rc::success;
        return tell(VmMessageKind::error, 9117, rc::vmBackupFailed, backup_.vmName, notInMachineNames);
    }

    // The host's service may have begun anew since the last machine.
    Rc logIn() {
        const Rc rc = visdk()->visdkLogin(vimP(), options_->vmcUser, options_->vmcPw);
        return rc.ok() ? rc
                       : tell(VmMessageKind::error, 24453, rc, toUtf16(visdk()->visdkGetLastSOAPError()));
    }

    // Nobody writes to a template: it is sent whole, and once for each state of its settings.
    Rc lookAtTemplate(bool& isUnchanged) {
        // Decides whether the last backup of the template still holds. It does only if an
        // incremental was asked for, no joint outcome is wanted, the filespace is not new and the
        // change version is known and equal.
        visdkVmDeviceOptions options;
        if (Rc rc = visdkQueryVmForDeviceOptions(vimP(), machine_.vmMoRefP, options, nullptr); rc.failed())
            return rc;
        backup_.machine.changeVersion = toUtf16(options.changeVersion);
        // Has to look at the request: run() has already called vmBecomeFull on backup_ for
        // templates.
        const bool goesOn = isIncremental(request_.operation);
        // A backup together with others needs one of the same time.
        isUnchanged = goesOn && !request_.outcome && !filespace_.isNew && !options.changeVersion.empty() &&
                      filespace_.changeVersion == backup_.machine.changeVersion;
        if (!isUnchanged)
            return goesOn ? tell(VmMessageKind::information, 2148, rc::success, backup_.vmName) : rc::success;
        // Nothing was sent, so only the completion is noted, and tellSent is not called.
        const Rc rc = markComplete();
        return rc.ok() ? tell(VmMessageKind::information, 2043, rc, backup_.vmName) : rc;
    }

    // Copies what is known of the machine into backup_. The guest's full name falls back to its id
    // when the host gives none.
    void describe() {
        VmFsInfo& info = backup_.machine;
        info.uuid = machine_.uuid.view();
        info.datacenter = machine_.datacenter.view();
        info.guestFullName =
            machine_.guestFullName.empty() ? machine_.guestId.view() : machine_.guestFullName.view();
        info.proxyNodeName = request_.session->attr.names.authorizingNode();
        info.host = request_.jqt ? std::u16string_view(request_.jqt->host) : machine_.hostSystem.view();
        if (request_.jqt) {
            // The two origins are set only for handed-over machines. The second tells a machine
            // that came with a snapshot (2) from a copy without one (1).
            constexpr std::uint8_t byProduct = 1, copiedByProduct = 1, heldByProduct = 2;
            backup_.backupOrigin = byProduct;
            backup_.snapshotOrigin = request_.jqt->snapshot.empty() ? copiedByProduct : heldByProduct;
        }
        info.isTemplate = machine_.isTemplate != 0;
        backup_.displayName = machine_.DisplayName.view();
        backup_.ipAddress = machine_.ipAddress.view();
        backup_.poweredOn = machine_.vmPowerState == host::powerState::on;
        backup_.toolsRunning = machine_.toolsRunningState.view() == u"guestToolsRunning";
        backup_.machineSize = machine_.totalDiskSize;
    }

    // Without a snapshot of its own nothing tells what has changed on a copy.
    Rc takeJqtWhole() {
        // Only an incremental backup of such a copy is turned into a full one, with a warning. A
        // suspended machine keeps its operation.
        const bool isCopy = request_.jqt && request_.jqt->snapshot.empty();
        if (!isCopy || !isIncremental(backup_.operation) ||
            machine_.vmPowerState == host::powerState::suspended)
            return {};
        vmBecomeFull(backup_);
        return tell(VmMessageKind::warning, 26502, rc::success, backup_.vmName);
    }

    // Databases that can come back by themselves, where INCLUDE.VMKRVVSS names the machine.
    Rc protectApplications() {
        // Null where nobody offers protection. Then, and without a matching include statement,
        // applications_ stays empty and the guest agent does the work.
        ApplicationProtection* const protection = current<ApplicationProtection>();
        const ieEntry* const wanted = statement(IeKind::krvVss);
        if (!protection || !wanted || wanted->mode != IeMode::include) return {};
        const std::u16string_view tools = machine_.toolsVersionState.view();
        const bool areToolsOld = tools != u"guestToolsCurrent" && tools != u"guestToolsSupportedNew";
        // The first reason that fits is the one told: a machine that is off gets 9396, whatever
        // the state of its tools. The warning passes rc::success on, so the backup goes ahead
        // without protection, and noted_ carries the reason to the closing summary.
        if (!backup_.poweredOn || !backup_.toolsRunning || areToolsOld) {
            noted_ = !backup_.poweredOn      ? rc::machineNotRunning
                     : !backup_.toolsRunning ? rc::toolsNotRunning
                                             : rc::toolsTooOld;
            const MessageNumber why = !backup_.poweredOn      ? MessageNumber(9396)
                                      : !backup_.toolsRunning ? MessageNumber(9410)
                                                              : MessageNumber(9499);
            return tell(VmMessageKind::warning, why, rc::success, backup_.vmName);
        }
        if (testFlag(TEST_KRVVSSLEVEL1)) return {};
        keepsSqlLog_ = wanted->details().keepSqlLog;
        const Rc rc = protection->begin(machine_, folder_, excludedDisks(), applications_);
        // Not a failure: the guest has nothing to protect, so it is noted and told, and the backup
        // continues.
        if (rc == rc::guestUnprotected) noted_ = rc;
        if (rc == rc::guestUnprotected)
            return tell(VmMessageKind::information, 9397, rc::success, backup_.vmName);
        if (rc.ok()) backup_.machine.appProtection = applications_->detected();
        return rc;  // whose sentence says what is missing
    }

    // Joins two lists by label: the machine's records know what the user excluded, the host's
    // devices know the UUIDs. If either list can't be had the result is empty, which reads as
    // "nothing excluded".
    std::vector<std::string> excludedDisks() const {
        std::vector<std::string> uuids;
        std::vector<VmDiskDevice> devices;
        if (!machine_.vmDiskListP ||
            visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), machine_.vmMoRefP, devices, nullptr).failed())
            return uuids;
        for (const VmDisk& disk : *machine_.vmDiskListP)
            for (const VmDiskDevice& device : devices)
                if (device.label == disk.label && (disk.status & VmDisk::excludedByUser))
                    uuids.push_back(device.uuid);
        return uuids;
    }

    // What goes wrong now is told, and the backup counts all the same.
    void completeApplications(bool isGood) {
        SessionObject* const session = request_.session.get();
        const Rc rc = applications_->Complete(isGood, keepsSqlLog_, session, &backup_);
        if (isGood && rc.failed()) (void)tell(VmMessageKind::warning, 9432, rc);
        if (keepsSqlLog_) log(14179, backup_.vmName);
        if (isGood && keepsSqlLog_)
            (void)vmPostStatusMessage(backup_, VmMessageKind::information, 14179, backup_.vmName);
        // Only a good backup gets the mark that its databases can come back by themselves.
        if (isGood && applications_->isolated())
            (void)VmChangeObjInfo(
                backup_, [&](VmObjInfo& info) { info.databaseProtection = applications_->isolated(); });
        if (applications_->CleanUp(false).failed()) (void)tell(VmMessageKind::warning, 9475, rc);
        applications_.reset();
    }

    const ieEntry* statement(IeKind kind) const {
        // The literal stands for four backslashes, so a machine "web" is looked up as \\\\web.
        // Case is ignored.
        const std::u16string key = u"\\\\\\\\" + backup_.vmName;
        return options_->inclExcl ? mxFindOptionEntry(*options_->inclExcl, key, kind, MatchCase::ignore)
                                  : nullptr;
    }

    Rc takeSnapshot() {
        // Only a help to people who look at the host.
        (void)task_.vmCreateCustomVSphereTask(machine_.vmMoRefP, TaskType::backup,
                                              toUtf8(request_.session->attr.names.node()));
        if (const Rc rc = isStillWanted(); rc.failed()) return rc;
        // How often to try with the guest held still, and how often without. If the options give
        // neither, one quiesced try is made.
        auto [quiesced, others] = snapshotAttemptsFor(*options_, backup_.vmName);
        if (quiesced + others == 0) quiesced = 1;
        // Fixed before the counts go down, so that messages can say which try it was. With two
        // quiesced and one other try, the first failure is told as 1 of 3.
        const std::uint32_t all = quiesced + others;
        const std::string_view held = applications_ ? "Velmar Vault VSS" : "guest agent";
        while (true) {
            const bool quiesce = quiesced > 0;
            const auto begun = std::chrono::steady_clock::now();
            // Quiesced tries are used up first. Counting down before the try keeps the loop finite
            // whatever the try returns.
            --(quiesce ? quiesced : others);
            const Rc rc = snapshot_.vmVddkFullVMPrePareToOpenVMDKs(quiesce, applications_.get());
            // Looked for only with the guest agent, as protected applications report what they
            // detected themselves.
            if (rc.ok() && quiesce && !applications_) lookForDomainController();
            if (rc.ok()) {
                constexpr std::uint8_t inGuest = 8, byTools = 16, notQuiesced = 32;
                // A machine that is off is not marked as unquiesced, since nothing in it was
                // running.
                backup_.snapshotType = !snapshot_.isQuiesced() && backup_.poweredOn ? notQuiesced
                                       : applications_ && quiesce                   ? inGuest
                                                                                    : byTools;
            }
            if (rc.ok() && snapshot_.isQuiesced()) {
                backup_.toolsRunning = true;  // in a machine that was just started only now
                return tell(VmMessageKind::information, 2270, rc, backup_.vmName, held);
            }
            // These two mean that the guest could not be held still or released, which another try
            // may overcome.
            const bool isHeld = rc == rc::freezeFailed || rc == rc::thawFailed;
            // What hangs once will hang again.
            if (std::chrono::steady_clock::now() - begun >= std::chrono::seconds(options_->vmTimeout))
                quiesced = 0;
            // Leaves the loop for codes that another try would not change, and when no tries are
            // left. A good snapshot that is not quiesced also leaves here, because whyNoSnapshot
            // hands a success back unchanged.
            if ((rc != rc::hostRefused && !isHeld) || quiesced + others == 0) return whyNoSnapshot(rc);
            const std::string why = visdk()->visdkGetLastSOAPError();
            // Tells what the next try will be: "power cut" once no quiesced ones are left, and
            // then with the host's reason.
            if (Rc told =
                    tell(VmMessageKind::warning, 14066, rc::success, backup_.vmName, all - quiesced - others,
                         all, quiesced > 0 ? held : "power cut", quiesced > 0 ? "" : why);
                told.failed())
                return told;
        }
    }
    // Its restore has to know. A guest of which that can't be told is backed up all the same.
    void lookForDomainController() {
        if (testFlag(TEST_SKIPVMISDOMAINCONTROLLER)) return;
        const Rc rc = IsDomainController(machine_, snapshot_.name(), folder_, isDomainController_);
        if (rc.ok() && !isDomainController_) return;
        if (rc.ok()) {
            // tell() does not log information messages, so this one is logged on its own.
            log(14301, backup_.vmName);
            (void)tell(VmMessageKind::information, 14301, rc, backup_.vmName);
        } else {
            (void)tell(VmMessageKind::warning, 14302, rc, backup_.vmName);
        }
    }

    // Turns codes about snapshots into a message and a code for the caller. Codes it does not
    // know, success among them, pass through.
    Rc whyNoSnapshot(Rc rc) {
        if (rc == rc::freezeFailed || rc == rc::thawFailed)
            return tell(VmMessageKind::error,
                        rc == rc::freezeFailed ? MessageNumber(9417) : MessageNumber(2330),
                        rc::vmBackupFailed, backup_.vmName);
        const bool isBusy = rc == rc::machineBusy;
        if (!isBusy && rc != rc::hostRefused) return rc;
        const std::string why = visdk()->visdkGetLastSOAPError();
        return isBusy ? tell(VmMessageKind::information, 9385, rc::snapshotLater, backup_.vmName, why)
                      : tell(VmMessageKind::error, 9384, rc::snapshotImpossible, backup_.vmName, why);
    }

    // Disks that can't be saved are left out only where the options say so.
    Rc chooseDisks() {
        // The order counts, for the first row that fits decides: a disk that is both physically
        // mapped and independent is treated as mapped.
        const struct {
            std::uint8_t status;
            bool isLeftOut;
            MessageNumber refused, told;
            Rc why;  // for the server: people have read it
        } kinds[] = {
            {VmDisk::physicalMapping, options_->vmProcessVmWithPrdm, 1735, 1774, rc::diskIsMapped},
            {VmDisk::independent, options_->vmProcessVmWithIndependent, 1734, 1773, rc::diskIsIndependent},
            {VmDisk::tooLarge, options_->vmSkipMaxVirtualDisks && !applications_,
             isPeriodic(backup_.operation) ? MessageNumber(2695) : MessageNumber(2694), 2236,
             rc::diskTooLarge},
            {VmDisk::onNetwork, true, 24486, 24486, {}}};
        constexpr std::uint32_t ofPeriodic = 2;  // TB
        // Periodic backups and protected applications are held to 2 TB, whatever the option says.
        const std::uint32_t limit =
            isPeriodic(backup_.operation) || applications_ ? ofPeriodic : options_->vmMaxVirtualDisks;
        // A limit of 2 gives 2,199,023,255,552 bytes. A disk of exactly that size still passes;
        // one byte more is too large.
        const std::uint64_t largest = std::uint64_t{limit} << 40;
        for (SnapshotDisk& disk : snapshot_.disks()) {
            // The user's own exclusion goes before the other reasons and needs no message.
            if (disk.excluded & VmDisk::excludedByUser) continue;
            if (disk.reader->size() > largest) disk.excluded |= VmDisk::tooLarge;
            const auto kind =
                std::ranges::find_if(kinds, [&](const auto& each) { return disk.excluded & each.status; });
            if (kind == std::end(kinds)) continue;
            // A disk left out stays in the list with its bits set, so sendDisks() can still send a
            // note about it.
            if (kind->isLeftOut)
                log(kind->told, diskName(disk.number), backup_.vmName);
            else
                noted_ = kind->why;
            const Rc rc = kind->isLeftOut ? tell(VmMessageKind::information, kind->told, rc::success,
                                                 diskName(disk.number), backup_.vmName)
                                          : tell(VmMessageKind::error, kind->refused, rc::vmBackupFailed,
                                                 diskName(disk.number), backup_.vmName);
            if (rc.failed()) return rc;
        }
        return rc::success;
    }

    // One group from opening to commit. The configuration goes before the disks, and a failure at
    // any step leads to the rollback.
    Rc attempt() {
        Rc rc = isStillWanted();
        if (rc.ok()) rc = beginGroup();
        if (rc.ok()) rc = tell(VmMessageKind::information, 12101, rc, backup_.vmName);
        if (rc.ok() && failsForTest()) rc = rc::notUsable;
        if (rc.ok()) rc = VmSendOVF(backup_);
        if (rc.ok()) rc = sendDisks();
        // Asked after the last disk was read and before the commit, so a snapshot that vanished
        // meanwhile ends in a rollback.
        if (rc.ok()) rc = snapshot_.vmVddkConfirmWorkingSnapshotExists();
        if (rc == rc::snapshotGone) rc = tell(VmMessageKind::error, 2711, rc::vmBackupFailed, backup_.vmName);
        if (rc.ok()) rc = VmCommitBackup(backup_, info_);
        // A rollback that fails is only traced; the caller gets the code of the first failure.
        if (rc.failed())
            if (Rc undone = VmRollbackBackup(backup_); undone.failed())
                ZAR_TRACE(TR_VMBACK,
                          "vmVddkBackupVM(): Error %d rollbin back the backup on the KRV server.\n", undone);
        return rc;
    }

    // "web;db", or "*" for all.
    bool failsForTest() const {
        if (!testFlag(TEST_VAPPBACKUPFAILVMS)) return false;
        const std::string names = testFlagText(TEST_VAPPBACKUPFAILVMS);
        // Semicolons around both sides make only whole names match: in ";web;db;" the text ";db;"
        // is found, but ";we;" is not.
        return names == "*" ||
               (';' + names + ';').find(';' + toUtf8(backup_.displayName) + ';') != names.npos;
    }

    Rc beginGroup() {
        backup_.snapshot.time = VmFormatTimeStamp(snapshot_.time());
        std::uint64_t capacity = 0;
        // Excluded disks count here too, so the size in info_ is that of the whole machine.
        for (const SnapshotDisk& disk : snapshot_.disks()) capacity += disk.reader->size();
        info_ = {};
        // Applications that were protected have the say; the result of the manifest search counts
        // only without them.
        info_.appProtection = applications_         ? applications_->detected()
                              : isDomainController_ ? domainControllerBit
                                                    : 0;
        if (info_.appProtection & domainControllerBit)
            info_.domainControllerGuest = domainControllerGuestOf(machine_);
        // In KB: two disks of 1 GB each give "2097152".
        info_.size = formatText(u"%llu", capacity / 1024);
        return vmBeginGroup(backup_, info_);
    }

    Rc sendDisks() {
        // Counts from an earlier attempt must not flow into this one.
        sent_ = {};
        for (SnapshotDisk& disk : snapshot_.disks()) {
            const DiskToSend wanted{.number = disk.number,
                                    .uuid = toUtf16(disk.device.uuid),
                                    .changeId = toUtf16(disk.device.currentChangeId),
                                    .location = toUtf16(disk.device.path),
                                    .tracksChanges = disk.device.changeTracking,
                                    .reader = disk.reader.get()};
            // An excluded disk gets a record with its reason in place of its data, and adds
            // nothing to sent_.
            const Rc rc = disk.excluded ? VmSendExcludedDiskInfo(backup_, wanted, disk.excluded)
                                        : VmSendDisk(backup_, wanted, folder_.below(u"CDF_Local"), sent_);
            if (rc.failed()) return rc;
        }
        // Has to come before VmCommitBackup, which receives info_.
        noteSent(sent_, backup_.operation, info_);
        return rc::success;
    }

    Rc markComplete() {
        // Adds the bits of this backup, such as that of a domain controller, to what
        // protectApplications() has already set.
        backup_.machine.appProtection |= info_.appProtection;
        return vmNoteCompletion(backup_, toUtf8(lowestAddress_.view()), sent_.onDisk);
    }

    // The totals are told only after the completion has been noted.
    Rc noteCompletion() {
        const Rc rc = markComplete();
        return rc.ok() ? tellSent(backup_, sent_) : rc;
    }

    template <class... Inserts>
    void log(MessageNumber number, const Inserts&... inserts) const {
        // The session is locked for as long as the event is written.
        const SessionLock lock(*request_.session);
        (void)cuLogEvent(eventTo::server, request_.session.get(), number, inserts...);
    }

    // For messages that end a backup the code is that of the end. The server hears what goes wrong, too.
    template <class... Inserts>
    Rc tell(VmMessageKind kind, MessageNumber number, Rc result, const Inserts&... inserts) {
        if (kind != VmMessageKind::information) log(number, inserts...);
        const Rc rc = vmPostStatusMessage(backup_, kind, number, inserts...);
        // A failed result wins over the outcome of posting. With a success passed in, a message
        // that can't be posted becomes the failure.
        return result.failed() ? result : rc;
    }

    const MachineToSave& request_;
    const viEntry& machine_;
    const Options options_;
    vmBackupData_t backup_;
    const MachineFolder folder_;  // for the tables of its disks on their way
    vmVSphereTaskStatus task_;
    std::chrono::steady_clock::time_point asked_{};      // whether it is cancelled
    std::string onItsWay_;                               // to the server
    std::pair<std::uint64_t, std::uint64_t> ofIt_ = {};  // what has gone, of how many bytes
    // Empty without protection, which many steps test. completeApplications() ends it.
    std::unique_ptr<GuestApplications> applications_;
    MacAddress lowestAddress_ = {};
    Rc noted_;  // why it is less than was wanted, or none
    bool isDomainController_ = false;
    bool keepsSqlLog_ = false;
    // Declared after applications_, so it is destroyed before them; taking the snapshot hands it a
    // plain pointer to them.
    MachineSnapshot snapshot_;
    VmFilespaceNews filespace_;  // as it was
    VmObjInfo info_;
    SentDisks sent_;
};

}  // namespace

// The entry for one machine. In the mode that only tidies snapshots no backup is made, and a
// warning says so when tidying went well.
Rc vmVddkBackupVM(const MachineToSave& request) {
    const std::u16string_view name = request.machine.vmName.view();
    if (vmOnlyTidiesSnapshots()) {
        const Rc rc = vmTidySnapshots(request.machine);
        return rc.ok() ? request.news.text(VmMessageKind::warning, nlMsgTextW(24607, name)) : rc;
    }
    const Rc rc = MachineBackup(request).run();
    ZAR_TRACE(TR_VMBACK, "vmVddkBackupVM(): %s ended, rc = %d\n", name, rc);
    return rc;
}

}  // namespace zar
