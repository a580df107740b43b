#include "platform/names/guarded_open.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <string_view>
#include <utility>
#include <vector>

namespace zar {
namespace {

Descriptor byKernel(int from, const std::string& path, int flags, std::uint64_t resolve) {
    open_how how = {};
    how.flags = static_cast<unsigned>(flags);
    how.resolve = resolve;
    // After a rename on the way the kernel can't tell, and asks for another try.
    for (int attempt = 0;; ++attempt) {
        const long file = syscall(SYS_openat2, from, path.c_str(), &how, sizeof how);
        if (file >= 0 || errno != EAGAIN || attempt == 100) return Descriptor(static_cast<int>(file));
    }
}

bool fail(int error) {
    errno = error;
    return false;
}

std::string mountOf(int file) {
    std::ifstream facts("/proc/self/fdinfo/" + std::to_string(file));
    for (std::string line; std::getline(facts, line);)
        if (line.starts_with("mnt_id:")) return line;
    return {};
}

class Way {
public:
    Way(int from, std::uint64_t resolve, MayLead* mayLead = nullptr)
        : from_(from), resolve_(resolve), mayLead_(mayLead) {}

    Descriptor open(std::string_view path, int flags) {
        return go(path, flags) ? std::move(file_) : Descriptor();
    }

private:
    static constexpr int folder = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;

    bool go(std::string_view path, int flags) {
        if (path.empty()) return fail(ENOENT);
        if (!enter(openat(from_, ".", folder)) || !add(path)) return false;
        if (resolve_ & RESOLVE_NO_XDEV) mount_ = mountOf(folders_.back().number());
        for (int links = 0; !names_.empty();) {
            const std::string name = std::move(names_.back());
            names_.pop_back();
            const bool isLast = names_.empty();
            if (name == "." && !isLast) continue;
            if (!isLast && name != ".." && enter(openat(here(), name.c_str(), folder))) continue;
            const int reason = errno;
            std::string target(PATH_MAX, 0);
            const Descriptor link(openat(here(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
            const ssize_t size = readlinkat(link.number(), "", target.data(), target.size());
            if (size >= 0 && !(isLast && flags & O_NOFOLLOW)) {
                target.resize(static_cast<std::size_t>(size));
                if (resolve_ & RESOLVE_NO_SYMLINKS || ++links > 40 || isMagic(target)) return fail(ELOOP);
                if (mayLead_ && !mayLead_(folders_.back(), link)) return fail(EXDEV);
                if (!add(target)) return false;
            } else if (name == "..") {
                if (!leave()) return false;
                if (isLast) return last(".", flags);
            } else if (isLast) {
                return last(name.c_str(), flags);
            } else {
                return fail(reason);
            }
        }
        return last(".", flags);
    }

    int here() const { return folders_.back().number(); }

    bool isAllowed(int file) {
        if (file < 0 || mount_.empty() || mountOf(file) == mount_) return file >= 0;
        close(file);
        return fail(EXDEV);
    }

    bool enter(int next) {
        if (!isAllowed(next)) return false;
        if (!isBounded()) folders_.clear();
        folders_.emplace_back(next);
        return true;
    }

    // Only then the way back counts.
    bool isBounded() const { return resolve_ & (RESOLVE_IN_ROOT | RESOLVE_BENEATH); }

    bool leave() {
        if (folders_.size() > 1) {
            folders_.pop_back();
            return true;
        }
        if (resolve_ & RESOLVE_IN_ROOT) return true;
        return resolve_ & RESOLVE_BENEATH ? fail(EXDEV) : enter(openat(here(), "..", folder));
    }

    // The names of a path, or of a link, come before what is left.
    bool add(std::string_view path) {
        if (path.starts_with('/')) {
            if (resolve_ & RESOLVE_BENEATH) return fail(EXDEV);
            folders_.resize(1);
            if (!(resolve_ & RESOLVE_IN_ROOT) && !enter(::open("/", folder))) return false;
        }
        // A slash at the end, too, asks for a folder.
        if (path.ends_with('/')) names_.emplace_back(".");
        while (!path.empty()) {
            const std::size_t slash = path.rfind('/');
            const std::string_view name = path.substr(slash == path.npos ? 0 : slash + 1);
            if (!name.empty()) names_.emplace_back(name);
            path = path.substr(0, slash == path.npos ? 0 : slash);
        }
        return true;
    }

    // Such a link leads to the open file itself, whatever its text says.
    bool isMagic(const std::string& target) const {
        struct statfs facts {};
        return resolve_ & RESOLVE_NO_MAGICLINKS && target.starts_with('/') && fstatfs(here(), &facts) == 0 &&
               facts.f_type == PROC_SUPER_MAGIC;
    }

    bool last(const char* name, int flags) {
        const int file = openat(here(), name, flags | O_NOFOLLOW);
        if (!isAllowed(file)) return false;
        file_ = Descriptor(file);
        return true;
    }

    int from_;
    std::uint64_t resolve_;
    MayLead* mayLead_;
    std::vector<Descriptor> folders_;  // from where it began to where it is
    std::vector<std::string> names_;   // the next one is the last
    std::string mount_;                // the only one that is allowed
    Descriptor file_;
};

}  // namespace

Descriptor openNameByName(int from, const std::string& path, int flags, std::uint64_t resolve) {
    return Way(from, resolve).open(path, flags);
}

Descriptor openFolderByLinks(int from, const std::string& path, MayLead* mayLead, std::uint64_t resolve) {
    return Way(from, resolve, mayLead).open(path, O_PATH | O_DIRECTORY | O_CLOEXEC);
}

Descriptor openGuarded(int from, const std::string& path, int flags, std::uint64_t resolve) {
    static const bool isInKernel = byKernel(AT_FDCWD, "/", O_PATH | O_CLOEXEC, 0).open();
    flags |= O_CLOEXEC;
    resolve |= RESOLVE_NO_MAGICLINKS;
    return isInKernel ? byKernel(from, path, flags, resolve) : openNameByName(from, path, flags, resolve);
}

Descriptor openWithoutLinks(const std::string& folder) {
    return openGuarded(AT_FDCWD, folder, O_PATH | O_DIRECTORY, RESOLVE_NO_SYMLINKS);
}

}  // namespace zar
