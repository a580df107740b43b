// Copies of files. The kernel makes them: where the file system can, both files share their data afterwards,
// and it takes a moment. Holes stay holes.
#pragma once

#include <cstdint>
#include <functional>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/types.h"

namespace zar {

// Hears how many bytes have come since the last time; false ends the copy.
using CopyNews = std::function<bool(std::uint64_t bytes)>;

// `to` has `size` bytes afterwards, zeros where `from` has ended before. Answers 0 or an errno,
// ECANCELED when nobody wanted more of it.
int copyData(int from, int to, std::uint64_t size, const CopyNews& copied = {});

// Of files that the engine has opened. Answers 0 or a Win32 code.
DWORD copyFileData(HANDLE from, HANDLE to, std::uint64_t size, const CopyNews& copied);

// Where a file has data, from there on; the largest number when it has none. Holes are skipped: anybody's
// file may be one of exabytes.
std::uint64_t nextData(const Descriptor& file, std::uint64_t at);

// With everything that belongs to the file: owner, mode, times, attributes and access lists. The copy has its
// name when it is whole; a name that is taken stays. Answers 0 or an errno. An owner that may not be given is
// left out.
int copyWithAll(const char* from, const char* to);
int copyWithAll(const Descriptor& from, const char* to, const CopyNews& copied = {});
// Attributes and access lists alone.
int copyAttributes(const ObjectRef& from, const ObjectRef& to);

}  // namespace zar
