#include "platform/snapshots/replaced_folders.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "platform/files/files.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

// Wherever links lead to them.
using Folder = std::pair<std::uint64_t, std::uint64_t>;
std::mutex mutex;
std::multimap<const ReplacedFolders*, Folder> known;

Folder folderOf(const struct statx& facts) {
    return {std::uint64_t{facts.stx_dev_major} << 32 | facts.stx_dev_minor, facts.stx_ino};
}

}  // namespace

ReplacedFolders::ReplacedFolders(const std::vector<std::string>& folders) {
    const std::lock_guard lock(mutex);
    struct statx facts;
    for (const std::string& folder : folders)
        if (ObjectRef(folder.c_str()).status(facts) == 0) known.emplace(this, folderOf(facts));
}

ReplacedFolders::~ReplacedFolders() {
    const std::lock_guard lock(mutex);
    known.erase(this);
}

bool ReplacedFolders::contain(HANDLE folder) {
    const std::lock_guard lock(mutex);
    if (known.empty()) return false;
    struct statx facts;
    const OpenFile* const file = openFile(folder);
    if (!file || file->object().status(facts) != 0) return false;
    return std::ranges::any_of(known, [&](const auto& one) { return one.second == folderOf(facts); });
}

}  // namespace zar
