#include "vm/model/machine_folder.h"

#include <algorithm>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "platform/text/text.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 180;  // in UTF-8: the UUID follows

bool canStay(char16_t c, bool isFirst) {
    constexpr std::u16string_view special = u"\\/:*?\"<>|%";
    return c >= 0x20 && c != 0x7F && special.find(c) == special.npos && !(isFirst && c == u'.');
}

}  // namespace

std::u16string machineFileName(std::u16string_view name) {
    std::u16string file;
    for (const char16_t c : name)
        if (canStay(c, file.empty()))
            file += c;
        else
            file += formatText(u"%%%02X", static_cast<unsigned>(c));
    if (toUtf8(file).size() <= longestName) return file.empty() ? u"%" : file;
    const std::string whole = toUtf8(name);
    const std::uint32_t sum = crc32c({reinterpret_cast<const std::uint8_t*>(whole.data()), whole.size()}, 0);
    while (toUtf8(file).size() > longestName - 9) file.pop_back();
    if (!file.empty() && (file.back() & 0xFC00) == 0xD800) file.pop_back();  // half a letter
    return file + formatText(u"%%%08X", sum);
}

MachineFolder::MachineFolder(std::u16string_view base, std::u16string_view name, std::u16string_view uuid)
    : path_(std::u16string(base) + u'\\' + machineFileName(name) + u'-' + machineFileName(uuid)) {}

std::u16string MachineFolder::below(std::u16string_view path) const {
    std::u16string whole = path_;
    for (std::size_t at = 0; at < path.size();) {
        const std::size_t end = std::min(path.find(u'\\', at), path.size());
        const std::u16string_view part = path.substr(at, end - at);
        if (part.empty() || part == u"." || part == u".." || part.find(u'/') != part.npos) return {};
        (whole += u'\\') += part;
        at = end + 1;
    }
    return whole;
}

Rc MachineFolder::make(std::u16string_view path) const {
    const std::u16string whole = below(path);
    return whole.empty() ? Rc(rc::accessDenied) : psFileCreateDir(whole);
}

Rc MachineFolder::remove(std::u16string_view path) const {
    const std::u16string whole = below(path);
    return whole.empty() ? Rc(rc::accessDenied) : psFileRemoveDirEx(whole);
}

}  // namespace zar
