/*
 * Changes the registry of a Windows guest while its disks lie on this computer. ShownVolumes lets
 * qemu-storage-daemon show the volumes as files, first to be read; findBootVolume() looks through
 * them for a SYSTEM hive and keeps its content. Then the volume that has it is shown alone to be
 * written to, and repair() changes a copy of the hive in the working folder and puts it back with
 * the ntfs tools. The last step is to end the daemon, since only then is everything on the disks.
 */
#include "vm/mount/directory_repair.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/step_news.h"
#include "sysstate/offline_hive.h"
#include "system/machine/commands.h"
#include "vm/mount/codes.h"
#include "vm/mount/disk_volumes.h"
#include "vm/restore/codes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

// A command that succeeds but says nothing counts as failed, so callers never go on with an empty
// answer.
bool hears(std::vector<std::u16string> arguments, std::string& said) {
    return psCmdSucceeds(std::move(arguments), said, Program::Output::separate) && !said.empty();
}

// --- One file on a volume ---

constexpr std::array hives = {u"Windows/System32/config/SYSTEM", u"WINDOWS/system32/config/system"};

// What it holds; false when there is none, or one that only says that it is a registry.
bool readFrom(const std::string& volume, const char16_t* file, std::string& content) {
    // 256 MiB. The size is taken from the listing first, because ntfscat's output is held in
    // memory as a whole.
    constexpr std::uint64_t largest = 256 << 20;
    std::string line;  // "  100000 Dec 25 07:46 2026 SYSTEM"
    std::uint64_t size = 0;
    // The first number in the line is the size: the line above gives 100000. A listing that
    // doesn't begin with a number ends the attempt here.
    return hears({u"ntfsls", u"-l", u"-p", file, toUtf16(volume)}, line) &&
           std::istringstream(line) >> size && size <= largest &&
           hears({u"ntfscat", toUtf16(volume), file}, content);
}
// "from" is a path on this computer and "file" a path inside the volume, so only the first goes
// through typedPathOf().
bool writeTo(const std::string& volume, const std::u16string& from, const std::u16string& file) {
    std::string said;
    return psCmdSucceeds({u"ntfscp", u"-q", toUtf16(volume), toUtf16(typedPathOf(from)), file}, said);
}

bool repair(const std::string& volume, const char16_t* file, const std::string& content,
            std::u16string_view guest, std::u16string_view folder) {
    const std::u16string hive = std::u16string(folder) + u"\\SYSTEM", before = u".KRVREG";
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    // The order matters, and the first failure stops the rest. The hive is changed in the working
    // folder; then the .KRVREG file beside it goes to the volume, and only after that is the
    // guest's own hive replaced. If the .KRVREG file can't be written, the guest's hive is still
    // as it was.
    return writeWholeFile(hive, {bytes}).ok() && protectActiveDirectory(hive, guest) &&
           writeTo(volume, hive + before, file + before) && writeTo(volume, hive, file);
}

// --- The volumes ---

// Those on disks of this computer's machines, each as a file. QEMU shows them, so they need neither loop
// devices nor partition nodes. The machine must be off.
//
//     ShownVolumes volumes(disks, "/var/lib/zar/machines/web/volumes");
//     if (Rc rc = volumes.show(); rc.failed()) return rc;
//     for (std::size_t i = 0; i < volumes.files().size(); ++i) …   // they are read
//     rc = volumes.showToWrite(i);                                 // now that one is the only file
class ShownVolumes {
public:
    // The folder is there.
    ShownVolumes(std::vector<std::string> disks, std::string folder);
    ~ShownVolumes();
    ShownVolumes(const ShownVolumes&) = delete;
    ShownVolumes& operator=(const ShownVolumes&) = delete;

    Rc show();
    Rc showToWrite(std::size_t volume);
    const std::vector<std::string>& files() const { return files_; }
    // The index is one from show(). It stays valid after showToWrite(), when files() has a single
    // entry.
    const std::string& diskOf(std::size_t volume) const { return disks_[volumes_[volume].disk]; }
    Rc end();  // all that was written is on the disks

private:
    enum class Access : bool { read, write };
    Rc start(const std::vector<VolumePart>& parts, Access access);

