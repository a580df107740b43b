// Whether a file that stands somewhere already is what a restore would put there.
#pragma once

#include <string>

namespace zar {

struct DataHandle;

// Of a restored object whose stream has ended: what has its name now has the same data, named streams and
// rights. Sizes and dates are for the caller, who knows them without a look into the file.
bool isWhatStandsThere(DataHandle& object);

// Two files here are the same but for their names.
bool areAlike(const std::u16string& one, const std::u16string& other);

}  // namespace zar
