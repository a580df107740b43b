// Which snapshots are kept so that the next backup of a folder can ask the file system what has changed
// since. All processes of a machine share the book; a snapshot that stands in no line of it goes.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/snapshots/difference.h"
#include "platform/types.h"

namespace zar {

// What these snapshots are kept as.
inline constexpr std::string_view comparedSnapshot = "differences";

struct DifferenceBase {
    std::string server;     // whose copy of the folder it is about: server, node and file space
    std::string folder;     // by its Linux path
    std::string rules;      // by which that copy was made
    std::string snapshot;   // which it is equal to, but for what its change log names
    std::int64_t used = 0;  // when somebody last changed the file space at the server
};

std::vector<DifferenceBase> differenceBases();

// Whether a folder of a drive ("C:") lies where later snapshots can be compared with earlier ones.
bool canTellDifferences(std::u16string_view drive, const std::string& folder);
// What has changed in a folder between two snapshots that are kept. False when only a walk can tell.
bool compareSnapshots(const std::string& earlier, const std::string& later, const std::string& folder,
                      std::vector<Difference>& found);

// The set behind the last version that this machine keeps of a folder ("C:\srv"), or behind the one with that
// number. Empty when there is none.
std::string setOfVersion(std::u16string_view folder, std::u16string_view number);

// Changes the book while nobody else does. Answers 0 or a Win32 code; then it stays as it was.
DWORD changeDifferenceBases(const std::function<void(std::vector<DifferenceBase>&)>& change);

}  // namespace zar
