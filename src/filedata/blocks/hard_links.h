// Files with several names. A backup sends each name with the file's data, so that each can
// be restored alone, and their attributes tell which names belong together. Other clients, and older
// backups, list the names in the data: so does each name here, with those that went before it. A restore
// makes one file of those names again that it wrote itself, and of those that nobody has; nobody else's
// file is touched.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

class RestoreRun;
struct DataHandle;

// Where the other names belong when the object went from `own` to `now`: they make the same
// change of path. Those that it does not reach are left out. `others` are paths below the
// root of the volume.
std::vector<std::u16string> followedNames(std::u16string_view own, std::u16string_view now,
                                          std::span<const std::u16string> others);

// Joins a file that was restored, closed, and has other names, with the one that this
// restore wrote first. Files that differ by now stay apart. A failure is logged.
void linkToOtherName(const DataHandle& object);

// The same for a file that an interrupted run of the restore has written.
void linkWrittenBefore(const fileSpec_t& spec, const attrib_t& attrib, RestoreRun& run);

}  // namespace zar
