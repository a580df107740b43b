// What the engine backs up lies in file spaces, one for each drive. These take a path
// apart into its file space and what is below it, as the backup side sees it.
// restore_source.h does it for the names that a restore is given.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "object/file_names.h"

namespace zar {

struct ParsedPath {
    std::u16string fs;         // "\\pc1\c$"; empty for a path without a volume
    std::u16string remainder;  // "\dir\f" as it was spelled, or empty
    fmFsNameRec record;
};
ParsedPath psParseLocalFS(std::u16string_view path);

// Server and share out of the name of a file space, where it has them.
void takeServerAndShare(std::u16string_view fs, fmFsNameRec& record);

// Fills volume, server, drive letter and name flags of a record from its file space,
// unless it has them or needs none.
void fmResolveVolume(fileSpec_t& spec);
fileSpec_t fmResolved(fileSpec_t spec);

// Puts the volume alias, a snapshot, in the place of the file space, or takes it away
// again. The same state twice changes nothing.
void fmSetSpecUseVolAlias(fileSpec_t& spec, bool use);
// The same with this one.
void fmUseVolAlias(fileSpec_t& spec, std::u16string_view alias, std::uint32_t id = 1);

// Checks the volume of an include-exclude pattern (Windows syntax) before it is compiled. Where needed the
// pattern is what then stands in `rewritten`: "*:\" becomes "?:\", the administrative share of a drive
// here becomes "c:\". rc::patternDrive for a bad drive, rc::patternDelimiter for a colon without
// backslash.
Rc psSplitFileSpec(std::u16string_view& pattern, std::u16string& rewritten);

// The text in front of the next backslash in "\\server\pipe\x"; this computer for "\\.\".
Rc psParsePipeName(std::u16string_view pipe, std::u16string& server);

// True when names in a server file space of this type are compared without regard to case.
bool psIsWindowsFsType(std::u16string_view typeName);

}  // namespace zar
