/*
 * Turns the choice between quiet and verbose into a word for another machine, and such words back
 * into options there. Verbose is sent only if some source has set it, so a list with neither word
 * stands for an untouched default.
 */
#include "c2c/wanted_detail.h"

#include <algorithm>

#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr const char *quiet = "-quiet", *verbose = "-verbose";
constexpr auto place = static_cast<std::size_t>(OptionId::verbose);

}  // namespace

void addWantedDetail(std::vector<std::string>& words) {
    const Options options = optGetCurrentOptions();
    if (!options->verbose)
        words.emplace_back(quiet);
    else if (options->setBy[place] != 0)
        words.emplace_back(verbose);
}

void takeWantedDetail(const std::vector<std::string>& words, clientOptions& options) {
    const bool isQuiet = std::ranges::count(words, quiet) > 0,
               isVerbose = std::ranges::count(words, verbose) > 0;
    // With both words quiet wins; with neither, verbose becomes true and its source 0.
    options.verbose = !isQuiet;
    options.setBy[place] = isQuiet || isVerbose ? optionSource::application : 0;
}

void dropWantedDetail(std::vector<std::string>& words) {
    std::erase_if(words, [](const std::string& word) { return word == quiet || word == verbose; });
}

}  // namespace zar
