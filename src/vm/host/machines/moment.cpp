/*
 * Fixes the state of a machine's disks at one moment and opens them for reading over NBD. It goes
 * one of three ways: a pull job of libvirt on a machine that runs or is held, a push job into
 * qcow2 copies when readers would end QEMU, or the images themselves when the machine is off.
 * prepare chooses the way, begin starts the job, and complete opens the disks and notes what
 * changed; `take` calls them in this order, but leaves complete to its caller while copies are
 * being made. The noted steps are what a later backup asks for its changes. The destructor undoes
 * job, hold and unfinished checkpoints, whichever step was reached.
 */
#include "vm/host/machines/moment.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <iterator>
#include <set>
#include <utility>

#include "base/codes.h"
#include "filedata/codes.h"
#include "platform/files/names_in.h"
#include "platform/processes/each_program.h"
#include "platform/processes/service_folder.h"
#include "platform/text/digits.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/disk_rights.h"
#include "vm/host/disks/disks_in_use.h"
#include "vm/host/guest/guest_facts.h"
#include "vm/host/machines/held_machine.h"
#include "vm/host/machines/state_files.h"
#include "vm/host/services.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view ourSocket = "zar-";  // and the number of the process

// removeScratch and whoseJob know our files by this beginning, so all three must agree on it.
std::string scratchBegin(const std::string& uuid) {
    return scratchMark + uuid + '-';
}

// Lies near the disk, where there is room for all that the guest overwrites: libvirt makes it by its name,
// and would follow a link. Its own name ends with our process.
std::string scratchOf(const MachineDisk& disk, const std::string& uuid, const std::string& folder) {
    // Only a regular file has a folder with such room beside it; for a block device, or when no
    // folder of ours is found there, the machine's socket folder serves. The name ends like
    // "-vda.4711", from which whoseJob reads the process.
    std::error_code error;
    const std::string near = fs::is_regular_file(disk.file, error) ? ownFolderNear(disk.file) : "";
    return (fs::path(near.empty() ? folder : near) / (scratchBegin(uuid) + disk.target)).string() + '.' +
           std::to_string(getpid());
}

// Deletes by the machine's identity alone, whichever process made the files. So it may run only
// when no job uses them any more, as at the end of cleanUp.
void removeScratch(const std::vector<MachineDisk>& disks, const std::string& uuid,
                   const std::string& folder) {
    std::error_code error;
    // A set, since several disks often share a folder, and each is to be searched once.
    std::set<fs::path> folders{folder};
    for (const MachineDisk& disk : disks)
        folders.insert({fs::path(disk.file).parent_path(), ownFolderNear(disk.file)});
    for (const fs::path& each : folders)
        for (const std::string& name : namesIn(each, error))
            if (name.starts_with(scratchBegin(uuid))) (void)removeFile(each / name);
    for (const std::string& name : namesIn(folder, error)) {  // "zar-4711-vda"
        // Searched from behind "zar-": in "zar-4711-vda" it finds the second dash, so the process
        // is 4711 and the target "vda". The socket of a pull job, "zar-4711", has no second dash
        // and is passed over.
        const std::size_t target = name.find('-', ourSocket.size());
        if (!name.starts_with(ourSocket) || target == name.npos) continue;
        const auto process = leadingNumber<pid_t>(std::string_view(name).substr(ourSocket.size()));
        // What a living process shows is in use, and so is our own.
        if (process > 0 && process != getpid() && !isStillRunning(process, {}))
            endLeftDisk((fs::path(folder) / name).string(), name.substr(target + 1));
    }
}

// When the reader of such a disk leaves, QEMU ends with a failed assertion: also when the reader was killed.
bool diesOfReaders(const XmlNode& machine) {
    // The setting may be an attribute of the driver, or a list below it that spreads the work over
    // several threads; either one counts.
    for (const char* const device : {"disk", "controller"})
        for (const XmlNode& node : machine["devices"].all(device))
            if (!node["driver"].get("iothread").empty() || node["driver"]["iothreads"]) return true;
    return false;
}

const char* whatForeignJobDoes(virDomain* machine) {
    // If the statistics can't be had, the operation stays unknown and the general sentence is the
    // answer.
    int type = 0, count = 0, operation = VIR_DOMAIN_JOB_OPERATION_UNKNOWN;
    virTypedParameterPtr facts = nullptr;
    if (virDomainGetJobStats(machine, &type, &facts, &count, 0) == 0)
        (void)virTypedParamsGetInt(facts, count, VIR_DOMAIN_JOB_OPERATION, &operation);
    virTypedParamsFree(facts, count);
    switch (operation) {
        case VIR_DOMAIN_JOB_OPERATION_MIGRATION_IN:
        case VIR_DOMAIN_JOB_OPERATION_MIGRATION_OUT:
            return "it is moving to another host";
        case VIR_DOMAIN_JOB_OPERATION_BACKUP:
            return "another program is backing it up";
        default:
            return "another program works with the machine";
    }
}

