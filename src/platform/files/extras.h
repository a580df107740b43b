// What Windows knows of a file and Linux has no place for: attribute bits, and a
// creation time that was set. They lie in one extended attribute of the file, which
// ordinary files do not have. This header names all attributes of this layer.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/files/object_ref.h"
#include "platform/types.h"

namespace zar {

inline constexpr std::string_view ownAttributes = "user.zar.", ownAttributesOfRoot = "trusted.zar.";
inline constexpr char extrasAttribute[] = "user.zar.object";
inline constexpr char extrasAttributeOfLink[] = "trusted.zar.object";  // links take no "user." ones
inline constexpr char securityAttribute[] = "user.zar.security";
inline constexpr char unfinishedAttribute[] = "trusted.zar.unfinished";      // see changed_security.h
inline constexpr std::string_view largeStreamAttribute = "user.zar.large.";  // with the stream's name

struct FileExtras {
    DWORD attributes = 0;
    std::uint64_t creationTime = 0;  // 100 ns since 1601; 0 when none was set

    bool empty() const { return attributes == 0 && creationTime == 0; }
};

// Attribute bits that are kept here; the others are read off the file itself.
inline constexpr DWORD keptAttributes = 0x1 | 0x2 | 0x4 | 0x20 | 0x100 | 0x1000 | 0x2000;

FileExtras readExtras(const ObjectRef& object, bool link);

// Answers 0 or an errno. A file system that has no extended attributes is no
// failure: the extras are lost, and people are told once.
int writeExtras(const ObjectRef& object, bool link, const FileExtras& extras);

// The bits alone, likewise.
int writeAttributes(const ObjectRef& object, DWORD attributes);

// Tells once that extended attributes are missing somewhere.
void noticeNoAttributes();

// Which attributes an object has, as far as this layer cares.
struct AttributeSummary {
    bool any = false;
    bool extras = false;
    bool protection = false;  // ACLs or a stored descriptor
    bool streams = false;
    bool largeStreams = false;
};
AttributeSummary summarizeAttributes(std::string_view names);

}  // namespace zar
