#include "system/paths/directory_listing.h"

#include "base/files/long_path.h"
#include "base/text/strings.h"
#include "base/trace/trace_flags.h"
#include "system/paths/tree_walk.h"

namespace zar {
namespace {

bool isWanted(const TreeEntry& entry, std::u16string_view pattern, EntryKinds kinds) {
    const EntryKinds kind = entry.isDirectory ? EntryKinds::directories : EntryKinds::files;
    return (static_cast<std::uint32_t>(kinds) & static_cast<std::uint32_t>(kind)) != 0 &&
           StrWildMatch(entry.facts.name, pattern, u'*', u'?', !testFlag(TEST_CASESENSITIVE));
}

}  // namespace

bool psFileIsLink(std::u16string_view path) {
    DWORD error = 0;
    const DWORD attributes = uc_GetFileAttributes(path, error);
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_REPARSE_POINT;
}

Rc psFileEnumEntries(std::vector<FoundEntry>& entries, std::u16string_view directory,
                     std::u16string_view pattern, Subdirectories subdirectories, EntryKinds kinds,
                     const std::function<Rc()>& mayGoOn) {
    entries.clear();
    if (psFileIsLink(directory)) return {};
    const TreePolicy policy{.recurse = subdirectories == Subdirectories::yes};
    return walkTree(directory, policy, [&](const TreeEntry& entry) -> Rc {
        if (mayGoOn && mayGoOn() == rc::abortedByUser) return rc::abortedByUser;
        if (isWanted(entry, pattern, kinds))
            entries.push_back({std::u16string(entry.path), !entry.isDirectory});
        return {};
    });
}

Rc psFileEnumEntries(std::u16string_view directory, std::u16string_view pattern,
                     Subdirectories subdirectories, EntryKinds kinds, const EntryCallback& found) {
    const TreePolicy policy{.recurse = subdirectories == Subdirectories::yes,
                            .links = TreePolicy::Links::enter};
    return walkTree(directory, policy, [&](const TreeEntry& entry) -> Rc {
        if (!isWanted(entry, pattern, kinds)) return {};
        const Rc rc = found(entry.path, entry.facts.size, entry.facts.lastWriteTime, entry.isDirectory);
        return rc == rc::abortedByUser ? rc : Rc();
    });
}

Rc psFileGetDirSize(std::u16string_view directory, Subdirectories subdirectories, DirectorySize& size) {
    size = {};
    const TreePolicy policy{.recurse = subdirectories == Subdirectories::yes};
    DirectorySize sum;
    const Rc rc = walkTree(directory, policy, [&](const TreeEntry& entry) -> Rc {
        if (entry.isDirectory) return {};
        ++sum.files;
        sum.bytes += entry.facts.size;
        return {};
    });
    if (rc.ok()) size = sum;
    return rc;
}

}  // namespace zar
