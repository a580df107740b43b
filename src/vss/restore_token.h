// How one backup of a component travels between who lists backups and who restores them:
//
//     PC1\PostgreSQL\{id}\caption\main^\KRV\FULL\00000000000000\15\main^\caption^20260507080910^0|1020
//
// File space, path and name of its group, the date, and the numbers of the groups on the way to it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vss/component_record.h"

namespace zar {

struct VssRestoreToken {
    std::u16string fs, hl, ll;
    dsDate date;
    std::vector<std::uint64_t> ids;  // the last one is meant
};

// rc::invalidParameter for a name that holds "^".
Rc vssCreateRestRequestStr(const VssRestoreToken& parts, std::u16string& token);
// rc::invalidParameter for a text that is none.
Rc vssParseQueryTokenString(std::u16string_view token, VssRestoreToken& parts);

// What the names of a group say of its component. One in a machine's backup has the machine's name in front
// of its whole path: "web\PC1\orders".
Rc vssParseCompGroupName(std::u16string_view fs, std::u16string_view hl, std::u16string_view ll,
                         vssCompInfo& component);

}  // namespace zar
