// Folders that others may reach through this process, while somebody who lives on this machine may
// change what is in them at any moment. As long as a fence stands, every name below such a folder is
// looked up from the folder itself: a link that leads out of it is an error, whenever it was put there.
//
//     const Fences stand({"/srv/exchange"});
//     writeForAnother(u"C:\\srv\\exchange\\letters\\may");
//
// The last name of a path may be a link: it is acted on, and never followed.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"

namespace zar {

class LinuxPath;

class Fences {
public:
    // Absolute paths without links. One that has become a link since, or is gone, is closed: nothing
    // in it is found.
    explicit Fences(const std::vector<std::string>& folders);
    ~Fences();
    Fences(const Fences&) = delete;
    Fences& operator=(const Fences&) = delete;

    struct Folder {
        std::string path;
        Descriptor top;  // not open: closed
    };

private:
    std::vector<std::shared_ptr<const Folder>> folders_;
};

// The fenced folder that a path without links lies in; null for any other one.
std::shared_ptr<const Fences::Folder> fenceAround(std::string_view path);

// The directory that the last name of the path is in. Not open, with errno set, when it can't be
// reached inside the fence.
Descriptor directoryInFence(const Fences::Folder& fence, std::string_view path);

// Whether the path leads through such a directory.
bool isFenced(const LinuxPath& path);

// Not open, with errno set, when a link is on the way.
Descriptor openWithoutLinks(const std::string& directory);

}  // namespace zar
