// Where the product keeps its settings in the machine's registry, below HKEY_LOCAL_MACHINE.
#pragma once

#include <string_view>

#define ZAR_PRODUCT_KEY u"SOFTWARE\\OKV\\VELK\\CurrentVersion"

namespace zar {

inline constexpr std::u16string_view clientKey = ZAR_PRODUCT_KEY u"\\BackupClient";

}  // namespace zar
