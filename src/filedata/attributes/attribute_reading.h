// Reading the attribute record of one object. Whole directories are read faster, see
// directory_scan.h; both give the same record for the same object.
#pragma once

#include <string_view>

#include "base/codes.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/files/directory_reader.h"

namespace zar {

// rc::notFound, and `type` objectType::notFound, for an object that does not exist;
// rc::accessDenied and others for one that can't be read. A link is read as itself.
Rc fioGetAttrib(const fileSpec_t& spec, attrib_t& attrib);

// What the platform tells of an object: 0 or a Win32 code.
DWORD fioReadEntry(const fileSpec_t& spec, DirectoryEntry& entry);

// Whether the path names a mount point or another link.
bool fioGetAttribByName(std::u16string_view path);

// The sizes by which old backups know an object's security, see AttribChange::aclIncompat.
Rc fioGetLegacyAcl(const fileSpec_t& spec, attrib_t& attrib);

}  // namespace zar
