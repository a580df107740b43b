// The fixed volumes of this computer, and shares of its folders that are made for one account.
//
//     WMIGetVolumes shares;
//     Rc rc = shares.connect();                             // or (u"PC", u"SALES\\admin", password)
//     if (rc.ok()) rc = shares.CreateShare("restored", "C:\\mnt\\restored", u"SALES\\anna");
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "platform/network/remote_share.h"
#include "vm/described/machine_record.h"

namespace zar {

class WMIGetVolumes {
public:
    // Another computer takes a login of its administrators: rc::managementRefused for any other,
    // rc::hostNotReached where nothing answers.
    Rc connect(std::u16string_view server = {}, std::u16string_view user = {}, const Secret& password = {});

    Rc GetVolumes(std::vector<WMIVol>& volumes);
    // The account, "DOMAIN\user", "user@domain" or "user", gets all rights, and nobody else any.
    Rc CreateShare(std::string_view name, std::string_view folder, std::u16string_view account);
    Rc DeleteShare(std::string_view name);  // rc::notFound when there is none

    static void SplitAccount(std::u16string_view account, std::u16string& domain, std::u16string& user);

private:
    std::u16string server_;                    // empty: this one
    std::unique_ptr<RemoteShare> connection_;  // the login lasts as long
};

}  // namespace zar
