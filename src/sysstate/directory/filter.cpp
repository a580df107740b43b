#include "sysstate/directory/filter.h"

#include <algorithm>

#include "base/codes.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "sysstate/codes.h"

namespace zar {
namespace {

constexpr int deepest = 100;

// Texts are the same in any case, numbers and keys only byte for byte.
std::string foldedValue(std::string_view value) {
    const std::u16string text = toUtf16(value);
    return toUtf8(text) == value ? toUtf8(folded(text)) : std::string(value);
}

bool hasParts(std::string_view value, const std::vector<std::string>& parts) {
    if (parts.size() == 1) return value == parts.front();
    if (!value.starts_with(parts.front())) return false;
    std::size_t at = parts.front().size();
    for (std::size_t i = 1; i + 1 < parts.size(); ++i) {
        at = value.find(parts[i], at);
        if (at == value.npos) return false;
        at += parts[i].size();
    }
    return value.size() >= at + parts.back().size() && value.ends_with(parts.back());
}

}  // namespace

Rc DirectoryFilter::read(std::string_view text) {
    root_ = {};
    const auto isDeep = [depth = 0](char c) mutable {
        depth += c == '(' ? 1 : c == ')' ? -1 : 0;
        return depth > deepest;
    };
    const bool isGood = std::ranges::none_of(text, isDeep) && take(text, root_) && text.empty();
    return isGood ? rc::success : rc::directoryNameInvalid;
}

bool DirectoryFilter::take(std::string_view& text, Node& node) {
    if (!text.starts_with('(') || text.size() < 2) return false;
    text.remove_prefix(1);
    if (text.front() != '&' && text.front() != '|' && text.front() != '!') {
        const std::size_t end = text.find_first_of("()");
        if (end == text.npos || text[end] != ')') return false;
        const std::string_view own = text.substr(0, end);
        text.remove_prefix(end + 1);
        return takeValue(own, node);
    }
    node.kind = text.front();
    text.remove_prefix(1);
    while (text.starts_with('('))
        if (!take(text, node.below.emplace_back())) return false;
    if (!text.starts_with(')') || node.below.empty() || (node.kind == '!' && node.below.size() > 1))
        return false;
    text.remove_prefix(1);
    return true;
}

// "cn=an*a", "uSNChanged>=1200"; "\\2a" is a star.
bool DirectoryFilter::takeValue(std::string_view text, Node& node) {
    const std::size_t equals = text.find('=');
    if (equals == text.npos || equals == 0) return false;
    node.kind = text[equals - 1] == '<' || text[equals - 1] == '>' ? text[equals - 1] : '=';
    node.name = text.substr(0, equals - (node.kind != '='));
    if (node.name.ends_with('~')) node.name.pop_back();
    if (node.name.empty() || node.name.ends_with(':')) return false;  // rules that a server alone has
    node.parts.emplace_back();
    for (std::size_t i = equals + 1; i < text.size(); ++i) {
        if (text[i] == '*') {
            node.parts.emplace_back();
        } else if (text[i] == '\\') {
            const int high = i + 2 < text.size() ? hexDigit(text[i + 1]) : -1;
            const int low = high < 0 ? -1 : hexDigit(text[i + 2]);
            if (low < 0) return false;
            node.parts.back() += static_cast<char>(high << 4 | low);
            i += 2;
        } else {
            node.parts.back() += text[i];
        }
    }
    std::ranges::transform(node.parts, node.parts.begin(), foldedValue);
    return true;
}

bool DirectoryFilter::fits(const Node& node, const LdapEntry& entry) {
    const auto isMet = [&](const Node& one) { return fits(one, entry); };
    if (node.kind == '&') return std::ranges::all_of(node.below, isMet);
    if (node.kind == '|') return std::ranges::any_of(node.below, isMet);
    if (node.kind == '!') return !isMet(node.below.front());
    const LdapAttribute* const attribute = entry.find(node.name);
    return attribute && std::ranges::any_of(attribute->values, [&](const std::string& value) {
               const std::string own = foldedValue(value), &bound = node.parts.front();
               if (node.kind == '=') return hasParts(own, node.parts);
               // Numbers have no zeros in front.
               const bool isNumber = !own.empty() && isAsciiDigit(own.front());
               const bool isLess =
                   isNumber && own.size() != bound.size() ? own.size() < bound.size() : own < bound;
               return own == bound || isLess == (node.kind == '<');
           });
}

}  // namespace zar
