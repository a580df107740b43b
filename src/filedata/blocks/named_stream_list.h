// Which streams an object has beside its data, and how large everything is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "filedata/codes.h"
#include "platform/types.h"

namespace zar {

inline constexpr std::u16string_view capabilitiesStream = u"security.capability";  // of a program

struct NamedStreamInfo {
    std::u16string name;  // without ':' and "$DATA"
    std::uint64_t size = 0;
};

struct BackupStreamInfo {
    std::vector<NamedStreamInfo> streams;
    std::uint64_t namedStreamBytes = 0;  // names and data
    std::uint64_t totalBytes = 0;        // what BackupRead gives for the object
    std::uint32_t checksum = 0;          // of the small streams' data, from GetNamedStreamInfo
};

// The named streams alone: much faster, for the object is not opened.
Rc GetNamedStreamInfo(std::u16string_view name, BackupStreamInfo& info);
Rc GetNamedStreamInfo(HANDLE file, BackupStreamInfo& info);

// rc::notDiskFile for a device, pipe or socket; `isRoot` for the top of a file space.
Rc GetBackupStreamInfo(std::u16string_view name, bool isRoot, BackupStreamInfo& info);
Rc GetBackupStreamInfo(HANDLE file, bool isRoot, BackupStreamInfo& info);

}  // namespace zar
