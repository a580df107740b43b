// Copies of folders with all that is in them, as it is: owners, rights, attributes, dates, and what has
// several names. Whoever exchanges names meanwhile gets nothing by that: each object is read by the
// descriptor that tells whose it is, found in the open folder above it, and no link is followed.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

class TreeCopy : NoCopy {
public:
    enum class Mounts { stayEmpty, comeAlong };  // what is mounted in a folder that is copied
    // `goesOn` is asked now and then: false ends the copy. `to`: nobody else may enter it meanwhile.
    TreeCopy(const Descriptor& to, Mounts mounts, std::function<bool()> goesOn = {})
        : to_(to), mounts_(mounts), goesOn_(std::move(goesOn)) {}

    // What is opened, by O_PATH, gets this name; in a folder one thing may stay out. What vanishes meanwhile
    // is no failure. Answers 0 or an errno.
    int add(const Descriptor& object, const std::string& name, std::string_view without = {});

private:
    int copy(const Descriptor& object, const Descriptor& in, const std::string& path,
             std::string_view without);
    int copyFolder(const Descriptor& object, const Descriptor& in, const std::string& path,
                   std::string_view without);
    int copyFile(const Descriptor& object, const Descriptor& in, const std::string& path);

    const Descriptor& to_;
    const Mounts mounts_;
    const std::function<bool()> goesOn_;
    dev_t disk_ = 0;
    std::map<std::pair<dev_t, ino_t>, std::string> names_;  // in `to`, of files that have more than one
};

}  // namespace zar
