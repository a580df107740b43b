// How senders of this room turn the names of a file specification into those that the server
// keeps, and how they report what could not be sent.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "object/file_spec.h"
#include "wire/names.h"

namespace zar {

class SessionObject;

std::uint32_t cuGetSessAppType(const SessionObject& session);
inline Unicode unicodeOf(const fileSpec_t& spec) {
    return spec.space->fsCSType == 1 ? Unicode::yes : Unicode::no;
}

// The delimiter stands at the end of the path, not in front of the name.
struct ServerName {
    ServerName(const SessionObject& session, std::u16string_view path, std::u16string_view name,
               char16_t delimiter);
    // In upper case, where the server wants that.
    void upper(const SessionObject& session, bool caseSensitive);

    std::u16string hl, ll;
};

// Queries that name nobody ask for everybody's objects.
inline std::u16string_view orAll(std::u16string_view owner) {
    return owner.empty() ? std::u16string_view(u"*") : owner;
}

// Paths of the system state keep the case of what follows a "|".
void upperSystemStatePath(std::u16string& path, const fileSpec_t& spec, std::uint32_t appType);

// The file-space name that the server knows the object's file space by.
std::u16string_view serverFsName(const fileSpec_t& spec);
// It was another file space when the request was made: the path names the real one.
bool hasOtherFsName(const fileSpec_t& spec);

// Writes a failure to the error log, and answers it.
Rc reportSend(Rc rc, const char* function, std::uint32_t verbCode);

}  // namespace zar
