#include "storage/containers/strange_parts.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/files/long_path.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

// People may keep other things beside them. A server's certificate may be a link.
constexpr std::u16string_view parts[] = {u"agent",   u"copied.opt", u"data",  u"engine",
                                         u"key",     u"machines",   u"marks", u"rescue",
                                         u"reserve", u"server.opt", u"sets",  u"turns"};

bool isPart(std::u16string_view name) {
    return name.starts_with(u"catalogue.") || std::ranges::find(parts, name) != std::end(parts);
}

std::optional<std::u16string> findStrange(const std::u16string& folder, bool isStore) {
    DirectoryReader reader;
    DirectoryEntry entry;
    if (reader.open(w32AddLongPathPrefix(folder)) != 0) return std::nullopt;
    std::vector<std::u16string> below;
    while (reader.next(entry)) {
        if (isStore && !isPart(entry.name)) continue;
        std::u16string path = folder + u'\\' + entry.name;
        if (entry.attributes & (FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DEVICE)) return path;
        if (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) below.push_back(std::move(path));
    }
    for (const std::u16string& next : below)
        if (auto strange = findStrange(next, false)) return strange;
    return std::nullopt;
}

}  // namespace

std::string strangePartText(std::u16string_view store) {
    const std::optional<std::u16string> strange = findStrange(std::u16string(store), true);
    if (!strange) return {};
    return typedPathOf(*strange) +
           " is a link, a pipe or a device. Backups have none, since it would lead to other files of this "
           "computer. If you have made it, put in its place what it leads to. If not, somebody has prepared "
           "these backups: don't use them.";
}

}  // namespace zar
