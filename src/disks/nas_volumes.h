// Volumes of filers: what stands behind a network drive, and whether the filer exports a whole volume.
// Only of those can snapshots be compared.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

struct NasVolume {
    std::u16string filer, volume, exportedPath, mountOptions;
    std::uint32_t shareError = 0;  // not 0: the filer does not tell about its share
};
// Leaves the answer empty for a path that no filer is behind.
Rc nsGetNasVolumeInfo(bool nfs, std::u16string_view path, NasVolume& found);

enum class FilerVolume { whole, part, invalid };

// For a share the volume becomes its bare name.
FilerVolume scIsNasQtree(bool nfs, std::u16string& volume, std::u16string_view exportPath);

}  // namespace zar
