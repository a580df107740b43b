// Single values of an INI file: sections in brackets, lines of key=value.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// At most 1060 characters, with "%NAME%" replaced by the environment variable
// NAME; empty when neither the file nor the default has a value.
std::u16string psGetStanzaValue(std::u16string_view section, std::u16string_view key,
                                std::u16string_view otherwise, std::u16string_view file);

// An empty value is not written; false then and when the file can't be written.
bool psWriteStanzaValue(std::u16string_view section, std::u16string_view key, std::u16string_view value,
                        std::u16string_view file);

}  // namespace zar
