// From what the kernel says of an object to what Windows says.
#pragma once

#include <sys/stat.h>

#include "platform/files/directory_entry.h"
#include "platform/files/extras.h"
#include "platform/files/object_ref.h"

namespace zar {

std::uint64_t stepsOf(const statx_timestamp& time);  // 100 ns since 1601
timespec timespecOf(std::uint64_t steps);
bool isLater(const timespec& one, const timespec& other);

// Everything of the entry but its name and what is `plain`.
void describe(const struct statx& facts, const FileExtras& extras, DirectoryEntry& entry);

// The same for an object, with `plain`; asks for all of it. Answers 0 or a Win32 code.
DWORD describe(const ObjectRef& object, DirectoryEntry& entry);

}  // namespace zar
