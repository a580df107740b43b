// What groups consist of, as the server tells it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "object/attributes.h"
#include "verbs/backup_queries.h"

namespace zar {

class SessionObject;

struct groupEntry_t {
    std::u16string name, secondName;
    std::uint64_t parent = 0, id = 0;
    std::uint32_t fsID = 0;
    bool hasData = false;
    attrib_t attrib;
};

// With `dataOnly` those that carry data.
Rc baQueryGroupLeaders(SessionObject& session, const GroupQuery& query, std::vector<groupEntry_t>& entries,
                       bool dataOnly = false);

// Stands behind the path of a leader until its group is complete.
inline constexpr std::u16string_view temporaryGroupName = u"\\\\\\KRV_TEMP_GROUP_LEADER";
inline bool isOpenGroup(std::u16string_view hl) {
    if (hl.ends_with(u'\\')) hl.remove_suffix(1);  // as on the wire
    return hl.ends_with(temporaryGroupName.substr(2));
}

}  // namespace zar
