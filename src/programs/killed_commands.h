// What commands have left half done that were killed.
#pragma once

namespace zar {

class Console;

// A database that a killed restore has left half there would be backed up so, or not at all. Whether people
// were told of a restore.
bool clearUpAfterKilled(Console& console);

}  // namespace zar
