// Hears of every change in whole file systems, whoever makes it: the kernel keeps what happened
// until somebody reads it. Needs the rights of an administrator.
//
// A change is a name in a directory. Directories are known by the kernel's handles, which stay
// theirs wherever they are moved; changed_paths.h finds out where they are now.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"

namespace zar {

struct FileChange {
    std::uint32_t fileSystem = 0;  // ChangeWatch's number for it; 0: changes were lost, of any one
    std::string directory, name;   // no name: the directory itself; neither: of a file without a known name
    std::string file;              // the handle of what the name led to
    bool named = false;            // the name came, went or moved
    bool contents = false;         // data or attributes
    bool onlyLinks = false;        // without a known name: perhaps only another of its names came or went
    bool isDirectory = false;
};

// Of a file or directory, behind symbolic links. Empty when there is none.
std::string handleOf(const std::string& path);

class ChangeWatch {
public:
    // Takes over what another process has kept open, with the numbers that it gave. Not open(), with
    // errno set, when the kernel refuses.
    explicit ChangeWatch(Descriptor kept = {});
    bool open() const { return events_.open(); }
    const Descriptor& descriptor() const { return events_; }

    // From now on the changes of the file system that holds the directory are kept, under this
    // number. A file system that was unmounted since gets another one. 0 when it can't be watched.
    std::uint32_t watch(const std::string& directory);
    // The number as long as it was watched all the time; never begins.
    std::uint32_t watched(const std::string& directory) const;

    bool hasNews() const;
    // All that happened until now.
    void read(const std::function<void(FileChange&&)>& take);

    using Numbers = std::map<std::uint64_t, std::uint32_t>;  // by the kernel's id of the file system
    const Numbers& numbers() const { return numbers_; }
    void takeOver(Numbers numbers, std::uint32_t last);
    std::uint32_t lastNumber() const { return last_; }

private:
    bool isMarked(const std::string& directory) const;
    FileChange changeOf(std::uint64_t mask, std::string_view records) const;

    Descriptor events_;
    Numbers numbers_;
    std::uint32_t last_ = 0;
    std::unique_ptr<char[]> buffer_;
};

}  // namespace zar