    const std::vector<std::string> disks_;
    // process_ is the path of the file in which the daemon notes its process number; end() finds
    // the daemon by it.
    const std::string folder_, process_;
    std::vector<VolumePart> volumes_;
    std::vector<std::string> files_;
};

// In a list of settings a comma is written twice.
std::string quoted(std::string text) {
    // "a,b" becomes "a,,b". The step of 2 passes both commas; a step of 1 would find the new one
    // again and never end.
    for (std::size_t at = 0; (at = text.find(',', at)) != text.npos; at += 2) text.insert(at, 1, ',');
    return text;
}

// Whatever the command says is traced, also when it succeeds; every failure becomes targetFailed.
Rc run(std::vector<std::u16string> arguments) {
    std::string said;
    const bool good = psCmdSucceeds(std::move(arguments), said);
    if (!said.empty()) ZAR_TRACE(TR_VMRESTFILE, "ShownVolumes: %s\n", said);
    return good ? rc::success : rc::targetFailed;
}

ShownVolumes::ShownVolumes(std::vector<std::string> disks, std::string folder)
    : disks_(std::move(disks)), folder_(std::move(folder)), process_(folder_ + "/process") {}

ShownVolumes::~ShownVolumes() {
    (void)end();
}

// Builds one chain of nodes for each file shown: file0 is the image or device, disk0 its content,
// part0 a piece of that, and export0 puts the piece into the folder as "0". Several parts may lie
// on the same disk node.
Rc ShownVolumes::start(const std::vector<VolumePart>& parts, Access access) {
    std::vector<std::u16string> arguments = {u"qemu-storage-daemon", u"--daemonize", u"--pidfile",
                                             toUtf16(process_)};
    const auto add = [&](const char* option, const std::string& value) {
        arguments.push_back(toUtf16(option));
        arguments.push_back(toUtf16(value));
    };
    for (std::size_t i = 0; i < disks_.size(); ++i) {
        std::error_code error;
        // A regular file is read as qcow2, anything else as a raw block device. If the path can't
        // be examined, it counts as a device too.
        const bool isFile = std::filesystem::is_regular_file(disks_[i], error);
        add("--blockdev", formatNarrow("driver=%s,node-name=file%u,filename=%s",
                                       isFile ? "file" : "host_device", i, quoted(disks_[i])));
        add("--blockdev",
            formatNarrow("driver=%s,node-name=disk%u,file=file%u", isFile ? "qcow2" : "raw", i, i));
    }
    files_.clear();
    for (const VolumePart& part : parts) {
        const std::size_t i = files_.size();
        // The reference is good only until the next emplace_back(), which may move the strings; it
        // is not used beyond this round.
        const std::string& file = files_.emplace_back(formatNarrow("%s/%u", folder_, i));
        // A FUSE export needs an existing regular file as its mount point, so an empty one is
        // made.
        std::ofstream(file).flush();  // which the volume hides
        // A size of 0 stands for the whole disk, as show() asks for it. Otherwise a part at
        // 1048576 with 4096 bytes gives ",offset=1048576,size=4096".
        std::string place = part.size ? formatNarrow(",offset=%llu,size=%llu", part.at, part.size) : "";
        add("--blockdev", formatNarrow("driver=raw,node-name=part%u,file=disk%u%s", i, part.disk, place));
        add("--export", formatNarrow("type=fuse,id=export%u,node-name=part%u,mountpoint=%s,writable=%s", i, i,
                                     quoted(file), access == Access::write ? "on" : "off"));
    }
    // With --daemonize the command returns once the daemon has started up, so the files can be
    // opened right after this.
    return run(std::move(arguments));
}

