// After restores of writers' components: what became of the places that they went to.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zar {

// Restores that were killed come to their end: what was there before is there again, and who worked with it
// goes on. Answers where that was. Where somebody has worked with the files since, they stay, which is told.
std::vector<std::string> endKilledRestores();

// Whether the components of a writer are parts of one program: who stops it for one stops it for all.
bool restoresTogether(std::string_view writer);

// Whether each component of a writer belongs to whoever runs its program, and what others have in its folders
// to them.
bool areOfOwners(std::string_view writer);

// Whether a writer's program, which works in these places when it runs, does not run.
bool isProgramMissing(std::string_view writer, const std::vector<std::string>& places);

}  // namespace zar