// The process whose backup runs: 0 for none of ours, or when it is gone.
pid_t whoseJob(virDomain* machine, bool& isOurs) {
    // A push job is known by the name of its copy, a pull job by that of its socket. From
    // "...-vda.4711" the number is what follows the last dot, from "zar-4711" what follows the
    // mark. `isOurs` with a result of 0 means that the process is gone and its job was left
    // behind: cleanUp may then abort it.
    const LibvirtText text(virDomainBackupGetXMLDesc(machine, 0));
    const XmlTree job(text ? text.get() : "");
    const std::string socket = fs::path(job.root()["server"].get("socket")).filename(),
                      copy = fs::path(job.root()["disks"]["disk"]["target"].get("file")).filename();
    const bool isCopied = copy.starts_with(scratchBegin(uuidOf(machine)));
    isOurs = isCopied || socket.starts_with(ourSocket);
    const std::string_view number = isCopied ? std::string_view(copy).substr(copy.rfind('.') + 1)
                                    : isOurs ? std::string_view(socket).substr(ourSocket.size())
                                             : "";
    const auto process = leadingNumber<pid_t>(number);
    return process > 0 && isStillRunning(process, {}) ? process : 0;
}

// The disk whose changes it tells. Former ones told those of several: a disk that was copied onto another
// brought its bitmap along, which passed for that of the other.
std::string diskOf(virDomainCheckpoint* checkpoint) {
    const LibvirtText text(virDomainCheckpointGetXMLDesc(checkpoint, 0));
    const XmlTree tree(text ? text.get() : "");
    std::vector<std::string> targets;
    for (const XmlNode& disk : tree.root()["disks"].all("disk"))
        if (disk.get("checkpoint") == "bitmap") targets.push_back(disk.get("name"));
    // Several bitmaps, or none, give an empty name. That matches no target, so beginJob won't
    // build on such a checkpoint.
    return targets.size() == 1 ? targets.front() : "";
}

// The bitmaps of one that is damaged are gone already.
void forget(virDomainCheckpoint* checkpoint) {
    // The first call removes the bitmap as well. If it fails, at least libvirt's own record goes,
    // or the checkpoint would stay in the way.
    if (virDomainCheckpointDelete(checkpoint, 0) < 0)
        (void)virDomainCheckpointDelete(checkpoint, VIR_DOMAIN_CHECKPOINT_DELETE_METADATA_ONLY);
}

// libvirt knows of a bitmap what a checkpoint tells: one that a backup of the machine as it was off has put
// there, or that came with it from another host, gets its own.
Checkpoint checkpointOf(virDomain* machine, const std::string& mark, const std::string& target,
                        const std::vector<MachineDisk>& disks) {
    // One that libvirt knows already is returned as it is, even if it tells of another disk;
    // beginJob checks that with diskOf.
    if (Checkpoint known(virDomainCheckpointLookupByName(machine, mark.c_str(), 0)); known) return known;
    XmlTree tree("<domaincheckpoint/>");
    XmlNode root = tree.root();
    root.add("name").setText(mark);
    root.add("creationTime").setText("0");
    XmlNode list = root.add("disks");
    // Every disk is named with an explicit "no", so that libvirt doesn't choose a bitmap for those
    // left out by default.
    for (const MachineDisk& disk : disks) {
        XmlNode node = list.add("disk");
        node.set("name", disk.target).set("checkpoint", disk.target == target ? "bitmap" : "no");
        if (disk.target == target) node.set("bitmap", mark);
    }
    root.add(descriptionOf(machine, nextStart).root());
    // Redefining makes no new bitmap, it only records the one in the image. Validation makes
    // libvirt look for it: when it is not there, the result is empty.
    return Checkpoint(virDomainCheckpointCreateXML(
        machine, tree.text().c_str(),
        VIR_DOMAIN_CHECKPOINT_CREATE_REDEFINE | VIR_DOMAIN_CHECKPOINT_CREATE_REDEFINE_VALIDATE));
}

}  // namespace

