/*
 * Finds the known word that takes the fewest slips to turn into the typed one, ignoring ASCII
 * case. nearestWord sets a limit by the length of the typed word, passes over words whose length
 * alone exceeds it, and lowers it with each better match from distance.
 */
#include "base/text/nearest_word.h"

#include <algorithm>
#include <vector>

#include "platform/text/letters.h"

namespace zar {
namespace {

// How many letters are missing, too many, wrong, or have changed places with their neighbour.
std::size_t distance(std::string_view a, std::string_view b) {
    // Three rows of the table are enough: row is being filled, above belongs to one letter of a
    // less, before to two less.
    std::vector<std::size_t> before, above(b.size() + 1), row(b.size() + 1);
    for (std::size_t j = 0; j <= b.size(); ++j) above[j] = j;
    for (std::size_t i = 1; i <= a.size(); ++i) {
        row[0] = i;
        for (std::size_t j = 1; j <= b.size(); ++j) {
            const bool same = asciiLower(a[i - 1]) == asciiLower(b[j - 1]);
            row[j] = std::min({above[j] + 1, row[j - 1] + 1, above[j - 1] + (same ? 0 : 1)});
            const bool swapped = i > 1 && j > 1 && asciiLower(a[i - 1]) == asciiLower(b[j - 2]) &&
                                 asciiLower(a[i - 2]) == asciiLower(b[j - 1]);
            // Two neighbours exchanged cost one slip instead of two: "qurey" is 1 away from
            // "query".
            if (swapped) row[j] = std::min(row[j], before[j - 2] + 1);
        }
        before = above;
        above = row;
    }
    return above[b.size()];
}

}  // namespace

std::string_view nearestWord(std::string_view typed, std::span<const std::string_view> known) {
    std::string_view nearest;
    // One more than the slips allowed: none for up to two letters, one for three to five, two from
    // six on.
    std::size_t least = std::min<std::size_t>(2, typed.size() / 3) + 1;
    for (const std::string_view word : known) {
        const std::size_t longer = std::max(typed.size(), word.size()) - std::min(typed.size(), word.size());
        if (longer >= least) continue;  // each letter too many is a slip
        // Strictly less, so the first of several equally near words stays.
        if (const std::size_t slips = distance(typed, word); slips < least) {
            least = slips;
            nearest = word;
        }
    }
    return nearest;
}

}  // namespace zar
