// Files that get their name when they are whole. Until then nobody finds them, and nothing is
// left of one that is closed, or whose process is killed.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

// An empty file on the file system of the directory, to be read and written. With WRITE_DAC in `access` it
// is its owner's alone until its protection is set. INVALID_HANDLE_VALUE with the last error:
// ERROR_PATH_NOT_FOUND when the directory is missing, ERROR_NOT_SUPPORTED where such files are not known.
HANDLE createUnnamedFile(std::u16string_view directory, DWORD access);

// While one stands, a directory in which its thread makes one file after another is looked up once. Should it
// be moved meanwhile, the next few go with it.
class DirectoryStaysOpen {
public:
    DirectoryStaysOpen();
    ~DirectoryStaysOpen();
    DirectoryStaysOpen(const DirectoryStaysOpen&) = delete;
    DirectoryStaysOpen& operator=(const DirectoryStaysOpen&) = delete;
};

// False when nothing has this name with one of these ends in the directory that the file was made in: a quick
// look, before others.
bool mayStandBeside(HANDLE file, std::u16string_view name, std::initializer_list<const char*> ends = {""});

// One that never gets a name, for what its owner notes meanwhile. Closed, with errno set, when there can be none.
Descriptor scratchFileIn(const std::string& folder);

// 0, or why it has no name now: ERROR_ALREADY_EXISTS when there is an object called so.
DWORD giveName(HANDLE file, std::u16string_view name);

}  // namespace zar
