/*
 * Reads SUBDIR together with the mark of who set it, so that a value nobody gave comes out as
 * nullopt and not as a plain no. wantSubfolders writes value and mark together.
 */
#include "programs/subfolders.h"

#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"

namespace zar {

static std::uint16_t saidBy(const clientOptions& options) {
    return options.setBy[static_cast<std::size_t>(OptionId::subdir)];
}

std::optional<bool> typedSubfolders() {
    const Options options = optGetCurrentOptions();
    const bool isTyped = (saidBy(*options) & optionSource::application) != 0;
    return isTyped ? std::optional(options->subdir) : std::nullopt;
}

std::optional<bool> wantedSubfolders() {
    const Options options = optGetCurrentOptions();
    return saidBy(*options) != 0 ? std::optional(options->subdir) : std::nullopt;
}

std::optional<bool> subfoldersToDelete() {
    const std::optional<bool> wanted = wantedSubfolders();
    // A yes that came from another source than application gives nullopt here, while a no from any
    // source stays a no.
    return wanted.value_or(false) ? typedSubfolders() : wanted;
}

void wantSubfolders(clientOptions& options, std::optional<bool> wanted) {
    options.subdir = wanted.value_or(false);
    // With nullopt the mark has to go as well: left standing, it would turn the false above into a
    // no that somebody meant.
    options.setBy[static_cast<std::size_t>(OptionId::subdir)] = wanted ? optionSource::application : 0;
}

}  // namespace zar