// Clears away what a process that has ended left on the machine, and refuses when somebody still
// works with it. The order matters: first the job, then the hold, and the files only when nothing
// writes to them.
Rc Moment::cleanUp(Host& host, virDomain* machine) {
    const XmlTree tree = descriptionOf(machine);
    if (virDomainIsActive(machine) == 1 && hasJob(machine)) {
        bool isOurs = false;
        // A job that ended after the first question leaves whoseJob nothing to read, and would
        // look like a foreign one. Hence hasJob is asked again before it is blamed on another
        // program.
        const pid_t process = whoseJob(machine, isOurs);
        // One that was ended may end only now.
        if (!isOurs && hasJob(machine)) return failure(rc::machineBusy, whatForeignJobDoes(machine));
        if (process == getpid()) return failure(rc::machineBusy, "this program is backing it up already");
        if (process)
            return failure(rc::machineBusy, "process " + std::to_string(process) + " is backing it up");
        // Aborting may fail just because the job has ended by itself; that is no error. The
        // failure is taken before hasJob is asked, whose own calls could replace libvirt's last
        // error.
        if (isOurs && virDomainAbortJob(machine) < 0)
            if (const Rc rc = failure(); hasJob(machine)) return rc;
        std::vector<std::string> folders;
        for (const MachineDisk& disk : disksOf(tree.root(), host.connection.get()))
            folders.push_back(fs::path(disk.file).parent_path());
        // An abort is only a request: QEMU may use the scratch files until the job has really
        // ended.
        awaitEndOfJob(machine);
        letGoOnAfterKill(machine, folders);
    }
    // A hold of our own process, or of one that is gone, is ended here. One whose holder lives is
    // respected even though it has no job yet.
    if (isHeld(tree.root()) && virDomainIsActive(machine) == 1) {
        const pid_t holder = holderOf(tree.root());
        if (holder != getpid() && holder > 0 && isStillRunning(holder, {}))  // it is about to begin its job
            return failure(rc::machineBusy, "process " + std::to_string(holder) + " is backing it up");
        (void)letGo(machine);
    }
    removeScratch(disksOf(tree.root(), host.connection.get()), uuidOf(machine),
                  socketFolderOf(host.connection.get(), machine));
    return {};
}

// True tells the caller that the description it has read is out of date. A hold of our own process
// is left alone, as its backup is still going on.
bool Moment::endLeftHold(Host& host, virDomain* machine, const XmlNode& runningXml) {
    return isHeld(runningXml) && holderOf(runningXml) != getpid() && cleanUp(host, machine).ok();
}

Moment::Moment(Host& host, Domain machine)
    : host_(host),
      machine_(std::move(machine)),
      rights_(host.connection.get()),
      uuid_(uuidOf(machine_.get())) {}

// Tries up to three times, as the machine may be started or ended by others in between. An empty
// result comes with the reason in `rc`; a result whose disks are still being copied is not open
// yet, and complete has to be called until it no longer times out.
std::unique_ptr<Moment> Moment::take(Host& host, virDomain* machine, std::chrono::seconds toFreeze, Rc& rc) {
    for (int tries = 3;;) {
        // The Moment's Domain gives a reference back at its end, so it needs one of its own; the
        // caller's stays untouched.
        virDomainRef(machine);
        std::unique_ptr<Moment> moment(new Moment(host, Domain(machine)));
        moment->toFreeze_ = toFreeze;
        rc = moment->prepare();
        if (rc.ok()) rc = moment->begin();
        if (rc.ok() && !moment->isCopied_) rc = moment->complete();
        if (rc.ok()) return moment;
        // Whatever error came first, the cause was that the disks had to be closed, so that is
        // reported.
        if (moment->gaveWay()) {
            rc = moment->whyGone();
            return nullptr;
        }
        // Another try makes sense only if the machine changed under this one: it was off and runs
        // by now, or it was held and ended for somebody else. The destructor undoes the failed
        // attempt before the next begins.
        const bool isOther = moment->isOff_ ? rc == rc::machineBusy && virDomainIsActive(machine) == 1
                                            : moment->isHeld_ && wasEndedForOther(machine);
        if (--tries == 0 || !isOther) return nullptr;
    }
}

// May be called again. Once complete, a machine that is off is asked whether it has stayed so,
// because nothing but our own look keeps its images still. While copies are being made, the answer
// is timedOut, which means to come back later.
Rc Moment::complete() {
    if (isComplete_) return isOff_ ? whyGone() : Rc();
    if (isCopied_ && hasJob(machine_.get())) return rc::timedOut;
    Rc rc = isCopied_ ? takeCopies() : Rc();
    if (rc.ok()) rc = isOff_ ? openStill() : open();
    if (rc.ok()) rc = noteChanges();
    isComplete_ = rc.ok();
    return rc;
}

