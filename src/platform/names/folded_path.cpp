#include "platform/names/folded_path.h"

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The first name of the directory, in the order of their bytes, that differs in case only.
std::string spellingOnDisk(const std::string& directory, std::string_view name) {
    const std::unique_ptr<DIR, int (*)(DIR*)> open(opendir(directory.c_str()), closedir);
    if (!open) return {};
    const std::u16string wanted = folded(toUtf16(name));
    std::string best;
    while (const dirent* entry = readdir(open.get())) {
        const std::string_view other = entry->d_name;
        if (folded(toUtf16(other)) == wanted && (best.empty() || other < best)) best = other;
    }
    return best;
}

bool exists(const std::string& path) {
    struct stat ignored;
    return lstat(path.c_str(), &ignored) == 0;
}

}  // namespace

std::string findIgnoringCase(std::string_view path, std::size_t fixed) {
    if (exists(std::string(path))) return {};
    std::string out(path.substr(0, fixed));
    path.remove_prefix(fixed);
    while (!path.empty()) {
        if (path.front() == '/') {
            out += '/';
            path.remove_prefix(1);
            continue;
        }
        const std::size_t end = std::min(path.find('/'), path.size());
        const std::string_view name = path.substr(0, end);
        const std::string exact = out + std::string(name);
        if (!exists(exact)) {
            const std::string other = spellingOnDisk(out.empty() ? "." : out, name);
            if (other.empty()) return out += path;
            out += other;
        } else {
            out = exact;
        }
        path.remove_prefix(end);
    }
    return out;
}

}  // namespace zar
