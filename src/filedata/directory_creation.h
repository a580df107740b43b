// Making directories, with all that are missing above them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "filedata/codes.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/files/folder.h"
#include "system/codes.h"

namespace zar {

// The path of an object, that is its `hl`; `failedAt` receives the part that could not be
// made. Objects of the system state get directories that only their owner may enter.
//
// rc::invalidParameter for a path that is not plain, rc::nameTooLong, rc::pathTooLong,
// rc::notDirectory when something else is in the way, rc::directoryNotMade for a
// directory that may not be made.
Rc fioMkDirPath(const fileSpec_t& spec, std::u16string* failedAt = nullptr);

// The path that an object needs, for a directory itself included. Answers for an object
// that exists what fioCheckFileAccess answers.
Rc fioMakeObjectPath(const fileSpec_t& spec, const attrib_t& attrib);

// A directory, with its parents or alone. rc::alreadyExists for one that is there.
// One for a restore is its alone until it gets rights of its own.
enum class DirectoryFor : std::uint8_t { everybody, owner, restore };
// Those of some system objects (fileSpec_t::objType) are their owner's alone.
DirectoryFor fioDirectoryFor(const fileSpec_t& spec);
Rc fioMakeDirs(std::u16string_view path);
Rc fioMakeDirectory(std::u16string_view path, DirectoryFor whom = DirectoryFor::everybody);
// The same in an open one, and held open from then on.
Rc fioMakeDirectory(const Folder& in, std::u16string_view name, DirectoryFor whom, FolderPtr& made);

// True for a path below a volume that leads downwards only: names between single
// backslashes, none of them "." or "..", none with characters that names can't have. Paths
// that come from a server must be plain before anything is made, opened or removed by them.
bool fioIsPlainPath(std::u16string_view path);

}  // namespace zar