// Chooses the way and collects the disks, before anything is frozen or begun. Its steps build on
// each other: the leftovers of others go first, and a held machine has to run before its live
// description and its socket folder can be found.
Rc Moment::prepare() {
    if (const Rc rc = cleanUp(host_, machine_.get()); rc.failed()) return rc;
    if (virDomainIsActive(machine_.get()) != 1) {
        const XmlTree tree = descriptionOf(machine_.get(), withSecrets);
        if (!tree.root()) return failure();
        description_ = tree.text();
        all_ = disksOf(tree.root(), host_.connection.get());
        // All disks are checked, including those that are left out below, since holding the
        // machine opens what its definition names.
        for (const MachineDisk& disk : all_)
            if (const Rc rc = rights_.check(disk); rc.failed()) return rc;
        std::ranges::copy_if(all_, std::back_inserter(disks_), [](const MachineDisk& disk) {
            return !disk.file.empty() && !disk.isPassing && !disk.isMapping && !disk.isAbsent;
        });
        // One disk that only QEMU can read is enough to hold the whole machine; otherwise no QEMU
        // is needed. A machine without such disks, or without any at all, counts as off.
        isOff_ = std::ranges::none_of(disks_, StillDisk::needsLibvirt);
        if (isOff_) return checkShared();
        // Lives to the end of this block, and so beyond the call that starts the held machine with
        // the rights lent.
        Connection lender;
        if (const Rc rc = rights_.lend(lender, host_.connection.get(), tree.root()); rc.failed()) return rc;
        if (const Rc rc = holdMachine(host_.connection.get(), tree.root()); rc.failed())
            return virDomainIsActive(machine_.get()) == 1
                       ? failure(rc::machineBusy, "another program has just started it")
                       : rc;
        isHeld_ = true;
        // Looked up again by its identity, as the object from before the hold may describe what
        // was there then.
        machine_ = Domain(virDomainLookupByUUIDString(host_.connection.get(), uuid_.c_str()));
        if (machine_) hold_ = std::make_unique<HoldWatch>(machine_.get());
    }
    // Read anew, because a held machine runs with another definition than the one read above.
    const XmlTree tree = descriptionOf(machine_.get());
    if (!tree.root()) return failure();
    int state = VIR_DOMAIN_NOSTATE;
    (void)virDomainGetState(machine_.get(), &state, nullptr, 0);
    hasAgent_ = state == VIR_DOMAIN_RUNNING && hasAgent(tree.root());  // a paused one does not answer
    isCopied_ = diesOfReaders(tree.root());
    disks_ = disksOf(tree.root(), host_.connection.get());
    // What the held machine names and what it has open must both be what was checked before the
    // start.
    if (isHeld_ && (!rights_.hasOnlyChecked(disks_) || !rights_.hasOpenOnlyChecked(machine_.get())))
        return failure(rc::hostRefused, "somebody exchanges its disks");
    // With a hold, both keep what was read from the machine's own definition, so a backup records
    // that and not the makeshift one.
    if (!isHeld_) {
        all_ = disks_;
        description_ = tree.text();
    }
    std::erase_if(disks_, [](const MachineDisk& disk) {
        return disk.file.empty() || disk.isPassing || disk.isMapping;
    });
    // libvirt can't include the read-only disks in its job. They go to `fixed_`, and open() shows
    // them by itself; both parts keep their order.
    const auto fixed = std::ranges::stable_partition(disks_, std::not_fn(&MachineDisk::isReadOnly));
    fixed_.assign(fixed.begin(), fixed.end());
    disks_.erase(fixed.begin(), fixed.end());
    // Only now, since the folder's name contains the number that libvirt gives a machine when it
    // starts.
    folder_ = socketFolderOf(host_.connection.get(), machine_.get());
    if (folder_.empty())
        return failure(rc::hostRefused, geteuid() == 0 ? "QEMU has no folder for its sockets" : forRootAlone);
    // Those of a held machine were checked before it started.
    for (const MachineDisk& disk : fixed_)  // these we open ourselves
        if (const Rc rc = isHeld_ ? Rc() : rights_.check(disk); rc.failed()) return rc;
    for (const MachineDisk& disk : disks_) scratch_[disk.target] = scratchOf(disk, uuid_, folder_);
    return checkShared();
}

// QEMU can't keep the old content of what another machine overwrites, and libvirt may die of being asked.
Rc Moment::checkShared() const {
    // The other machines are looked at only when a disk is shared at all, and then once. If they
    // can't be asked, the disk counts as in use.
    std::optional<DisksInUse> others;
    for (const MachineDisk& disk : disks_) {
        if (!disk.isShared) continue;
        if (!others) others = DisksInUse::ofRunning(host_.connection.get(), uuid_);
        if (!others || others->has(disk.file))
            return failure(rc::machineBusy, "another machine that runs shares its disk " + disk.file);
    }
    return {};
}

// One checkpoint for each disk, named like "ID-vda". So each disk keeps a chain of its own, and
// losing one doesn't cost the others theirs.
std::string Moment::checkpointXml(const MachineDisk& tracked) const {
    XmlTree tree("<domaincheckpoint/>");
    XmlNode root = tree.root();
    root.add("name").setText(id_ + '-' + tracked.target);
    XmlNode disks = root.add("disks");
    for (const MachineDisk& disk : disks_)
        disks.add("disk")
            .set("name", disk.target)
            .set("checkpoint", disk.target == tracked.target ? "bitmap" : "no");
    return tree.text();
}

