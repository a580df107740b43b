// Names that could mean more, such as "why?", "notes[1].txt" and "c:", and that a line has meant as they are.
// They stay names for 30 days after that, also when nothing is called so any more: the same line, read again,
// finds nothing in place of the neighbours that it would fit as a pattern.
#pragma once

#include <string_view>

namespace zar {

void noteMeantName(std::u16string_view path);  // with its folders; of plain names nothing is noted
bool wasMeantAsName(std::u16string_view path);

}  // namespace zar
