// Names of file spaces and paths on their way to people, and the comparison that
// file-space names have of their own.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zar {

// File-space names only: drives and shares are the same in either case, paths
// and object names are not. 0 for equal names.
int strStrCmpFS(std::u16string_view a, std::u16string_view b);
// The first `count` units of the first name against the whole second one.
int strStrnCmpFS(std::u16string_view a, std::u16string_view b, std::size_t count);

int strCmpByCase(std::u16string_view a, std::u16string_view b, bool caseSensitive);

// What to print of the file space in front of a path: nothing for the
// placeholder ":" of a specification without one.
std::u16string_view strFsDisplayName(std::u16string_view fs, std::u16string_view hl = {});

// Takes the middle out of a path that is longer than `limit`: its beginning up
// to the anchor (without one, to the first delimiter) stays, then "..." and as
// many of the last components as fit, at least one.
std::u16string utShortenPath(std::u16string_view path, std::size_t limit, char16_t anchor,
                             char16_t delimiter);

// Puts a text with blanks or tabs in double quotes, once.
std::u16string utQuoteIfBlank(std::u16string_view text);

// Makes a text of others fit to be shown: each character that a terminal would obey, that turns the direction
// of writing or that is no UTF-8 is a "?" then, but for those to keep.
enum class OddBytes { hidden, kept };  // what is no UTF-8
std::string withoutControls(std::string_view text, std::string_view keep = {},
                            OddBytes odd = OddBytes::hidden);

}  // namespace zar