// Pull mode lets us read through the socket, while QEMU saves old content to the scratch file
// before the guest overwrites it. Push mode has QEMU write a copy by itself, with the same file as
// its target.
std::string Moment::jobXml() const {
    XmlTree tree("<domainbackup/>");
    XmlNode root = tree.root();
    root.set("mode", isCopied_ ? "push" : "pull");
    if (!isCopied_) root.add("server").set("transport", "unix").set("socket", socket());
    XmlNode disks = root.add("disks");
    for (const MachineDisk& disk : disks_) {
        XmlNode node = disks.add("disk");
        node.set("name", disk.target).set("backup", "yes").set("type", "file");
        // Each disk is asked for separately: one with a usable mark becomes incremental, and its
        // bitmap is shown as "changes-vda", the name that open() asks for. One without is read in
        // full.
        if (const auto last = tracked_.find(disk.target); last != tracked_.end())
            node.set("backupmode", "incremental")
                .set("incremental", last->second)
                .set("exportbitmap", "changes-" + disk.target);
        // open() shows the copies as qcow2, so the two have to agree.
        if (isCopied_) node.add("driver").set("type", "qcow2");
        node.add(isCopied_ ? "target" : "scratch").set("file", scratch_.at(disk.target));
    }
    return tree.text();
}

// Unique within this process even if the clock stands still or goes back: when the last was 1000
// and the clock says 990, the next is 1001. If another thread was faster, the exchange fails,
// loads its number into `before`, and the loop counts on from there.
ChangeId newMomentId() {
    static std::atomic<std::int64_t> last;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const std::int64_t time = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
    std::int64_t before = last, own = 0;
    do own = std::max(time, before + 1);
    while (!last.compare_exchange_weak(before, own));
    return std::string(ourMark) + std::to_string(own);
}

Rc Moment::begin() {
    // Before beginJob, which takes the marks of the last backup from here.
    steps_ = ChangeSteps::read(stateFile(uuid_, "changes"));
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    time_ = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    id_ = newMomentId();
    // A machine that is off needs no job and no freezing; openStill does all the work later.
    if (isOff_) return {};
    if (!isHeld_) {
        std::vector<GuestWatch::File> files;
        for (const MachineDisk& disk : disks_)
            files.push_back(
                {fs::path(scratch_.at(disk.target)).parent_path(), sizeOf(machine_.get(), disk).value_or(0)});
        // The callback may come while disks are being opened, which is why open() and closeDisks
        // share a lock.
        watch_ = std::make_unique<GuestWatch>(machine_.get(), files, [this] { closeDisks(); });
    }
    // What is written until the job begins is in this backup and counts as changed in the next, too.
    for (const MachineDisk& disk : disks_)
        if (!isCopied_ && disk.canTellChanges())
            (void)Checkpoint(virDomainCheckpointCreateXML(machine_.get(), checkpointXml(disk).c_str(), 0));
    if (hasAgent_ && toFreeze_.count() > 0)
        if (const Rc rc = freeze_.begin(machine_.get(), toFreeze_); rc.failed()) return rc;
    // The guest's file systems stand still only for this call. They are thawed right after it,
    // whether it succeeded or not. Without disks there is no job, and that is no error.
    Rc rc = disks_.empty() ? Rc() : beginJob();
    hasJob_ = rc.ok() && !disks_.empty();
    const Rc thawed = freeze_.end();
    // The job's error goes first; but a job that began fails as well if the thaw reports an error,
    // since the state may then not be what was promised.
    return rc.ok() ? thawed : rc;
}

// QEMU has made them by itself, while nobody was connected to it.
Rc Moment::takeCopies() {
    int type = VIR_DOMAIN_JOB_NONE, count = 0;
    virTypedParameterPtr facts = nullptr;
    // libvirt forgets the statistics of a completed job once they are read, so everything needed
    // is taken from this one call.
    const bool isKnown =
        virDomainGetJobStats(machine_.get(), &type, &facts, &count, VIR_DOMAIN_JOB_STATS_COMPLETED) == 0;
    const char* told = nullptr;
    (void)virTypedParamsGetString(facts, count, VIR_DOMAIN_JOB_ERRMSG, &told);
    // Copied before the list that owns the text is freed.
    const std::string why = told ? told : "";
    virTypedParamsFree(facts, count);
    // libvirt has no code of its own for this: the system's words in the message are the only sign
    // of a full disk.
    if (why.find(std::strerror(ENOSPC)) != why.npos) return failure(rc::datastoreFull, why);
    if (isKnown && type == VIR_DOMAIN_JOB_FAILED) return failure(rc::hostRefused, why);
    if (!isKnown || type != VIR_DOMAIN_JOB_COMPLETED) return whyGone();
    // From here on there is no job that could be lost, so neither the destructor nor whyGone looks
    // for one.
    hasJob_ = false;
    return {};
}

