// What the product calls itself in its own files.
#pragma once

#include <string>
#include <string_view>

namespace zar {

inline constexpr std::string_view productName = "OKV Velmar Vault";
inline constexpr std::string_view productVersion = "7.1.4.0";

// " Tue Dec 22 17:44:26 2026": 25 characters, a blank first.
std::string buildDate();

}  // namespace zar
