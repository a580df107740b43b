// Databases that writers saved are no part of the folders that they lie in: who restores those hears of them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "programs/console.h"

namespace zar {

class SessionObject;

// All that there are. Whether there are any.
bool tellSavedDatabases(const std::shared_ptr<SessionObject>& session, Console& console);

// Those that lie in restored folders ("C:\srv\") and did not come back with them.
void tellSavedDatabasesIn(const std::vector<std::u16string>& folders,
                          const std::shared_ptr<SessionObject>& session, Console& console);

}  // namespace zar
