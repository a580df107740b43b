// What lies now where the server knows an object.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/files/folder.h"

namespace zar {

enum class PlaceNow : std::uint8_t {
    itself,   // or something of its kind, or nobody can tell
    nothing,  // it is gone, or has another name
    another,  // what can't come back beside it: a folder in place of a file, a database without its old log
};

// SQLite's files beside a database. An old one would destroy the state of the database that is there now.
inline constexpr std::u16string_view endsOfLogs[] = {u"-wal", u"-journal"};
bool isSqliteDatabase(std::u16string_view name);

// Objects come in the order of a tree: below a folder that is gone there is nothing to look for.
class PlacesNow {
public:
    PlaceNow look(const fileSpec_t& object, const attrib_t& attrib);

private:
    bool isBelowGone(const fileSpec_t& object);

    std::uint32_t fsID_ = 0;
    std::u16string gone_, there_;  // folders of the last objects
    FolderPtr folder_;             // the last one, while it is there
};

}  // namespace zar
