/*
 * Makes and deletes shares over WMI, each time through a new connection that logs in as the
 * domain's administrator. The names of shares that were made are kept in a set, which spares a
 * second request for the same name and tells the destructor what to delete.
 */
#include "vm/files_back/guest_shares.h"

#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "session/sign_on/password_utilities.h"
#include "vm/described/volumes_and_shares.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

Rc connect(WMIGetVolumes& shares, const std::string& host) {
    StoredLogin login;
    if (!findDomainLogin(login)) {
        ZAR_TRACE(TR_VMRESTFILE, "%s: Error, could not find the domain credentials.\n", __func__);
        return rc::noDomainLogin;
    }
    return shares.connect(toUtf16(host), login.userId, login.password);
}

}  // namespace

bool findDomainLogin(StoredLogin& login) {
    return pswdFGetOtherPswd(StoredKind::domain, u"LOCALHOST", login).ok() && !login.userId.empty() &&
           !login.password.empty();
}

Rc vmNetworkShareUtils::createShare(const std::string& name, const std::string& path,
                                    std::u16string_view account) {
    if (names_.contains(name)) return {};
    WMIGetVolumes shares;
    Rc rc = connect(shares, host_);
    if (rc.ok()) rc = shares.CreateShare(name, path, account);
    ZAR_TRACE(TR_VMRESTFILE, "%s: CreateShare returned rc = %d\n", __func__, rc.number());
    // Only after success, so a name that failed can be asked for again and is not deleted in the
    // end.
    if (rc.ok()) names_.insert(name);
    return rc;
}

vmNetworkShareUtils::~vmNetworkShareUtils() {
    WMIGetVolumes shares;
    if (names_.empty() || connect(shares, host_).failed()) return;
    for (const std::string& name : names_) (void)shares.DeleteShare(name);
}

}  // namespace zar
