// Small questions about names: wildcards in them, the characters that names of nodes
// and users may have, texts that are GUIDs.
#pragma once

#include <string>
#include <string_view>
#include <utility>

namespace zar {

// "*", "?", or one of the codes that stand for them while names travel.
bool clmHasWildcards(std::u16string_view name);
bool clmHasInternalWildcards(std::u16string_view name);

// Letters a to z, digits and "_.-+&"; not empty.
bool utIsValidNameChars(std::u16string_view name);
bool utIsValidNameChars(std::string_view name);

// 32 hexadecimal digits, plain or in one of the usual forms with dashes and brackets.
bool utIsGuidString(std::u16string_view text);

// The folder itself, or something in it.
bool isWithin(std::u16string_view path, std::u16string_view folder);

// The first component of "a\b\c" and, in lower case like it, all that follows.
std::pair<std::u16string, std::u16string> utSplitPathComponent(std::u16string_view path);

}  // namespace zar
