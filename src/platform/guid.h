// An id of 16 bytes, as disks, directories and the shadow copy service have it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct GUID {
    std::uint32_t Data1 = 0;
    std::uint16_t Data2 = 0, Data3 = 0;
    std::uint8_t Data4[8] = {};

    friend bool operator==(const GUID&, const GUID&) = default;
};

namespace zar {

std::string textOf(const GUID& id);  // "b5946137-7b9f-4925-af80-51abd60b20d5"
GUID idFrom(std::string_view text);  // by its digits alone; another number of them gives zeros
// False for what is not just such a text, with braces around it.
bool readGuid(std::string_view text, GUID& id);
// 16 bytes in the order in which they lie there, as file systems have theirs.
std::string uuidText(const std::uint8_t* bytes);

}  // namespace zar