// The number makes it unique among processes, and lets whoseJob find the owner if it is left
// behind.
std::string Moment::socket() const {
    return folder_ + '/' + std::string(ourSocket) + std::to_string(getpid());
}

Rc Moment::beginJob() {
    // Copies are always full, so no marks are looked up.
    if (isCopied_) return tryJob();
    for (const MachineDisk& disk : disks_) {
        const std::string mark = steps_.markOf(disk.target);
        if (mark.empty()) continue;
        const Checkpoint last = checkpointOf(machine_.get(), mark, disk.target, disks_);
        // Only a checkpoint that tells of this one disk may be built on; any other disk is read in
        // full, which costs time but loses nothing.
        if (last && diskOf(last.get()) == disk.target) tracked_[disk.target] = mark;
    }
    // If an incremental job is refused while the machine still runs, the marks are taken as the
    // cause. All of them are dropped, and the second try reads every disk in full.
    const Rc rc = tryJob();
    if (rc.ok() || tracked_.empty() || virDomainIsActive(machine_.get()) != 1) return rc;
    // QEMU was killed, or a disk is another one now: a new chain begins.
    for (const auto& [target, name] : std::exchange(tracked_, {}))
        if (const Checkpoint last(virDomainCheckpointLookupByName(machine_.get(), name.c_str(), 0)); last)
            forget(last.get());
    return tryJob();
}

Rc Moment::tryJob() {
    // No checkpoint is handed over here, because begin has made them already, one for each disk.
    return virDomainBackupBegin(machine_.get(), jobXml().c_str(), nullptr, 0) < 0 ? failure() : Rc();
}

// In a pull job all disks share one socket and are told apart by their target. Copies and
// read-only disks get a socket each, such as "zar-4711-vdb".
Rc Moment::open() {
    const std::string process = geteuid() == 0 ? stateFile(uuid_, "reader") : "";  // for rights of root's
    for (const MachineDisk& disk : disks_) {
        std::string socket = this->socket();
        if (isCopied_) {
            // It ends with its last reader. Then the room of a file without a name is free.
            socket += '-' + disk.target;
            const std::string& copy = scratch_.at(disk.target);
            // Opened before the name goes: the destructor frees the room through this descriptor.
            copies_.emplace_back(openToChange(copy));
            const Rc shown = showDisk({copy, "qcow2", disk.target, socket});
            (void)removeFile(copy);
            if (shown.failed()) return shown;
        }
        if (const Rc rc = open(disk.target, socket); rc.failed()) return rc;
    }
    // libvirt leaves out what the machine can't write to. It stays as it is without a job, too.
    for (const MachineDisk& disk : fixed_) {
        const std::string socket = this->socket() + '-' + disk.target;
        if (disk.isEnciphered)
            return failure(
                rc::hostRefused,
                disk.label() + " is enciphered, and can be read only when its <readonly/> is taken away");
        // A name that the rights have opened is preferred to the path, so that what is shown is
        // what was checked.
        const std::string opened = rights_.openedName(disk.target);
        Rc rc = showDisk({opened.empty() ? disk.file : opened, disk.format, disk.target, socket, process});
        if (rc.ok()) rc = open(disk.target, socket);
        // Asked only after opening, when it is certain what the reader really holds.
        if (rc.ok() && !rights_.hasOpenOnlyChecked(process))
            rc = failure(rc::hostRefused, "somebody exchanges its disks");
        if (rc.failed()) return rc;
    }
    if (!process.empty()) (void)removeFile(process);
    return {};
}

// Where they lie. Who starts the machine just then may find them in use for a moment.
Rc Moment::openStill() {
    // Remembered to tell an old failure from one that our own use of the images may have caused.
    // If it is new, the machine is started once more below.
    const bool hadFailed = hasFailedToStart(machine_.get());
    const std::string folder = memoryFolder(), process = geteuid() == 0 ? stateFile(uuid_, "reader") : "";
    Rc rc;
    for (const MachineDisk& disk : disks_) {
        if (rc.failed()) break;
        // Without a next mark the disk is still read, but no new chain begins on it.
        StillDisk::Marks marks{steps_.markOf(disk.target), "", steps_.stateOf(disk.target)};
        if (disk.canTellChanges() && rights_.isSure(disk.target)) marks.next = id_ + '-' + disk.target;
        StillDisk& still =
            still_.try_emplace(disk.target, disk, rights_.openedName(disk.target)).first->second;
        rc = still.open(folder + '/' + uuid_ + '-' + disk.target, marks, process);
        if (rc.ok() && !rights_.hasOpenOnlyChecked(process))
            rc = failure(rc::hostRefused, "somebody exchanges its disks");
        if (rc.ok()) open_[disk.target] = still.shown();
    }
    if (!process.empty()) (void)removeFile(process);
    if (!hadFailed && hasFailedToStart(machine_.get())) (void)virDomainCreate(machine_.get());
    // Once the machine runs, its images change, so what was opened is worthless even if each step
    // succeeded.
    if (virDomainIsActive(machine_.get()) == 1) return whyGone();
    return rc;
}

