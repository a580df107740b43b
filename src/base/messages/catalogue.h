// The readable catalogue of messages, one file for each language, and the
// binary repository that the build makes from it.
//
//     1398 E "Log file '%s' cannot be opened: error %d, %s." # opening a log
//     1190 R "Replace it (Yes, No)? " YN                     # answers that the prompt accepts;
//                                                            # \n among them is the Enter key
//     formats 1 1 1                                          # default DATEFORMAT, TIMEFORMAT, NUMBERFORMAT
//
// Inserts are printf conversions; "%2$s" takes the second one of the call.
// Messages with an id (K, I, W, E and S) end with a line end of their own.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

struct CatalogueMessage {
    std::uint16_t number = 0;
    std::uint8_t severity = 0;  // place in "ZTRKIWESL"
    std::string text;
    std::string answers;
};

struct Catalogue {
    std::array<std::uint8_t, 3> formats{1, 1, 1};
    std::vector<CatalogueMessage> messages;
    std::vector<std::string> errors;  // "line 12: ..."
};

Catalogue readCatalogue(std::string_view text);

// The file's bytes; empty, with an error added, when the messages do not fit into one.
std::vector<std::uint8_t> buildRepository(Catalogue& catalogue);

}  // namespace zar
