// Options of a run that have a field of their own in the request. Beside it they travel as they are typed,
// for a field can't say "no": there 0 means that the options at the agent decide.
#pragma once

#include <string>
#include <vector>

#include "wire/client_backup_verbs.h"

namespace zar {

// `typed` ("-archmc=YEAR") has to outlive the request.
void putWishes(const std::vector<std::string>& typed, verb::DiBackup& request);
void putWishes(const std::vector<std::string>& typed, verb::DiRestore& request);
// Adds those that are in fields alone.
void takeWishes(const verb::DiBackup& request, std::vector<std::string>& typed);
void takeWishes(const verb::DiRestore& request, std::vector<std::string>& typed);

// Whether the option ("-deletefiles") was typed, and not as "no".
bool isWished(const std::vector<std::string>& typed, std::string_view option);

}  // namespace zar
