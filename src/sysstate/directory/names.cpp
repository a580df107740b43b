#include "sysstate/directory/names.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/guid.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "sysstate/codes.h"

namespace zar {
namespace {

bool isGraphic(char16_t c) {
    return c > u' ' && c < 0x7F && !isAsciiLetterOrDigit(c);
}

std::vector<std::u16string_view> partsOf(std::u16string_view dn) {
    std::vector<std::u16string_view> parts;
    while (!dn.empty()) {
        const SplitName split = SplitDN(dn);
        parts.push_back(split.first);
        dn = split.rest;
    }
    return parts;
}

}  // namespace

std::size_t FindUnescapedChar(std::u16string_view dn, char16_t wanted) {
    for (std::size_t i = 0; i < dn.size(); ++i) {
        if (dn[i] == wanted) return i;
        if (dn[i] == u'\\') ++i;
    }
    return npos;
}

SplitName SplitDN(std::u16string_view dn) {
    const std::size_t comma = FindUnescapedChar(dn, u',');
    return comma == npos ? SplitName{dn, {}} : SplitName{dn.substr(0, comma), dn.substr(comma + 1)};
}

void UnescapeDN(std::u16string& text) {
    std::size_t to = 0;
    for (std::size_t from = 0; from < text.size(); ++from) {
        if (text[from] == u'\\' && from + 1 < text.size() && isGraphic(text[from + 1])) ++from;
        text[to++] = text[from];
    }
    text.resize(to);
}

std::u16string GetDisplayName(std::u16string_view dn) {
    const std::u16string_view first = SplitDN(dn).first;
    const std::size_t equals = FindUnescapedChar(first, u'=');
    std::u16string name(equals == npos ? first : first.substr(equals + 1));
    name.resize(std::min(name.find(deletionTag), name.size()));
    UnescapeDN(name);
    return name;
}

bool isSameDN(std::u16string_view one, std::u16string_view other) {
    return StriCmp(one, other) == 0;
}

bool isBelowDN(std::u16string_view dn, std::u16string_view base) {
    for (std::u16string_view above = SplitDN(dn).rest; !above.empty(); above = SplitDN(above).rest)
        if (isSameDN(above, base)) return true;
    return false;
}

bool isExcluded(std::u16string_view dn, std::u16string_view domain) {
    return std::ranges::any_of(std::array{u"CN=System,", u"OU=Domain Controllers,"},
                               [&](const char16_t* own) {
                                   const std::u16string name = own + std::u16string(domain);
                                   return isSameDN(dn, name) || isBelowDN(dn, name);
                               });
}

// As people type it: only "*" means something.
static std::string patternValue(std::string_view name) {
    std::string text;
    for (std::size_t star; (star = name.find('*')) != name.npos; name.remove_prefix(star + 1))
        text += filterValue(name.substr(0, star)) + '*';
    return text + filterValue(name);
}

// "cn=Eva (x)*", and "cn=Smith\\, Eva" as lists show it; "\\2a" is a letter as filters write it.
static std::string typedFilter(std::string_view typed) {
    std::string text = "(";
    for (; !typed.empty(); typed.remove_prefix(1)) {
        const bool isTaken = typed.front() == '\\' && typed.size() > 1;
        if (isTaken && typed.size() > 2 && hexDigit(typed[1]) >= 0 && hexDigit(typed[2]) >= 0) {
            text += typed.substr(0, 3);
            typed.remove_prefix(2);
            continue;
        }
        if (isTaken) typed.remove_prefix(1);
        text += typed.front() == '*' && !isTaken ? "*" : filterValue(typed.substr(0, 1));
    }
    return text + ')';
}

Rc readSearch(std::u16string_view text, DirectorySearch& search) {
    search = {};
    const std::string typed = toUtf8(text);
    if (text.starts_with(u'{')) {
        std::string guid;
        const Rc rc = StringToGUID(text, guid);
        search.filter = "(objectGUID=" + filterValue(guid) + ")";
        return rc;
    }
    if (text.starts_with(u'('))
        search.filter = typed;
    else if (FindUnescapedChar(text, u',') != npos && FindUnescapedChar(text, u'*') == npos)
        search.dn = text;
    else if (text.find(u'=') != npos)
        search.filter = typedFilter(typed);
    else
        search.filter = "(name=" + patternValue(typed) + ")";
    return {};
}

std::string filterValue(std::string_view value) {
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (const char c : value) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte >= ' ' && byte != 0x7F && c != '(' && c != ')' && c != '*' && c != '\\')
            text += c;
        else
            text += {'\\', digits[byte >> 4], digits[byte & 15]};
    }
    return text;
}

std::string DNSearchArg(std::u16string_view dn) {
    return "(distinguishedName=" + filterValue(toUtf8(dn)) + ")";
}

std::string GUIDToString(std::string_view bytes) {
    GUID id;
    if (bytes.size() != sizeof id) return "{}";
    std::memcpy(&id, bytes.data(), sizeof id);
    return '{' + textOf(id) + '}';
}

std::string SIDToString(std::string_view bytes) {
    constexpr std::size_t head = 8, number = 4;
    const auto at = [&](std::size_t i) { return static_cast<unsigned char>(bytes[i]); };
    if (bytes.size() < head || bytes.size() != head + number * at(1)) return {};
    std::string text = formatNarrow("S-%u-%u", at(0), at(7));
    for (std::size_t i = head; i < bytes.size(); i += number)
        text += formatNarrow("-%u", at(i) | at(i + 1) << 8 | at(i + 2) << 16 | unsigned{at(i + 3)} << 24);
    return text;
}

Rc StringToGUID(std::u16string_view text, std::string& bytes) {
    GUID id;
    if (!readGuid(toUtf8(text), id)) return rc::directoryNameInvalid;
    bytes.assign(reinterpret_cast<const char*>(&id), sizeof id);
    return {};
}

bool isBeforeDN(std::u16string_view one, std::u16string_view other) {
    const auto a = partsOf(one), b = partsOf(other);
    return std::lexicographical_compare(
        a.rbegin(), a.rend(), b.rbegin(), b.rend(),
        [](std::u16string_view x, std::u16string_view y) { return StriCmp(x, y) < 0; });
}

}  // namespace zar
