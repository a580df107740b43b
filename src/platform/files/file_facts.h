// From what the kernel says of an object to what Windows says.
#pragma once

#include <sys/stat.h>

#include "platform/files/directory_entry.h"
#include "platform/files/extras.h"
#include "platform/files/object_ref.h"

struct WIN32_FILE_ATTRIBUTE_DATA;

namespace zar {

std::uint64_t stepsOf(const statx_timestamp& time);  // 100 ns since 1601
timespec timespecOf(std::uint64_t steps);
bool isLater(const timespec& one, const timespec& other);

// A character device 0:0, which no program can open: overlay file systems, as containers have them, say by it
// that a file was deleted. So it is content.
bool isWhiteout(const struct statx& facts);
bool isWhiteout(const ObjectRef& object);

// Everything of the entry but its name and what is `plain`.
void describe(const struct statx& facts, const FileExtras& extras, DirectoryEntry& entry);

// The same for an object, with `plain`; asks for all of it. Answers 0 or a Win32 code.
DWORD describe(const ObjectRef& object, DirectoryEntry& entry);

// As much of it as every Windows call tells that speaks of files.
void giveFacts(const DirectoryEntry& entry, WIN32_FILE_ATTRIBUTE_DATA& facts);

}  // namespace zar
