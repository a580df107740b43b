// ARCHSYMLINKASFILE: a link goes into the archive as the file that it leads to, by its own name.
#pragma once

#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

// Leads the name of a link to its file, whose attributes it gets. False, and nothing has changed, for a link
// to a folder or to nothing. The file can be read by that name as long as the process lives.
bool followLink(fileSpec_t& link, attrib_t& attrib);

}  // namespace zar
