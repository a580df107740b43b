// Finds the option that a word stands for; only the option table needs it.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "options/table/option_names.h"
#include "platform/text/letters.h"

namespace zar {

// Every word that stands for an option, whole names and what they may be cut down to, in
// a hash table with open addressing. Of several names that a word begins the first has it.
class OptionWords {
public:
    constexpr explicit OptionWords(std::span<const OptionName> names) : names_(names) {
        for (std::uint16_t i = 0; i < std::size(names); ++i) {
            const std::u16string_view name = names[i].name;
            for (std::size_t length = names[i].minimum; length <= name.size(); ++length) {
                Word& place = words_[placeOf(name.substr(0, length))];
                if (!place.length) place = {i, static_cast<std::uint8_t>(length)};
            }
        }
    }

    // In either case.
    constexpr const OptionName* find(std::u16string_view word) const {
        const Word& found = words_[word.empty() ? 0 : placeOf(word)];
        return found.length && !word.empty() ? &names_[found.name] : nullptr;
    }

private:
    struct Word {
        std::uint16_t name = 0;
        std::uint8_t length = 0;  // letters of the name; 0: nothing stands here
    };

    // Where the word is, or would be.
    constexpr std::size_t placeOf(std::u16string_view word) const {
        // Four letters and the length tell nearly all words apart. Five bits have no case.
        const std::size_t last = word.size() - 1;
        const auto letter = [&](std::size_t at) { return word[at] & 0x1Fu; };
        const std::uint32_t hash = static_cast<std::uint32_t>(last) << 20 | letter(0) << 15 |
                                   letter(last / 2) << 10 | letter(last - (last > 0)) << 5 | letter(last);
        std::size_t place = hash * 0x9E3779B1u >> (32 - bits);
        while (words_[place].length && !isWord(words_[place], word)) place = (place + 1) % words_.size();
        return place;
    }
    constexpr bool isWord(const Word& place, std::u16string_view word) const {
        if (place.length != word.size()) return false;
        const std::u16string_view name = names_[place.name].name.substr(0, place.length);
        // Mostly it is written in capitals.
        return std::ranges::equal(word, name) || std::ranges::equal(word, name, {}, asciiUpper<char16_t>);
    }

    static constexpr int bits = 13;  // a third of the table is taken
    std::span<const OptionName> names_;
    std::array<Word, 1 << bits> words_{};
};

}  // namespace zar
