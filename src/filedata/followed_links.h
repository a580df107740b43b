// A link goes to the server as what it leads to, by its own name: files with ARCHSYMLINKASFILE, and the
// folders of programs that somebody has moved to another disk.
#pragma once

#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

// Leads the name of a link to its file, whose attributes it gets. False, and nothing has changed, for a link
// to a folder or to nothing. The file can be read by that name as long as the process lives.
bool followLink(fileSpec_t& link, attrib_t& attrib);

// The name of a link stands for a place from now on, which may be one in a snapshot. False when it can't.
bool leadLinkTo(fileSpec_t& link, const fileSpec_t& place);

}  // namespace zar
