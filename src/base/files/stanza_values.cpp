#include "base/files/stanza_values.h"

#include "platform/registry/profile.h"
#include "platform/system_info.h"

namespace zar {

namespace {

constexpr DWORD valueRoom = 1061;

}  // namespace

std::u16string psGetStanzaValue(std::u16string_view section, std::u16string_view key,
                                std::u16string_view otherwise, std::u16string_view file) {
    std::u16string value(valueRoom, u'\0');
    value.resize(GetPrivateProfileStringW(std::u16string(section).c_str(), std::u16string(key).c_str(),
                                          std::u16string(otherwise).c_str(), value.data(), valueRoom,
                                          std::u16string(file).c_str()));
    if (value.find(u'%') == std::u16string::npos) return value;
    std::u16string expanded(valueRoom, u'\0');
    const DWORD needed = ExpandEnvironmentStringsW(value.c_str(), expanded.data(), valueRoom);
    if (needed == 0 || needed > valueRoom) return value;  // longer than a value can be
    expanded.resize(needed - 1);
    return expanded;
}

bool psWriteStanzaValue(std::u16string_view section, std::u16string_view key, std::u16string_view value,
                        std::u16string_view file) {
    return !value.empty() &&
           WritePrivateProfileStringW(std::u16string(section).c_str(), std::u16string(key).c_str(),
                                      std::u16string(value).c_str(), std::u16string(file).c_str());
}

}  // namespace zar
