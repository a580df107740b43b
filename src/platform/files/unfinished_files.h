// Files that are written beside the place that they take when they are whole. What a killed
// process has left of them goes when the next one writes there or lists the directory, and no backup has it.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

namespace zar {

// A name that tells whose the file is. No other file of this process has it.
std::string unfinishedFileName();

// Who else writes to the directory, on another machine as well, leaves the file alone while the
// handle is open.
void holdUnfinishedFile(HANDLE file);

// What it will be called, for whoever tells of it in the same thread meanwhile.
void willBeCalled(std::u16string_view unfinished, std::u16string_view name);
std::string laterNameOf(std::string path);  // others keep theirs

bool isUnfinishedName(std::u16string_view name);

// Removes files with such names that have no living owner.
void removeUnfinishedFiles(std::u16string_view directory);
// Also in all folders below it, as far as they lie on the same disk.
void removeUnfinishedFilesBelow(std::u16string_view directory);

}  // namespace zar
