/*
 * Opens the disk of a machine that is off, shows it through a QEMU program as an NbdDisk, and
 * finds out what has changed since the last backup. open() takes a lock, notes the file's state,
 * and renews the bitmap unless that state is the one known from last time. Then it shows the disk
 * and puts together changed_ and mark_. The state is a text that is only compared: isStill() holds
 * it against a fresh one once the reading is over.
 */
#include "vm/host/disks/still_disk.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <iterator>
#include <sstream>
#include <utility>

#include "base/text/format.h"
#include "platform/volumes/disks/block_device.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/libvirt/json_text.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

constexpr std::string_view json = "json:";

// Searches the text that qemu-img prints instead of parsing it. Other names turn up as well, but
// only those that begin with ourMark are kept, so foreign bitmaps are never touched. A failure
// gives an empty list.
std::vector<std::string> marksOf(const std::string& image) {
    constexpr std::string_view word = R"("name": ")";
    std::string said;
    std::vector<std::string> marks;
    if (runQemu({"qemu-img", "info", "--force-share", "--output=json", image}, rc::hostRefused, &said)
            .failed())
        return marks;
    for (std::size_t at = 0; (at = said.find(word, at)) != said.npos;) {
        at += word.size();
        std::string mark = unquotedJson(std::string_view(said).substr(at));
        if (mark.starts_with(ourMark)) marks.push_back(std::move(mark));
    }
    return marks;
}

// Who has the file's lock, as the kernel lists it: "3: FLOCK  ADVISORY  WRITE 712 fe:00:1835 0 EOF".
std::string holderOfLock(const Descriptor& file) {
    struct stat about {};
    if (fstat(file.number(), &about) < 0) return "another program";
    // Two hexadecimal digits each for the device's numbers, then the inode in decimal, as in the
    // line above.
    const std::string wanted =
        formatNarrow("%02x:%02x:%llu", major(about.st_dev), minor(about.st_dev), std::uint64_t{about.st_ino});
    std::ifstream locks("/proc/locks");
    for (std::string line; std::getline(locks, line);) {
        std::istringstream fields(line);
        std::string number, kind, way, access, process, place;
        fields >> number >> kind >> way >> access >> process >> place;
        // Whoever still waits for a lock is listed with "->" before the kind, so such lines don't
        // match.
        if (kind == "FLOCK" && place == wanted) return "process " + process;
    }
    return "another program";
}

}  // namespace

std::vector<std::string> marksIn(const std::string& file) {
    const Descriptor open = openToRead(file);
    return open.open() ? marksOf("/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(open.number()))
                       : std::vector<std::string>();
}

bool StillDisk::needsLibvirt(const MachineDisk& disk) {
    if (disk.isEnciphered || disk.isSlice || !openToRead(disk.file).open() || keepsDataElsewhere(disk.file))
        return true;
    const std::optional<std::vector<std::string>> below = disk.liesUpon();
    std::string above = disk.file;
    // Each file must name the format of the one below it. For a disk upon a middle file upon a
    // base, the disk and the middle file are asked; the base has nothing below.
    for (const std::string& file : below.value_or(std::vector<std::string>())) {
        if (backingFormatIn(above).empty()) return true;
        above = file;
    }
    return !below;
}

StillDisk::StillDisk(const MachineDisk& disk, std::string opened) : disk_(disk), opened_(std::move(opened)) {}

// Differs after each change. What is written to a whole disk its kernel counts.
std::string StillDisk::stateNow() const {
    struct stat about {};
    if (fstat(file_.number(), &about) < 0) return "";
    // The time of the last status change is included because a program can set back the time of
    // writing, but not this one.
    if (!S_ISBLK(about.st_mode))
        return formatNarrow("%u %u %u.%u %u.%u", about.st_ino, static_cast<std::uint64_t>(about.st_size),
                            static_cast<std::uint64_t>(about.st_mtim.tv_sec),
                            static_cast<std::uint64_t>(about.st_mtim.tv_nsec),
                            static_cast<std::uint64_t>(about.st_ctim.tv_sec),
                            static_cast<std::uint64_t>(about.st_ctim.tv_nsec));
    std::ifstream counts(entryOfDevice(about.st_rdev) + "/stat");
    const std::vector<std::string> words{std::istream_iterator<std::string>(counts), {}};
    // Counted from 0 in the kernel's line: writes completed and sectors written.
    constexpr std::size_t writes = 4, sectors = 6;
    return words.size() > sectors ? words[writes] + ' ' + words[sectors] : "";
}

// The kernel counts anew when it starts, and for each device that gets the name.
std::string StillDisk::state() const {
    struct stat about {};
    return fstat(file_.number(), &about) == 0 && S_ISREG(about.st_mode) ? state_ : "";
}

bool StillDisk::isStill() const {
    return stateNow() == state_;
}
bool StillDisk::isWritten() const {
    return isLocked(file_, QemuLock::toWrite);
}

// For reading beside whoever works with it, or for changing it alone.
std::string StillDisk::name(bool isShared) const {
    struct stat about {};
    const bool isDisk = fstat(file_.number(), &about) == 0 && S_ISBLK(about.st_mode);
    // Names the driver outright, so that QEMU needn't guess the format from the content. What
    // opened_ holds must begin with "json:", for that many characters are cut off unseen.
    const std::string node = opened_.empty()
                                 ? R"({"driver":)" + quotedJson(disk_.format) + R"(,"file":{"driver":")" +
                                       (isDisk ? "host_device" : "file") + R"(","filename":)" +
                                       quotedJson(disk_.file) + "}}"
                                 : opened_.substr(json.size());
    // The node's opening brace is replaced: {"driver":"raw"} becomes
    // {"force-share":true,"driver":"raw"}.
    return std::string(json) + (isShared ? R"({"force-share":true,)" + node.substr(1) : node);
}

