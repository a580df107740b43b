// What the change journal asks about names and places.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zar {

// Makes every missing directory of a drive path.
bool psMakeDirectory(std::u16string_view path);
bool psObjExists(std::u16string_view path);

// Changes of a file system can be journaled: "C:\..." on a fixed drive.
bool psIsValidFS(std::u16string_view path);
bool psIsFsLocal(std::u16string_view fileSpace);

// Seconds since 1970; nothing when there is no such object.
std::optional<std::int64_t> psGetFileWriteTime(std::u16string_view path);

// The last component looks like the short name of something: "PROGRA~1".
bool psShortNameMatches(std::u16string_view path);

}  // namespace zar
