// All names of a file that has several, so that backup and restore treat them as one
// object.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

#include "base/rc.h"
#include "object/file_spec.h"

namespace zar {

// Names that were met as another name of a file already handled, as paths below the
// root of their volume.
using NamesMet = std::unordered_set<std::u16string>;

// Fills the record's list of names and its hash when the file has two or more: its own
// drive path first, then the others as paths below the root of the volume, which also
// go into `met`. A busy file counts as one without other names.
Rc psIsHardLink(fileSpec_t& spec, NamesMet& met);

}  // namespace zar
