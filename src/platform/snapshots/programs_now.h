// What runs on this machine, as one look through /proc has found it. Who asks several times in a row, as for
// each of a hundred names, asks the same one.
//
// A program in a container has other names for its files than this machine, and may mean another file by one
// that is here, too. Paths that come from here are this machine's.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/snapshots/owner.h"
#include "platform/types.h"
#include "platform/volumes/mount_table.h"

namespace zar {

struct Wanted;

class ProgramsNow {
public:
    struct Program {
        std::string process;  // its number
        std::string name;
    };
    struct OpenFile {
        std::string link;  // in /proc
        std::string path;  // where it lies here, unless another one has come there
    };

    const std::vector<Program>& all();
    const std::vector<OpenFile>& openFiles();  // but for this process's own

    // Where a file lies here that a process has at this path: on the same device at the same place, as often
    // as that is mounted here, or nowhere. `isText`: the path stands in a link on a disk, not in /proc.
    std::vector<std::string> placesHere(const std::string& process, std::string path, bool isText = false);

    // What commands of writers have answered and listed, by what they were asked.
    struct Listed {
        DWORD error;
        std::string output;
    };
    Listed listed(const std::string& question, auto ask) {
        {
            const std::lock_guard lock(mutex_);
            if (const auto known = listed_.find(question); known != listed_.end()) return known->second;
        }
        Listed answer = ask();
        const std::lock_guard lock(mutex_);
        return listed_.emplace(question, std::move(answer)).first->second;
    }

    // Whether who runs a process has more links to folders than anybody looks at.
    bool haveTooManyLinks(const std::string& process, std::size_t more);

private:
    struct View {
        bool isOwn;
        std::string root;
        const std::vector<MountedFileSystem>* mounts;
    };
    View viewOf(const std::string& process);
    std::vector<std::string> placesHere(const View& view, std::string path, bool isText) const;

    const std::vector<MountedFileSystem> own_ = mountsOfProcess("self");
    std::mutex mutex_;
    std::map<std::string, std::vector<MountedFileSystem>> others_;  // by their name spaces and roots
    std::map<std::string, Listed> listed_;
    std::mutex looking_;
    std::optional<std::vector<Program>> programs_;
    std::optional<std::vector<OpenFile>> files_;
    Shares links_{10'000};
};

// What a process has open, by the paths that the system has for it: from the top of all mounts on.
std::vector<ProgramsNow::OpenFile> openFilesOf(const std::string& process);

// Whether processes have other numbers for a program than here: what it has written down about one means none
// of this machine's.
bool isInContainer(const std::string& process);

// Ordinary files below what is wanted that programs have open, each once, by their live paths. Those of this
// process are left out: closing one of them here would take the locks of who works with it. Without the right
// to look at other people's programs, one's own.
std::vector<std::string> openFiles(const Wanted& wanted);

// Whether another program of this user has something open, by the path that the kernel has for it.
bool isOpenInOwnPrograms(std::string_view path);

// Where databases run whose files are worth something only together: nobody else can change one of them under
// their programs. Folders as this machine has them, also of those in containers, without links; and their
// table spaces.
std::vector<std::string> foldersOfRunningDatabases(ProgramsNow& now);

}  // namespace zar
