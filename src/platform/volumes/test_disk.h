// A disk with a file system of its own, mounted for this test alone and gone with its process:
//
//     TestDisk disk("btrfs");
//     if (!disk.good()) GTEST_SKIP() << disk.needs();
#pragma once

#include <fcntl.h>
#include <sched.h>
#include <stdlib.h>
#include <sys/mount.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <utility>

#include "platform/volumes/disks/raw_volume.h"

namespace zar {

class TestDisk {
public:
    // The image lies in `folder`, where it keeps its name when the test needs one.
    explicit TestDisk(std::string type, const std::string& folder = {}, const std::string& imageName = {})
        : type_(std::move(type)) {
        if (!ownMountTable()) return;
        const std::string temporary = std::filesystem::temp_directory_path();
        image_ =
            (folder.empty() ? temporary : folder) + "/" + (imageName.empty() ? "disk-XXXXXX" : imageName);
        const int file = imageName.empty() ? mkostemp(image_.data(), O_CLOEXEC)
                                           : ::open(image_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (file < 0) return;
        constexpr off_t size = off_t{2} << 30;  // only what is written takes room
        const bool made = ftruncate(file, size) == 0 && makeFileSystem() && attach(file);
        ::close(file);
        if (imageName.empty()) unlink(image_.c_str());
        std::string place = temporary + "/zar-disk-XXXXXX";
        if (!made || !mkdtemp(place.data())) return;
        if (::mount(device_.c_str(), place.c_str(), type_.c_str(), 0, nullptr) == 0) directory_ = place;
        if (directory_.empty()) rmdir(place.c_str());
        loop_.close();  // the mount holds it now
    }
    ~TestDisk() {
        if (directory_.empty()) return;
        umount2(directory_.c_str(), MNT_DETACH);
        rmdir(directory_.c_str());
    }
    TestDisk(const TestDisk&) = delete;
    TestDisk& operator=(const TestDisk&) = delete;

    bool good() const { return !directory_.empty(); }
    std::string needs() const { return "needs root, loop devices and " + type_; }

    const std::string& directory() const { return directory_; }
    const std::string& device() const { return device_; }  // "/dev/loop3"
    const std::string& image() const { return image_; }

private:
    // Threads and programs that start later have it, too.
    static bool ownMountTable() {
        static const bool own =
            unshare(CLONE_NEWNS) == 0 && ::mount("", "/", "", MS_REC | MS_PRIVATE, nullptr) == 0;
        return own;
    }

    bool makeFileSystem() const {
        const std::string quiet = type_ == "ext4" ? " -qF " : type_ == "xfs" ? " -qf " : " -q ";
        const std::string path = "PATH=$PATH:/usr/sbin:/sbin ";
        return std::system((path + "mkfs." + type_ + quiet + image_ + " >/dev/null 2>&1").c_str()) == 0;
    }

    bool attach(int file) {
        loop_ = attachLoop(file, image_, LoopUse::readWrite, device_);
        return loop_.open();
    }

    const std::string type_;
    std::string image_, device_, directory_;
    Descriptor loop_;
};

}  // namespace zar
