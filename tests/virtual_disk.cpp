// VHDX files as no other program here makes them, for scripts: chains, and sectors of 4096 bytes.
//
//     virtual_disk new FILE BYTES SECTOR
//     virtual_disk child PARENT FILE          a file on top of another, for what differs
//     virtual_disk write FILE AT <BYTES       whole sectors
//     virtual_disk read FILE >BYTES           the disk, through all parents
#include <cstdio>
#include <iostream>
#include <iterator>
#include <string>

#include "disks/vhdx/disk_chain.h"
#include "platform/names/path_map.h"

using namespace zar;

namespace {

Rc makeChild(const std::u16string& parentPath, const std::u16string& path) {
    VhdxFile parent;
    if (const Rc rc = parent.open(parentPath); rc.failed()) return rc;
    NewVhdx disk;
    disk.size = parent.facts().virtualSize;
    disk.blockSize = 1 << 20;
    disk.logicalSectorSize = parent.facts().logicalSectorSize;
    disk.page83 = parent.facts().page83;
    disk.parent = parentKeys(path, parent);
    return VhdxFile::create(path, disk);
}

Rc writeTo(const std::u16string& path, std::uint64_t at) {
    const std::string bytes{std::istreambuf_iterator<char>(std::cin), {}};
    VhdxFile file;
    if (const Rc rc = file.open(path, VhdxFile::Use::write); rc.failed()) return rc;
    if (const Rc rc = file.write(at, {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
        rc.failed())
        return rc;
    return file.close();
}

Rc readAll(const std::u16string& path) {
    DiskChain chain;
    if (const Rc rc = chain.open(path); rc.failed()) return rc;
    std::vector<std::uint8_t> bytes(1 << 20);
    for (std::uint64_t at = 0; at < chain.size(); at += bytes.size()) {
        bytes.resize(std::min<std::uint64_t>(bytes.size(), chain.size() - at));
        if (const Rc rc = chain.read(at, bytes); rc.failed()) return rc;
        std::fwrite(bytes.data(), 1, bytes.size(), stdout);
    }
    return {};
}

}  // namespace

int main(int count, char** words) {
    const std::string what = count > 2 ? words[1] : "";
    const std::u16string first = windowsPathOf(count > 2 ? words[2] : "");
    Rc rc(-1);
    if (what == "new" && count == 5) {
        NewVhdx disk;
        disk.size = std::stoull(words[3]);
        disk.blockSize = 1 << 20;
        disk.logicalSectorSize = static_cast<std::uint32_t>(std::stoul(words[4]));
        rc = VhdxFile::create(first, disk);
    }
    if (what == "child" && count == 4) rc = makeChild(first, windowsPathOf(words[3]));
    if (what == "write" && count == 4) rc = writeTo(first, std::stoull(words[3]));
    if (what == "read" && count == 3) rc = readAll(first);
    if (rc.failed()) std::fprintf(stderr, "%s: %d\n", what.c_str(), rc.number());
    return rc.failed();
}
