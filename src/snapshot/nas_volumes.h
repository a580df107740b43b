// Whether the volume that a filer exports is a whole one: only of those can snapshots be compared.
#pragma once

#include <string>
#include <string_view>

namespace zar {

enum class FilerVolume { whole, part, invalid };

// For a share the volume becomes its bare name.
FilerVolume scIsNasQtree(bool nfs, std::u16string& volume, std::u16string_view exportPath);

}  // namespace zar
