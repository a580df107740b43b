/*
 * Moves options between the words of a command line and the fields of a request. Two tables, one
 * for backups and one for restores, tie an option word to a member of the request, and put() and
 * take() walk the same tables in opposite directions. So a new option with a field needs one row
 * and no further code. isWished() uses no table and looks at the typed words alone.
 */
#include "c2c/wishes.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

using verb::DiBackup, verb::DiRestore;

// Each row below sets either `flag` or `text`, and the loops pass over the one that is null. Empty
// `values` mark a flag that is just yes or no.
template <class Verb>
struct Wish {
    std::string_view option;
    std::uint8_t Verb::*flag = nullptr;
    Text<VF_WIDE> Verb::*text = nullptr;
    std::span<const std::string_view> values = {};  // of the flag, from 1 on
};

// The position counts, from 1: "thin" travels as 2. Reordering a list changes what the numbers in
// a request mean.
constexpr std::string_view preserving[] = {"subtree", "complete", "nobase"}, provisions[] = {"thick", "thin"};

constexpr Wish<DiBackup> ofBackups[] = {
    {"-deletefiles", &DiBackup::deleteAfterArchive},   {"-compression", &DiBackup::compression},
    {"-compressalways", &DiBackup::compressAlways},    {"-skipntpermissions", &DiBackup::skipNTPermissions},
    {"-skipntsecuritycrc", &DiBackup::skipNTSecurity}, {"-tapeprompt", &DiBackup::tapePrompt},
    {"-archsymlinkasfile", &DiBackup::archSymLink},    {"-archmc", nullptr, &DiBackup::krvMC},
};
constexpr Wish<DiRestore> ofRestores[] = {
    {"-preservepath", &DiRestore::preservePath, nullptr, preserving},
    {"-skipntpermissions", &DiRestore::skipNTPermissions},
    {"-skipntsecuritycrc", &DiRestore::skipNTSecurity},
    {"-tapeprompt", &DiRestore::tapePrompt},
    {"-incremental", &DiRestore::imageIncremental},
    {"-deletefiles", &DiRestore::imageDeleteFiles},
    {"-description", nullptr, &DiRestore::descr},
    {"-vmname", nullptr, &DiRestore::vmName},
    {"-host", nullptr, &DiRestore::vmHost},
    {"-datastore", nullptr, &DiRestore::vmDataStore},
    {"-datacenter", nullptr, &DiRestore::vmDataCenter},
    {"-vmautostartvm", &DiRestore::vmAutoStart},
    {"-vmdiskprovision", &DiRestore::vmDiskProvision, nullptr, provisions},
};

// The name before '=' has to match exactly, so "-del" is not found here; without a '=' the whole
// word is compared. Of duplicates the first counts.
const std::string* find(const std::vector<std::string>& typed, std::string_view option) {
    const auto found = std::ranges::find_if(typed, [&](const std::string& word) {
        return std::string_view(word).substr(0, word.find('=')) == option;
    });
    return found == typed.end() ? nullptr : &*found;
}

// Empty for "-host" as well as for "-host=". The view points into `word`.
std::string_view valueOf(const std::string& word) {
    const std::size_t end = word.find('=');
    return end == word.npos ? std::string_view() : std::string_view(word).substr(end + 1);
}

// Without a list everything but "no" gives 1, so a bare "-deletefiles" means yes. With a list
// "nobase" gives 3, and a word that is not in it gives 0.
std::uint8_t numberOf(std::string_view value, std::span<const std::string_view> values) {
    if (values.empty()) return value != "no";
    const auto found = std::ranges::find(values, value);
    return found == values.end() ? 0 : static_cast<std::uint8_t>(found - values.begin() + 1);
}

template <class Verb>
void put(std::span<const Wish<Verb>> wishes, const std::vector<std::string>& typed, Verb& request) {
    for (const Wish<Verb>& wish : wishes) {
        const std::string* const word = find(typed, wish.option);
        if (word && wish.flag) request.*wish.flag = numberOf(valueOf(*word), wish.values);
        if (word && wish.text) request.*wish.text = valueOf(*word);
    }
}

template <class Verb>
void take(std::span<const Wish<Verb>> wishes, const Verb& request, std::vector<std::string>& typed) {
    for (const Wish<Verb>& wish : wishes) {
        // What was typed stays: beside "-archmc=MONTH" a field with YEAR adds nothing.
        if (find(typed, wish.option)) continue;
        const std::uint8_t number = wish.flag ? request.*wish.flag : 0;
        const std::string text = wish.text ? toUtf8((request.*wish.text).text({})) : "";
        const std::string option(wish.option);
        // A flag of 0 adds no word. The upper bound keeps a number from the other end within the
        // list: 4 with three values is passed over.
        if (!text.empty())
            typed.push_back(option + '=' + text);
        else if (number > 0 && wish.values.empty())
            typed.push_back(option + "=yes");
        else if (number > 0 && number <= wish.values.size())
            typed.push_back(option + '=' + std::string(wish.values[number - 1u]));
    }
}

}  // namespace

// The type is spelled out because it can't be deduced through the conversion of an array to a
// span.
void putWishes(const std::vector<std::string>& typed, DiBackup& request) {
    put<DiBackup>(ofBackups, typed, request);
}
void putWishes(const std::vector<std::string>& typed, DiRestore& request) {
    put<DiRestore>(ofRestores, typed, request);
}
void takeWishes(const DiBackup& request, std::vector<std::string>& typed) {
    take<DiBackup>(ofBackups, request, typed);
}
void takeWishes(const DiRestore& request, std::vector<std::string>& typed) {
    take<DiRestore>(ofRestores, request, typed);
}

// Others may have typed it shorter, or in capitals.
bool isWished(const std::vector<std::string>& typed, std::string_view option) {
    // Two letters don't tell options apart: "de" begins both "deletefiles" and "description".
    constexpr std::size_t least = 3;
    return std::ranges::any_of(typed, [&](const std::string& word) {
        const std::string name = asciiLower(word.substr(0, word.find('=')));
        // "--DELETE=yes" has become "--delete", so begin is 2 and "delete" is compared. For a word
        // of dashes alone the search gives npos, which min() turns into the size, and the length
        // of 0 is then too short.
        const std::size_t begin = std::min(name.find_first_not_of('-'), name.size());
        return name.size() - begin >= least && option.substr(1).starts_with(name.substr(begin)) &&
               valueOf(word) != "no";
    });
}

}  // namespace zar
