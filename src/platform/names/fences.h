// Folders that others may reach through this process, while somebody who lives on this machine may
// change what is in them at any moment. As long as a fence stands, every name below such a folder is
// looked up from the folder itself: a link that leads out of it, or isn't trusted, is an error, whenever it
// was put there.
//
//     const Fences stand({"/srv/exchange"});
//     writeForAnother(u"C:\\srv\\exchange\\letters\\may");
//
// The last name of a path may be a link: it is acted on, and never followed.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/current.h"
#include "platform/files/descriptor.h"
#include "platform/files/folder.h"
#include "platform/types.h"

// A link that somebody else could have put there is on the way.
inline constexpr DWORD ERROR_UNTRUSTED_MOUNT_POINT = 448;

namespace zar {

class Fences : NoCopy {
public:
    // Absolute paths without links. One that has become a link since, or is gone, is closed: nothing
    // in it is found.
    explicit Fences(const std::vector<std::string>& folders);
    ~Fences();

    struct Folder {
        std::string path;
        Descriptor top;  // not open: closed
    };

private:
    std::vector<std::shared_ptr<const Folder>> folders_;
};

// Whether what this user has put somewhere may lead this process: root, whom it works for, and who
// called it with "sudo".
bool isTrusted(uid_t user);

// Whether only such a user can have put this link into the folder, and the folder to where it is. One of who
// called root leads to what is his.
bool isTrustedLink(const Descriptor& folder, const Descriptor& link);

// As long as one stands, links that others have put somewhere are gone through as well.
class OthersLinksLead : public StandingRule<OthersLinksLead> {};

// For LinuxPath: the folder that has the object, and its name there, "." for the folder itself. Only trusted
// links lead there, and from the last name on as well when that is asked for and something is there. Not
// open, with errno set; EXDEV: a link of somebody else is on the way.
Descriptor folderAround(std::string_view path, Folder::Links links, std::string& name);
// The same of a path without links that lies in a fenced folder; nothing for any other one. Not open when it
// can't be reached inside the fence.
std::optional<Descriptor> folderInFence(std::string_view path, std::string& name);

// Makes what is missing of a folder; `outermost` is the first that was. Answers 0 or a Win32 code.
DWORD makeFolders(const std::string& folder, std::string& outermost);
// Of errno, when one of these has failed.
DWORD whyNotReached();

}  // namespace zar
