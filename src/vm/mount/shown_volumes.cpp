/*
 * Shows the volumes on disk images or devices as plain files in a folder, through FUSE exports of
 * qemu-storage-daemon. show() runs the daemon twice: first with whole disks, to find the volumes,
 * then with one file for each volume it kept. showToWrite() picks from that list, so show() comes
 * first. end() finds the running daemon by its process file.
 */
#include "vm/mount/shown_volumes.h"

#include <chrono>
#include <filesystem>
#include <fstream>
#include <utility>

#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"
#include "vm/mount/codes.h"

namespace zar {
namespace {

// In a list of settings a comma is written twice.
std::string quoted(std::string text) {
    // Steps over both commas, or the second would be found and doubled without end: a,b becomes
    // a,,b and the search goes on at b.
    for (std::size_t at = 0; (at = text.find(',', at)) != text.npos; at += 2) text.insert(at, 1, ',');
    return text;
}

Rc run(std::vector<std::u16string> arguments) {
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    if (!result.output.empty()) ZAR_TRACE(TR_VMRESTFILE, "ShownVolumes: %s\n", result.output);
    return rc.ok() && result.status == 0 ? rc::success : rc::targetFailed;
}

}  // namespace

ShownVolumes::ShownVolumes(std::vector<std::string> disks, std::string folder)
    : disks_(std::move(disks)), folder_(std::move(folder)), process_(folder_ + "/process") {}

ShownVolumes::~ShownVolumes() {
    (void)end();
}

Rc ShownVolumes::start(const std::vector<VolumePart>& parts, Access access) {
    // With --daemonize the command returns when the daemon is up or has failed, so its status
    // tells whether the files are there.
    std::vector<std::u16string> arguments = {u"qemu-storage-daemon", u"--daemonize", u"--pidfile",
                                             toUtf16(process_)};
    const auto add = [&](const char* option, const std::string& value) {
        arguments.push_back(toUtf16(option));
        arguments.push_back(toUtf16(value));
    };
    for (std::size_t i = 0; i < disks_.size(); ++i) {
        std::error_code error;
        const bool isFile = std::filesystem::is_regular_file(disks_[i], error);
        add("--blockdev", formatNarrow("driver=%s,node-name=file%u,filename=%s",
                                       isFile ? "file" : "host_device", i, quoted(disks_[i])));
        add("--blockdev",
            formatNarrow("driver=%s,node-name=disk%u,file=file%u", isFile ? "qcow2" : "raw", i, i));
    }
    files_.clear();
    for (const VolumePart& part : parts) {
        const std::size_t i = files_.size();
        const std::string& file = files_.emplace_back(formatNarrow("%s/%u", folder_, i));
        // A FUSE export is mounted over a regular file, which must exist already.
        std::ofstream(file).flush();  // which the volume hides
        // Size 0 means the whole disk, as in the first start of show(). A part at 1048576 of size
        // 4096 gets ",offset=1048576,size=4096".
        std::string place = part.size ? formatNarrow(",offset=%llu,size=%llu", part.at, part.size) : "";
        add("--blockdev", formatNarrow("driver=raw,node-name=part%u,file=disk%u%s", i, part.disk, place));
        add("--export", formatNarrow("type=fuse,id=export%u,node-name=part%u,mountpoint=%s,writable=%s", i, i,
                                     quoted(file), access == Access::write ? "on" : "off"));
    }
    return run(std::move(arguments));
}

Rc ShownVolumes::show() {
    std::vector<VolumePart> parts;
    for (std::size_t i = 0; i < disks_.size(); ++i) parts.push_back({i, 0, 0});
    if (const Rc rc = start(parts, Access::read); rc.failed()) return rc;
    std::vector<std::ifstream> open;
    std::vector<ReadableDisk> readable;
    for (const std::string& file : files_) open.emplace_back(file, std::ios::binary);
    for (std::size_t i = 0; i < files_.size(); ++i) {
        std::error_code error;
        readable.push_back({static_cast<std::uint32_t>(i + 1), std::filesystem::file_size(files_[i], error),
                            [&disk = open[i]](std::uint64_t at, std::span<std::uint8_t> room) {
                                // A read past the end leaves the stream failed, and without this
                                // the next seekg() would fail too.
                                disk.clear();
                                disk.seekg(static_cast<std::streamoff>(at));
                                return bool(disk.read(reinterpret_cast<char*>(room.data()),
                                                      static_cast<std::streamsize>(room.size())));
                            }});
    }
    volumes_.clear();
    // A volume of several parts is not one range of a disk, so it is left out.
    for (const DiskVolume& volume : findVolumes(readable))
        if (volume.parts.size() == 1) volumes_.push_back(volume.parts.front());
    // Nothing may hold the exported files open when the daemon ends. It has to be gone before the
    // second start, which uses the same file names and process file.
    open.clear();
    if (const Rc rc = end(); rc.failed()) return rc;
    return start(volumes_, Access::read);
}

// QEMU lets only one part of a disk be written to at a time.
Rc ShownVolumes::showToWrite(std::size_t volume) {
    if (const Rc rc = end(); rc.failed()) return rc;
    // The index must be one of the volumes that show() kept. Whichever it is, the volume is now
    // file 0 in the folder, as the only part.
    return start({volumes_[volume]}, Access::write);
}

Rc ShownVolumes::end() {
    std::string id;
    std::ifstream(process_) >> id;
    if (id.empty()) return {};
    if (const Rc rc = run({u"kill", toUtf16(id)}); rc.failed()) return rc;
    // It removes the file with its number when all is written.
    std::error_code error;
    // The kill command does not wait for the daemon to end, so this does. A daemon that died
    // without removing its file ends the wait too, as its /proc entry is gone.
    while (std::filesystem::exists(process_, error) && std::filesystem::exists("/proc/" + id, error))
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(10)); rc.failed()) return rc;
    return {};
}

}  // namespace zar
