// The fixed volumes of this computer, and shares of its folders that are made for one account.
//
//     WMIGetVolumes shares;
//     Rc rc = shares.connect();                             // another computer: rc::hostNotReached
//     if (rc.ok()) rc = shares.CreateShare("restored", "C:\\mnt\\restored", u"SALES\\anna");
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/described/machine_record.h"

namespace zar {

class WMIGetVolumes {
public:
    Rc connect(std::u16string_view server = {});

    Rc GetVolumes(std::vector<WMIVol>& volumes);
    // The account, "DOMAIN\user", "user@domain" or "user", gets all rights, and nobody else any.
    Rc CreateShare(std::string_view name, std::string_view folder, std::u16string_view account);
    Rc DeleteShare(std::string_view name);  // rc::notFound when there is none

    static void SplitAccount(std::u16string_view account, std::u16string& domain, std::u16string& user);
};

}  // namespace zar
