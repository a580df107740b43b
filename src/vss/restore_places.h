// What a restore of components has to know and do besides files: where a relocation list sends
// them, the machine's boot configuration, and who is right about the replicated system volume.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// "1^C:\data\...\*^D:\new\=2": a version, then patterns with their destinations. Behind "\=" stands how many
// names of the file's own path go along. rc::placesUnusable for another list, rc::placeNotListed when no
// pattern fits, rc::placesOfOtherVersion for an unknown version.
Rc getRelocationDirFromRMS(std::u16string_view list, std::u16string_view file, std::u16string& directory);

// What the machine's firmware starts, which lies on no disk. `said` is for people: what is left to do.
enum class BootConfiguration : bool { save, restore };
Rc BCDImportExport(std::u16string_view file, BootConfiguration what, std::string& said);

// The system volume as it is restored replaces that of other machines. rc::systemError when the registry does
// not take it.
Rc setAuthSysvolFrsDfsRegSettings();

}  // namespace zar
