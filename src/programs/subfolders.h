// Whether subfolders are meant. Without a word about it each command has it in its own way: a folder means
// all that is in it, and a pattern what fits it there.
#pragma once

#include <optional>

namespace zar {

struct clientOptions;

// "-subdir=no" alone keeps a restore from bringing them: SUBDIR NO in the options says what is backed up.
std::optional<bool> typedSubfolders();

// The same, else as the line in the options has it.
std::optional<bool> wantedSubfolders();
// ... for what deletes: SUBDIR YES in the options says what is backed up and restored, and widens nothing
// here.
std::optional<bool> subfoldersToDelete();
void wantSubfolders(clientOptions& options, std::optional<bool> wanted);  // as if it were typed

}  // namespace zar
