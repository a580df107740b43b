// A whole machine in a temporary folder, for tests of every room. Drive C: is
// the folder "C" in it; all of it is gone when the object ends.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>

#include "platform/current.h"
#include "platform/machine.h"

namespace zar {

class TestMachine {
public:
    TestMachine() : folder_(makeFolder()), machine_(folder_ + "/machine"), present_(machine_) {
        std::filesystem::create_directory(folder_ + "/C");
        machine_.paths().mapDrive(u'C', folder_ + "/C");
        machine_.saveDrives();
    }
    ~TestMachine() {
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }

    Machine& machine() { return machine_; }
    const Machine& machine() const { return machine_; }
    const std::string& folder() const { return folder_; }  // Linux path; holds "C" and "machine"

    // The Linux path of a name on drive C:, "a/b" for C:\a\b.
    std::string linuxPath(std::string_view name) const { return folder_ + "/C/" + std::string(name); }

    // Makes, or reads, a file on drive C: without the platform layer. Folders on its way are made.
    void write(std::string_view name, std::string_view content) const {
        const std::filesystem::path path = linuxPath(name);
        std::filesystem::create_directories(path.parent_path());
        std::ofstream out(path, std::ios::binary | std::ios::trunc);
        out.write(content.data(), static_cast<std::streamsize>(content.size()));
        ASSERT_TRUE(out.flush()) << path;
    }
    std::string read(std::string_view name) const {
        std::ifstream in(linuxPath(name), std::ios::binary);
        std::ostringstream content;
        content << in.rdbuf();
        return content.str();
    }
    bool exists(std::string_view name) const {
        return std::filesystem::exists(std::filesystem::symlink_status(linuxPath(name)));
    }

private:
    static std::string makeFolder() {
        std::string folder = std::filesystem::temp_directory_path() / "zar-test-XXXXXX";
        if (!mkdtemp(folder.data())) ADD_FAILURE() << "no temporary folder at " << folder;
        return folder;
    }

    std::string folder_;
    Machine machine_;
    Present<Machine> present_;
};

}  // namespace zar