// True only as long as nothing can have changed: nobody runs it, and no disk was moved on or
// written to.
bool Moment::isOff() const {
    return virDomainIsActive(machine_.get()) != 1 && std::ranges::all_of(still_, [](const auto& disk) {
               return disk.second.isStill() && !disk.second.isWritten();
           });
}
bool Moment::isOver() const {
    return gaveWay() || std::ranges::any_of(still_, [](const auto& disk) { return !disk.second.isStill(); });
}

Rc Moment::open(const std::string& target, const std::string& socket) {
    const auto disk =
        std::make_shared<NbdDisk>(socket, target, tracked_.contains(target) ? "changes-" + target : "");
    // closeDisks takes the same lock, so it can't run between the question whether we gave way and
    // the entry into `open_`, and miss this disk.
    const std::lock_guard lock(opening_);
    if (gaveWay()) return whyGone();
    if (const Rc rc = disk->open(); rc.failed()) return rc;
    open_[target] = disk;
    return {};
}

void Moment::closeDisks() {
    const std::lock_guard lock(opening_);
    // Closed but not removed, so whoever has got one keeps a valid object whose reads then fail.
    for (const auto& [target, disk] : open_) disk->close();
}

// QEMU tells what has changed since the last snapshot now or never: then that one's checkpoint can go.
Rc Moment::noteChanges() {
    for (const MachineDisk& disk : disks_)
        if (disk.file.starts_with('/')) rememberFolder(disk.file.substr(0, disk.file.rfind('/')));
    // No checkpoints were made for copies, so there is nothing from which a later backup could go
    // on.
    if (isCopied_) return {};

    std::vector<ChangeSteps::DiskChange> changes;
    for (const MachineDisk& disk : disks_) {
        if (!disk.canTellChanges()) continue;
        NbdDisk& open = *open_[disk.target];
        ChangeSteps::DiskChange& change = changes.emplace_back(disk.target);
        // In sectors, while the open disk tells bytes.
        change.size = open.size() / diskSectorSize;
        const auto still = still_.find(disk.target);
        change.areas = still == still_.end() ? open.changed() : still->second.changed();
        change.mark = still == still_.end() ? id_ + '-' + disk.target : still->second.mark();
        if (still != still_.end()) change.state = still->second.state();
        // Without this the step is still noted, but with neither areas in use nor an identity.
        const std::optional<Areas> inUse = open.used();
        if (!inUse) continue;  // nobody can go on from here
        change.inUse = inUse_[disk.target] = *inUse;
        change.identity = disk.identity();
    }
    // Written before any old checkpoint goes. If writing fails, the former file and its
    // checkpoints still fit together, and the next backup can build on them.
    steps_.add(id_, std::move(changes));
    if (const Rc rc = steps_.write(stateFile(uuid_, "changes")); rc.failed()) return rc;

    for (const Checkpoint& checkpoint : listed<Checkpoint, virDomainListAllCheckpoints>(machine_.get())) {
        const std::string name = virDomainCheckpointGetName(checkpoint.get());
        // Only ours, and not those of this moment: what other programs have made stays.
        if (!name.starts_with(id_) && name.starts_with(ourMark)) forget(checkpoint.get());
    }
    if (isOff_) return {};
    // A disk read in full may carry marks that libvirt doesn't know. Each gets a checkpoint first,
    // because libvirt deletes a bitmap only by way of one.
    for (const MachineDisk& disk : disks_) {
        if (!disk.canTellChanges() || tracked_.contains(disk.target)) continue;
        for (const std::string& mark : marksIn(disk.file))  // from the host where it was before
            if (!mark.starts_with(id_))
                if (const Checkpoint left = checkpointOf(machine_.get(), mark, disk.target, disks_); left)
                    forget(left.get());
    }
    return {};
}

