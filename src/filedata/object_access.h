// Is it there, may I touch it, away with it: questions and orders about single objects.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "filedata/codes.h"
#include "object/file_spec.h"
#include "platform/types.h"
#include "system/codes.h"

namespace zar {

enum class FileAccess : std::uint8_t {
    exist = 0,
    execute = 1,  // as exist
    write = 2,
    read = 4,
    readWrite = 6,
    isDirectory = 8,
    directoryAccess = 16,
};

// rc::notFound for an object that does not exist, and only then; rc::accessDenied,
// rc::fileInUse, rc::notDirectory, or why nobody can tell. The object stays as it is.
Rc fioCheckFileAccess(const fileSpec_t& spec, FileAccess access = FileAccess::exist);
Rc fioCheckObjAccess(std::u16string_view name, FileAccess access = FileAccess::exist);

// True also for an object that can't be opened. `error` tells why it is unknown whether
// there is one; 0 for one that certainly is not.
bool fioFileExists(std::u16string_view name, DWORD* error = nullptr);

// True for a directory and for a link to one.
bool leadsToDirectory(std::u16string_view name, std::uint32_t fileAttributes);

bool fioTapeDevExists(std::u16string_view device);
// rc::invalidFileSystem when the volume of the name does not answer.
Rc fioFSChkValid(std::u16string_view name);

// The path at which the volume is mounted that holds `path`, without a backslash at its end.
Rc getVolumeNameForMountPoint(std::u16string_view path, std::u16string& volumePath);

// Read-only files as well. A directory stays, and that is success; likewise the other way.
Rc fioDelete(const fileSpec_t& file);
Rc fioDirDelete(const fileSpec_t& directory);

}  // namespace zar
