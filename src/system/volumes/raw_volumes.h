// Volumes as devices, below any file system.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/files/files.h"
#include "object/file_spec.h"

namespace zar {

// "\\.\C:", or "\\?\Volume{...}" for a volume without a letter.
Rc psGetDevIoDriveString(const fileSpec_t& spec, std::u16string& device);

enum class DriveList { asKnown, refresh };
Rc psGetDevIoHandle(std::u16string_view device, DriveList drives, FileHandle& handle);

// Bytes of a device; rc::systemError when it has no length to tell.
Rc GetDevIoVolInfo(std::u16string_view device, std::uint64_t& length);

// --- The system partition ---

Rc psGetSystemPartition(std::u16string& device);
bool psIsEfiSystemPartition(std::u16string_view device);

}  // namespace zar
