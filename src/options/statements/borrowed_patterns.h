// Patterns as people know them from other tools: "**/code", "code/vss", "code/". Here they match nothing, or
// less than is meant.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "options/statements/statement_kinds.h"

namespace zar {

// The statement that does what a borrowed pattern is meant to do; empty for a pattern of our own. `option` is
// the statement's own word, "EXCLUDE.DIR".
std::u16string mxMeantStatement(std::u16string_view option, IeMode mode, IeKind kind,
                                std::u16string_view pattern);

// "[!x]", "{a,b}", "*.a,*.b" and a "!" in front, which mean themselves here.
struct BorrowedMark {
    std::u16string mark;  // "!"; empty when the pattern has none
    // The statements that do what is meant, in their order. For some marks there are none.
    std::vector<std::u16string> lines;
};
BorrowedMark mxBorrowedMark(std::u16string_view option, IeMode mode, IeKind kind,
                            std::u16string_view pattern);

}  // namespace zar
