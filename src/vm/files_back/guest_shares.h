// Shares of a Windows machine's drives, each for one account that has no right to the drive's own. They are
// made with the login of an administrator of the domain ('zarc set password -type=domain LOCALHOST USER'),
// and go with this object.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "session/sign_on/password_file.h"

namespace zar {

// The administrator's, if there is one.
bool findDomainLogin(StoredLogin& login);

class vmNetworkShareUtils {
public:
    explicit vmNetworkShareUtils(std::string host) : host_(std::move(host)) {}
    ~vmNetworkShareUtils();
    vmNetworkShareUtils(const vmNetworkShareUtils&) = delete;
    vmNetworkShareUtils& operator=(const vmNetworkShareUtils&) = delete;

    // One that is there already is not made again. rc::noDomainLogin without a login for it.
    Rc createShare(const std::string& name, const std::string& path, std::u16string_view account);

private:
    const std::string host_;
    std::set<std::string> names_;
};

}  // namespace zar
