/*
 * Puts text into JSON strings and takes it out again.
 */
#include "vm/host/libvirt/json_text.h"

#include <cstdlib>

#include "platform/text/text.h"

namespace zar {

std::string quotedJson(std::string_view text) {
    constexpr char digits[] = "0123456789abcdef";
    std::string json = "\"";
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (c == '"' || c == '\\')
            (json += '\\') += c;
        else if (byte < ' ')
            ((json += "\\u00") += digits[byte >> 4]) += digits[byte & 15];
        else
            json += c;
    }
    return json += '"';
}

std::string unquotedJson(std::string_view json) {
    std::string text;
    for (std::size_t i = 0; i < json.size() && json[i] != '"'; ++i) {
        if (json[i] != '\\') {
            text += json[i];
            continue;
        }
        std::u16string units;  // one letter may take two
        for (; json.substr(i).starts_with("\\u"); i += 6)
            units +=
                static_cast<char16_t>(std::strtoul(std::string(json.substr(i + 2, 4)).c_str(), nullptr, 16));
        text += toUtf8(units);
        if (units.empty())
            text += json.substr(++i, 1);
        else
            --i;
    }
    return text;
}

}  // namespace zar
