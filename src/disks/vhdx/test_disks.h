// VHDX files for tests, and the tools that judge them: qemu-img for single files with sectors of 512 bytes,
// vhdimount for chains and other sectors. Neither knows our code.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "disks/vhdx/disk_chain.h"
#include "platform/test_machine.h"

namespace zar {

inline bool haveCommand(const std::string& name) {
    return std::system(("command -v " + name + " >/dev/null 2>&1").c_str()) == 0;
}
inline bool run(const std::string& command) {
    return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
}

inline std::vector<std::uint8_t> randomBytes(std::size_t size, unsigned seed) {
    std::mt19937_64 random(seed);
    std::vector<std::uint8_t> bytes(size + 8);
    for (std::size_t i = 0; i < size; i += 8) {
        const std::uint64_t value = random();
        std::memcpy(bytes.data() + i, &value, sizeof value);
    }
    bytes.resize(size);
    return bytes;
}

inline std::vector<std::uint8_t> contentOf(std::u16string_view path) {
    DiskChain chain;
    if (const Rc rc = chain.open(path); rc.failed()) {
        ADD_FAILURE() << "can't open the disk, rc = " << rc.number();
        return {};
    }
    std::vector<std::uint8_t> bytes(chain.size());
    EXPECT_TRUE(chain.read(0, bytes).ok());
    return bytes;
}

// A new file on top of a disk; it has the same size and sectors.
inline void makeChild(std::u16string_view path, std::u16string_view parentPath,
                      std::uint32_t blockSize = 1 << 20) {
    VhdxFile parent;
    ASSERT_TRUE(parent.open(parentPath).ok());
    NewVhdx disk;
    disk.size = parent.facts().virtualSize;
    disk.page83 = parent.facts().page83;
    disk.blockSize = blockSize;
    disk.logicalSectorSize = parent.facts().logicalSectorSize;
    disk.parent = parentKeys(path, parent);
    ASSERT_TRUE(VhdxFile::create(path, disk).ok());
}

inline void writeTo(std::u16string_view path, std::uint64_t offset, std::span<const std::uint8_t> bytes) {
    VhdxFile file;
    ASSERT_TRUE(file.open(path, VhdxFile::Use::write).ok());
    ASSERT_TRUE(file.write(offset, bytes).ok());
    ASSERT_TRUE(file.close().ok());
}

inline bool canJudge() {
    return haveCommand("vhdimount") && access("/dev/fuse", R_OK | W_OK) == 0;
}
// What vhdimount shows of a file on drive C:.
inline std::string shownByVhdimount(const TestMachine& machine, const std::string& name) {
    const std::string at = machine.folder() + "/mount";
    std::filesystem::create_directories(at);
    if (!run("vhdimount '" + machine.linuxPath(name) + "' " + at)) return {};
    std::size_t files = 0;  // of the chain; the last one is the disk
    while (std::filesystem::exists(at + "/vhdi" + std::to_string(files + 1))) ++files;
    std::ifstream in(at + "/vhdi" + std::to_string(files), std::ios::binary);
    std::ostringstream content;
    content << in.rdbuf();
    in.close();
    run("umount " + at + " || fusermount -u " + at);
    return content.str();
}

}  // namespace zar
