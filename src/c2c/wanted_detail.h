// How much a machine is to tell of what it does for another one: as people have chosen it there.
#pragma once

#include <string>
#include <vector>

namespace zar {

struct clientOptions;

// "-quiet" or "-verbose", as the options of this machine have it.
void addWantedDetail(std::vector<std::string>& words);
// Takes them out again, into the options of the work.
void takeWantedDetail(const std::vector<std::string>& words, clientOptions& options);
void dropWantedDetail(std::vector<std::string>& words);

}  // namespace zar
