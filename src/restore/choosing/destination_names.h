// Where an object of the server goes: its name below the destination of the request, or its
// own place.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "filedata/codes.h"
#include "object/file_spec.h"
#include "restore/restore_spec.h"
#include "system/codes.h"

namespace zar {

inline constexpr std::size_t longestRestorePath = 6000;

struct RestoredName {
    std::u16string hl, ll;
};

// The names of an object that the server calls `hl` and `ll`. rc::pathTooLong when they grow
// beyond what a path may have; rc::nameInvalid for names that would lead elsewhere, or that
// no object can have.
Rc rpBuildOneFile(const restoreSpec& spec, std::u16string_view hl, std::u16string_view ll,
                  RestoredName& destination);

// The object of that name as fioOpen takes it.
fileSpec_t destinationSpec(const restoreSpec& spec, std::u16string_view hl, std::u16string_view ll);

// Whether two objects whose names differ in capitals only would be one there.
bool placesIgnoreCase(const restoreSpec& spec);

}  // namespace zar