// Works in two rounds: it shows the whole disks to find the volumes on them, ends that daemon, and
// starts another that shows each volume as a file of its own. From then on files() and volumes_
// have the same order.
Rc ShownVolumes::show() {
    std::vector<VolumePart> parts;
    for (std::size_t i = 0; i < disks_.size(); ++i) parts.push_back({i, 0, 0});
    if (const Rc rc = start(parts, Access::read); rc.failed()) return rc;
    std::vector<std::ifstream> open;
    std::vector<ReadableDisk> readable;
    // All streams are opened before the next loop takes references to them; a later emplace_back()
    // could move them away from under the readers.
    for (const std::string& file : files_) open.emplace_back(file, std::ios::binary);
    for (std::size_t i = 0; i < files_.size(); ++i) {
        std::error_code error;
        readable.push_back({static_cast<std::uint32_t>(i + 1), std::filesystem::file_size(files_[i], error),
                            [&disk = open[i]](std::uint64_t at, std::span<std::uint8_t> room) {
                                // A read beyond the end leaves the stream in a failed state, in
                                // which the next seek and read would fail too.
                                disk.clear();
                                disk.seekg(static_cast<std::streamoff>(at));
                                return bool(disk.read(reinterpret_cast<char*>(room.data()),
                                                      static_cast<std::streamsize>(room.size())));
                            }});
    }
    volumes_.clear();
    // A volume made of several parts is left out: start() gives each file one stretch of one disk.
    for (const DiskVolume& volume : findVolumes(readable))
        if (volume.parts.size() == 1) volumes_.push_back(volume.parts.front());
    // The streams are closed before the daemon that serves their files goes. The readers above
    // refer to them and must not be called after this.
    open.clear();
    if (const Rc rc = end(); rc.failed()) return rc;
    return start(volumes_, Access::read);
}

// QEMU lets only one part of a disk be written to at a time.
Rc ShownVolumes::showToWrite(std::size_t volume) {
    // The reading daemon has to be gone first, since the new one uses the same process file and
    // the same file name "0".
    if (const Rc rc = end(); rc.failed()) return rc;
    return start({volumes_[volume]}, Access::write);
}

Rc ShownVolumes::end() {
    std::string id;
    std::ifstream(process_) >> id;
    // No process number means that no daemon runs. That is success, so end() may be called again,
    // as the destructor does.
    if (id.empty()) return {};
    if (const Rc rc = run({u"kill", toUtf16(id)}); rc.failed()) return rc;
    // It removes the file with its number when all is written.
    std::error_code error;
    // Looks at /proc as well, so a daemon that died without removing its file is not waited for.
    // There is no time limit; a failing delay also ends the wait.
    while (std::filesystem::exists(process_, error) && std::filesystem::exists("/proc/" + id, error))
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(10)); rc.failed()) return rc;
    return {};
}

struct BootVolume {
    std::size_t volume = 0;
    const char16_t* hive = nullptr;
    std::string content;  // of the hive
};

// The first volume with a readable hive wins, and each is tried with both spellings of the path.
// The content is kept in memory because the files it came from vanish when the volume is shown to
// be written to.
Rc findBootVolume(ShownVolumes& volumes, BootVolume& found) {
    if (const Rc rc = volumes.show(); rc.failed()) return rc;
    for (std::size_t i = 0; i < volumes.files().size(); ++i)
        for (const char16_t* const hive : hives)
            if (readFrom(volumes.files()[i], hive, found.content)) {
                found.volume = i;
                found.hive = hive;
                return {};
            }
    return rc::directoryUnprotected;
}

}  // namespace

Rc RepairOnDisks::PerformRegistryModification(const std::string& machine,
                                              const std::vector<std::string>& disks,
                                              std::u16string_view guest, std::u16string_view folder) {
    // The working folder takes the shown files, the daemon's process file and the copy of the hive
    // alike.
    ShownVolumes volumes(disks, typedPathOf(folder));
    BootVolume boot;
    tellStep(2131, machine);
    tellStep(12087, machine);
    Rc rc = findBootVolume(volumes, boot);
    if (rc.ok()) {
        tellStep(2134, machine, volumes.diskOf(boot.volume));
        tellStep(2132, machine);
        rc = volumes.showToWrite(boot.volume);
        // Only one volume is shown now, so it is files().front(), whatever its index was among
        // those that were read.
        if (rc.ok() && !repair(volumes.files().front(), boot.hive, boot.content, guest, folder))
            rc = rc::directoryUnprotected;
    } else {
        nlPrintf(2133, machine);
    }
    tellStep(12091, machine);
    // What was written counts only once the daemon has ended well, so a failure here fails the
    // whole repair. An earlier failure takes precedence, as it tells the cause.
    const Rc ended = volumes.end();
    return rc.ok() ? ended : rc;
}

}  // namespace zar
