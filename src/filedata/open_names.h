// Names by way of a folder that is open (fileSpec_t::folder): they mean the same objects for as long as it
// is, whoever exchanges folders meanwhile.
#pragma once

#include <string>

#include "base/codes.h"
#include "filedata/codes.h"
#include "object/file_spec.h"
#include "platform/files/folder.h"

namespace zar {

// The name that opens an object, of a record whose volume is resolved: good as long as the record is there,
// which keeps its folder open. Without one it is the full name.
std::u16string fioOpenName(fileSpec_t& spec);

// The folder that the record's path names, if it or the one above it is held open. Null with a Win32 code, as
// Folder::enter(), or without one where neither is open.
FolderPtr fioOpenFolder(fileSpec_t spec, const Folder::Identity& seen, DWORD& error);
// What that code means for a backup.
Rc fioWhyNotOpened(DWORD error);

}  // namespace zar
