/*
 * Turns bytes into text one at a time, as characters or as digits; two of the modes do a step of
 * their own and then fall through to the next case.
 */
#include "base/text/hex_text.h"

#include "base/ebcdic.h"
#include "base/text/strings.h"

namespace zar {

std::string pkHexFormat(std::span<const std::uint8_t> bytes, HexMode mode) {
    std::string text;
    const auto character = [&](bool printable, std::uint8_t byte) {
        text += printable ? static_cast<char>(byte) : '.';
    };
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        // A copy, because the EBCDIC conversion overwrites the byte it is given.
        std::uint8_t byte = bytes[i];
        switch (mode) {
            case HexMode::groups:
                // The separator goes in front of a byte, so none ends the text: a blank before
                // byte 4, a blank and a line end before byte 32.
                if (i > 0 && i % 4 == 0) text += i % 32 == 0 ? " \n" : " ";
                [[fallthrough]];
            case HexMode::digits:
                text += BytesToHexStr({&byte, 1});
                break;
            case HexMode::ebcdic:
                cvtEbcdicToAscii(CS_EBCDIC, {&byte, 1});
                [[fallthrough]];
            default:
                character(CharIsPrint(static_cast<char>(byte)), byte);
                break;
        }
    }
    return text;
}

}  // namespace zar
