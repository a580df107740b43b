// The attributes of a session by their numbers, for callers that know no names.
// Every number belongs to one family; asking another one answers the value that
// stands for "none": an empty text, 0 for flags, all bits set for numbers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/ds_date.h"

namespace zar {

class SessionObject;

std::u16string sessGetString(const SessionObject& session, int id);
std::uint32_t sessGetBool(const SessionObject& session, int id);
std::uint8_t sessGetUint8(const SessionObject& session, int id);
std::uint16_t sessGetUint16(const SessionObject& session, int id);
std::uint32_t sessGetUint32(const SessionObject& session, int id);
std::uint64_t sessGetUint64(const SessionObject& session, int id);
dsDate sessGetDate(const SessionObject& session, int id);

// A text that is too long for its attribute changes nothing.
void sessSetString(SessionObject& session, int id, std::u16string_view value);
void sessSetBool(SessionObject& session, int id, std::uint32_t value);
void sessSetUint8(SessionObject& session, int id, std::uint8_t value);
void sessSetUint16(SessionObject& session, int id, std::uint16_t value);
void sessSetUint32(SessionObject& session, int id, std::uint32_t value);
void sessSetUint64(SessionObject& session, int id, std::uint64_t value);
void sessSetDate(SessionObject& session, int id, const dsDate& value);

}  // namespace zar
