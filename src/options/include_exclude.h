// The INCLUDE and EXCLUDE statements of the options, in the order in which they
// were read: the last one that applies to an object decides.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "options/option_engine.h"
#include "options/statement_kinds.h"

namespace zar {

struct IeStatement {
    OptionId option;
    IeMode mode;
    IeKind kind;
    std::u16string text;  // pattern, management class and option words as written
    StatementOrigin origin;
    std::uint16_t source;  // of optionSource
    std::uint32_t lineNumber;
};

struct ieListAnchor {
    std::vector<IeStatement> statements;
};

// The statements of the options that are being filled, for changing them. They
// are this input's own until its options are published.
ieListAnchor& editStatements(OptionInput& input);

}  // namespace zar
