// What a backup asks of the host of virtual machines, step by step, for the script vm_snapshots:
//
//     vm_snapshot MACHINE ID CHANGES [WHOLE]
//
// takes a snapshot and writes what has changed since the id, or all that is in use for "*", into CHANGES, and
// the whole disk into WHOLE. Says "taken ID" once the snapshot stands, and goes on when its input ends.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <string>
#include <vector>

#include "image/plugin_services.h"
#include "platform/text/text.h"
#include "vm/host/exports.h"

using namespace zar;

namespace {

std::int16_t stateFolder(char* room, std::size_t size) {
    return std::snprintf(room, size, "%s/vm", std::getenv("ZAR_HOME")) < static_cast<int>(size) ? 0 : 1;
}
void log(const char* text) {
    std::cout << text << std::endl;
}
constexpr ClientUtil services{2,       nullptr,     nullptr, nullptr, nullptr,
                              nullptr, stateFolder, log,     nullptr, nullptr};

void check(Rc rc) {
    if (rc.ok()) return;
    std::cout << "failed " << rc.number() << ' ' << visdkGetLastSOAPError() << std::endl;
    std::exit(1);
}

void copy(OpenDisk* disk, const std::vector<vmExtent>& areas, std::uint64_t size, const char* file) {
    constexpr std::uint64_t piece = 8192;
    std::ofstream(file, std::ios::app);
    std::fstream out(file, std::ios::in | std::ios::out | std::ios::binary);
    std::vector<char> bytes(piece * diskSectorSize);
    for (const vmExtent& area : areas)
        for (std::uint64_t at = area.start; at < area.end(); at += piece) {
            const std::uint64_t count = std::min(piece, area.end() - at);
            check(vddksdkRead(disk, at, count, bytes.data()));
            out.seekp(static_cast<std::streamoff>(at * diskSectorSize));
            out.write(bytes.data(), static_cast<std::streamsize>(count * diskSectorSize));
        }
    out.close();
    if (truncate(file, static_cast<off_t>(size * diskSectorSize)) < 0) check(Rc(1));
}

}  // namespace

int main(int count, char** words) {
    if (count < 4) return 2;
    VimBinding* binding = nullptr;
    DiskLibrary* library = nullptr;
    check(visdkInitDLL("", "", "", "", "", 0, "", 0, 'D', 0, &services, 0, 0, 0));
    check(visdkInitInstance(&binding));
    check(visdkGetServiceContent(binding, u""));
    check(vddksdkInitInstance(u"", u"", Secret(), &library));
    std::vector<viEntry> machines;
    check(visdkAllVmProperties(binding, machines, 0));
    const auto machine =
        std::ranges::find(machines, toUtf16(words[1]), [](const viEntry& m) { return m.vmName.view(); });
    if (machine == machines.end()) return 3;

    Reference snapshot = nullptr;
    // As often as a backup tries it: a guest at work may be slow to stand still.
    const auto take = [&] {
        return visdkCreateUniqueVmSnapshotMoRef(binding, "test", "test", machine->vmMoRefP, snapshot, 180,
                                                true);
    };
    const Rc first = take();
    check(first.ok() ? first : take());
    std::vector<VmDiskDevice> disks;
    check(visdkGetVMDKHardwareDeviceInfo(binding, snapshot, disks, nullptr));
    std::cout << "taken " << disks.at(0).currentChangeId << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
    }

    disks[0].changeId = words[2];
    check(visdkCollectShapshotChangedDiskAreas(binding, snapshot, disks));
    DiskConnection* connection = nullptr;
    OpenDisk* disk = nullptr;
    check(vddksdkConnectEx(machine->vmMoRefP->value, snapshot->value, "", connection, true));
    check(vddksdkOpen(connection, disks[0].path, 4, "", disk));
    copy(disk, disks[0].extents, disks[0].capacity, words[3]);
    if (count > 4) copy(disk, {{0, disks[0].capacity}}, disks[0].capacity, words[4]);
    std::cout << "read " << disks[0].changed << std::endl;
    check(vddksdkClose(disk));
    check(vddksdkCleanup(connection));
    check(visdkRemoveVmSnapshot(binding, snapshot, true));
}
