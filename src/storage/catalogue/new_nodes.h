// Anybody may register as many nodes as he likes. Until a node has a backup that is older than a day, it
// shares with all others like it what one of the known nodes may take of the server.
#pragma once

#include <cstdint>

#include "storage/catalogue/catalogue.h"

namespace zar {

bool isNewNode(ObjectCatalogue& catalogue, std::int64_t node, Seconds now);

}  // namespace zar
