#include "system/paths/unc_parts.h"

#include <algorithm>

#include "base/text/strings.h"

namespace zar {

std::optional<UncParts> splitUncName(std::u16string_view name) {
    if (!name.starts_with(u"\\\\")) return std::nullopt;
    const std::size_t server = name.find(u'\\', 2);
    if (server == npos) return std::nullopt;
    const std::size_t share = std::min(name.find(u'\\', server + 1), name.size());
    return UncParts{name.substr(2, server - 2), name.substr(server + 1, share - server - 1),
                    name.substr(share)};
}

char16_t driveOfShare(std::u16string_view share) {
    return share.size() == 2 && share[1] == u'$' && share[0] < 0x80 && CharIsAlpha(share[0])
               ? CharToUpper(share[0])
               : u'\0';
}

std::u16string pathOnDrive(std::u16string_view name) {
    const auto parts = splitUncName(name);
    const char16_t drive = parts ? driveOfShare(parts->share) : u'\0';
    return drive ? std::u16string{drive, u':'}.append(parts->rest) : std::u16string(name);
}

}  // namespace zar