Moment::~Moment() {
    // Readers leave before their job is ended.
    closeDisks();
    if (hasJob_ && hasJob(machine_.get())) (void)virDomainAbortJob(machine_.get());
    // The new checkpoints go only when the job has ended, since it may still use their bitmaps.
    // Once complete they stay, as the next backup needs them.
    if (!isComplete_ && !isOff_ && !isCopied_ && !id_.empty()) {  // nobody goes on from here
        if (hasJob_) awaitEndOfJob(machine_.get());
        for (const Checkpoint& one : listed<Checkpoint, virDomainListAllCheckpoints>(machine_.get()))
            if (std::string_view(virDomainCheckpointGetName(one.get())).starts_with(id_)) forget(one.get());
    }
    // Now, not when the program that shows them has noticed: others may wait for the room.
    for (const Descriptor& copy : copies_) (void)copy.resize(0);
    // After complete the names are gone already; before it, QEMU's files may still be there.
    if (isCopied_ && !isComplete_)
        for (const auto& [target, file] : scratch_) (void)removeFile(file);
    watch_.reset();
    // Asked before letGo, which ends the held machine that the watch belongs to.
    const bool isToStart = hold_ && hold_->end();
    if (isHeld_ && !letGo(machine_.get()))
        log(std::string("The machine '") + virDomainGetName(machine_.get()) +
            "' was let run during its backup, and has none of its devices but its disks. Shut it down and "
            "start "
            "it again.");
    else if (isToStart && !startAfterHold(machine_.get()))
        log(std::string("The machine '") + virDomainGetName(machine_.get()) +
            "' was let run during its backup, and did not start after it. Start it again.");
}

std::shared_ptr<NbdDisk> Moment::disk(const std::string& target) const {
    const auto found = open_.find(target);
    return found == open_.end() ? nullptr : found->second;
}

// "*" asks for the areas in use, anything else for those changed since that moment. No value means
// that it can't be told, which is not the same as an empty list.
std::optional<Areas> Moment::areas(const std::string& target, const ChangeId& since) const {
    const std::shared_ptr<NbdDisk> open = disk(target);
    if (!open) return std::nullopt;
    if (since != "*") return isCopied_ ? std::nullopt : steps_.since(since, target);
    // What noteChanges kept is preferred, as it saves asking the disk again.
    const auto known = inUse_.find(target);
    return known == inUse_.end() ? open->used() : known->second;
}

// "domain-ID-NAME": libvirt shortens the name.
std::string socketFolderOf(virConnect* connection, virDomain* machine) {
    const LibvirtText address(virConnectGetURI(connection));
    std::string above = "/var/lib/libvirt/qemu";
    // A session keeps its files in the user's settings folder; an empty variable counts as unset.
    if (address && std::string_view(address.get()).ends_with("/session")) {
        const char* const settings = std::getenv("XDG_CONFIG_HOME");
        const char* const home = std::getenv("HOME");
        above = (settings && *settings ? std::string(settings) : std::string(home ? home : "") + "/.config") +
                "/libvirt/qemu/lib";
    }
    // The dash at the end keeps machine 1 from finding "domain-12-...".
    const std::string begin = "domain-" + std::to_string(virDomainGetID(machine)) + '-';
    std::error_code error;
    for (const std::string& name : namesIn(above, error))
        if (name.starts_with(begin)) return above + '/' + name;
    return "";
}

// Looks in all disks, including those that the backup leaves out, so a known key with no open disk
// can be told from an unknown one.
std::string Moment::targetOf(std::int32_t deviceKey) const {
    const auto found = std::ranges::find(all_, deviceKey, &MachineDisk::key);
    return found == all_.end() ? "" : found->target;
}

// In this order: a machine that ends takes its job along, and nobody has cancelled it. It counts as active
// for a while, but QEMU has no answers any more.
bool Moment::hasLostJob() const {
    virDomainBlockStatsStruct disks{};
    return hasJob_ && !hasJob(machine_.get()) && virDomainIsActive(machine_.get()) == 1 &&
           virDomainBlockStats(machine_.get(), "", &disks, sizeof disks) == 0;
}
// The job of copies ends by itself.
bool Moment::isCancelled() const {
    // Only a complete pull job can be cancelled in this sense: takeCopies has cleared `hasJob_`,
    // and a full datastore has a reason of its own.
    return isComplete_ && hasLostJob() && !gaveWay();
}
// From the most certain cause to the vaguest. A result without failure means that nothing is known
// to be wrong: the machine is still off, or there was no job to lose.
Rc Moment::whyGone() const {
    if (gaveWay()) return failure(rc::datastoreFull, "the datastore is full");
    if (isOff_)
        return isOff() ? Rc() : failure(rc::machineBusy, "somebody has started it, or works with its disks");
    if (!hasJob_) return {};
    if (hasLostJob()) return failure(rc::cancelledAtHost, "the backup was cancelled with libvirt's tools");
    return failure(rc::snapshotGone, "the machine has ended");
}

}  // namespace zar
