// The directories and log files of a client that no option names: they come
// from the environment, else from the current directory.
#pragma once

#include <string>
#include <string_view>

#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// Right after optInitOptions, before any file is read.
void optSetDefaultLogNames(clientOptions& options);

// The message repository of the machine's language in the configuration directory.
void optSetRepositoryPath(clientOptions& options);

// The log names that nobody gave stand beside the error log.
void optSetLogsBesideErrorLog(clientOptions& options);

// The configuration directory, else the current one.
std::u16string optGetConfigDir(const clientOptions& options);

// Creates the directories of a path. False for a path without a backslash and
// when that fails.
enum class PathNames : std::uint8_t { directory, file };
bool optCheckLogDir(std::u16string_view path, PathNames what);

}  // namespace zar