Rc StillDisk::show(const std::string& socket, const std::string& mark, const std::string& processFile) {
    shown_.reset();
    if (const Rc rc = showDisk({name(true), "", disk_.target, socket, processFile, mark}); rc.failed())
        return rc;
    shown_ = std::make_shared<NbdDisk>(socket, disk_.target, mark);
    return shown_->open();
}

// The new one is there before the former one is asked and goes, so that no change is between them.
void StillDisk::renewMark(const std::string& socket, const Marks& marks) {
    // Not shared, because the file is changed. If the new bitmap can't be added, nothing else is
    // touched and mark_ stays empty, which open() takes as not renewed.
    const std::string file = name(false);
    if (marks.next.empty() ||
        runQemu({"qemu-img", "bitmap", "--add", file, marks.next}, rc::hostRefused).failed())
        return;
    // Listed after the adding, so the new one is among them and has to be spared below.
    const std::vector<std::string> there = marksOf(file);
    if (std::ranges::find(there, marks.last) != there.end() && show(socket + "-changes", marks.last, "").ok())
        changed_ = shown_->changed();
    shown_.reset();
    (void)removeFile(socket + "-changes");
    for (const std::string& mark : there)
        if (mark != marks.next)
            (void)runQemu({"qemu-img", "bitmap", "--remove", file, mark}, rc::hostRefused);
    // Set even if the former bitmap could not be read: the new one counts from now on.
    mark_ = marks.next;
}

Rc StillDisk::open(const std::string& socket, const Marks& marks, const std::string& processFile) {
    file_ = openToRead(disk_.file);
    if (!file_.open()) return failure(rc::hostRefused, "its disk " + disk_.file + " can't be opened");
    // Keeps two backups of one disk apart for as long as file_ is open. Only a lock held by
    // somebody else stops it; a file system without such locks doesn't.
    if (flock(file_.number(), LOCK_EX | LOCK_NB) < 0 && errno == EWOULDBLOCK)
        return failure(rc::machineBusy, holderOfLock(file_) + " is backing it up");
    if (isWritten()) return failure(rc::machineBusy, "another program works with its disk " + disk_.file);
    // Taken before the bitmaps are changed, for only then can it equal the state from last time.
    state_ = stateNow();
    const bool isSame = !marks.state.empty() && state_ == marks.state;
    if (!isSame) {
        renewMark(socket, marks);
        // Adding and removing bitmaps changes the file itself. Without a second look isStill()
        // would take that for somebody's writing.
        state_ = stateNow();
    }
    const std::string since = mark_.empty() ? marks.last : mark_;
    Rc rc = show(socket, since, processFile);
    if (rc.failed() && !since.empty())
        rc = show(socket + "-whole", "", processFile);  // its mark is gone, or damaged
    if (rc.failed()) return rc;
    // Without a bitmap nothing can be told, which is not the same as empty Areas: those say that
    // nothing has changed.
    const std::optional<Areas> now = since.empty() ? std::nullopt : shown_->changed();
    // The same state proves that nothing was written, whatever the bitmap says. It is asked only
    // to learn whether it can still be read and serve next time.
    if (isSame) {
        changed_ = Areas();
        mark_ = now ? marks.last : "";
    } else if (mark_.empty()) {
        // Not renewed, so now comes from the former bitmap and is the whole answer.
        changed_ = now;
    } else if (changed_) {
        // The former bitmap gave what changed until it was read, the new one what came since it
        // was added. Both are needed: if either is missing, it can't be told.
        changed_ = now ? std::optional(joined(*changed_, *now)) : std::nullopt;
    }
    return {};
}

}  // namespace zar
