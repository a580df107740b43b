// The number of a message of the catalogue (messages/english.txt). A number
// written in code does not compile for tools/check-messages, a test, when the
// catalogue lacks it. Add the missing row. Builds leave the check out, so that
// a new message compiles nothing anew.
#pragma once

#include <algorithm>
#include <cstdint>

#ifdef ZAR_CHECK_MESSAGE_NUMBERS
#include "base/catalogue_numbers.h"  // made from messages/english.txt by the build
#endif

namespace zar {

class MessageNumber {
public:
    consteval MessageNumber(std::uint32_t number) : number_(number) {
#ifdef ZAR_CHECK_MESSAGE_NUMBERS
        if (!std::ranges::binary_search(catalogueNumbers, number)) messageIsMissingInEnglishTxt();
#endif
    }

    // For numbers that are not known before the program runs: from a verb or another file.
    static constexpr MessageNumber computed(std::uint32_t number) { return {number, Computed{}}; }

    constexpr std::uint32_t number() const { return number_; }
    friend constexpr bool operator==(MessageNumber, MessageNumber) = default;

private:
    struct Computed {};
    constexpr MessageNumber(std::uint32_t number, Computed) : number_(number) {}
    static void messageIsMissingInEnglishTxt();  // not constexpr: calling it stops the compiler

    std::uint32_t number_;
};

}  // namespace zar
