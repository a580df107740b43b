// When each machine was last looked into for its applications, and what it had. The home remembers it: those
// of longest ago come first.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

struct LastScan {
    dsDate date = {};               // zero for a machine that never was
    std::string applications = {};  // "MS SQL:2012:Microsoft SQL Server 2012, …"
};
// By the machine's UUID.
LastScan lastScanOf(std::u16string_view machine);
Rc noteScan(std::u16string_view machine, const LastScan& scan);

}  // namespace zar
