/*
 * Decides whether a Linux partner is to mount file systems for this node, asks the server which
 * computer that is, and has its agent try a login on a machine. The names of the session are
 * copied under its lock, then a query session of its own brings the partner's record.
 * vmAuthenticateLinux builds on that: record, address, agent, one mount request. Its caller gets
 * the record only when the login was accepted.
 */
#include "vm/files_back/linux_partner.h"

#include "base/trace/trace.h"
#include "c2c/known_agents.h"
#include "c2c/line_owner.h"
#include "c2c/machine_mounts.h"
#include "session/codes.h"
#include "session/session.h"
#include "system/codes.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/guest_shell.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/guest_systems.h"
#include "vm/mover/backup_queries.h"

namespace zar {

// The case of the letters counts: SALES_MP_WIN fits, sales_mp_win does not.
bool hasLinuxMountPartner(std::u16string_view node) {
    return node.ends_with(u"_MP_WIN");
}

Rc isOfWindows(vmAPISendData& api, const BackupContents& backup, bool& isWindows) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    visdkVmDeviceOptions machine;  // what can't be read of it tells nothing
    // A description that does not parse is no failure: the family is then judged by what guestId
    // and guestFullName hold, and only a failed read of the object is returned.
    static_cast<void>(
        ovfGetConfiguration({reinterpret_cast<const char*>(text.data()), text.size()}, machine));
    isWindows = guestFamilyOf(machine.guestId, machine.guestFullName) == GuestFamily::windows;
    ZAR_TRACE(TR_VMRESTFILE, "%s: Guest with Id: \"%s\", \"%s\": Windows %d\n", __func__, machine.guestId,
              machine.guestFullName, isWindows);
    return {};
}

Rc getLinuxMountPartner(const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner) {
    std::u16string own, target;
    {
        const SessionLock lock(*session);
        own = session->attr.names.authorizingNode();
        target = session->attr.names.node();
    }
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    vmAPISendData::MountProxy found;
    const Rc rc = api->getflrMountProxyInfo(own, target, found);
    // The query session is ended before the outcome is looked at, so it does not stay open when
    // the query fails.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    ZAR_TRACE(TR_VMRESTFILE, "%s: WinNode:%s LinNode:%s DCNode:%s LinIP:%s LinPort:%s: %d\n", __func__, own,
              found.node, target, found.hlAddress, found.llAddress, rc.number());
    // An empty node decides, not rc: a communication failure is passed on as it is, all else, even
    // a query that went well, becomes rc::noMountPartner.
    if (found.node.empty()) return isCommFailure(rc) ? rc : rc::noMountPartner;
    partner = std::move(found);
    return ended;
}

std::string addressOfPartner(const vmAPISendData::MountProxy& partner) {
    if (partner.hlAddress.empty()) return addressOf(partner.node);
    // With hlAddress "lnx1" and llAddress "1500" this gives "lnx1:1500"; without llAddress just
    // "lnx1".
    return toUtf8(partner.hlAddress) + (partner.llAddress.empty() ? "" : ':' + toUtf8(partner.llAddress));
}

Rc vmAuthenticateLinux(std::string_view guestAddress, std::string_view user, const Secret& password,
                       const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner) {
    vmAPISendData::MountProxy found;
    if (const Rc rc = getLinuxMountPartner(session, found); rc.failed()) return rc;
    AgentCall call;
    if (!callTo(addressOfPartner(found), call)) return rc::noMountPartner;
    {
        const SessionLock lock(*session);
        call.who.asNode = session->attr.names.node();
        call.server = session->attr.serverName;
    }
    AgentSession agent;
    if (const Rc rc = openKnownAgent(call, agent); rc.failed()) return rc;
    static_cast<void>(claimLine(*session, agent.line()));
    MountAnswer answer;
    const Rc rc = askMounts(agent.line(),
                            {.action = MountAction::authenticateUser,
                             .vmHost = std::string(guestAddress),
                             .vmUserName = std::string(user),
                             .vmUserPwd = password},
                            answer);
    ZAR_TRACE(TR_VMRESTFILE, "%s: Authentication Status: %s rc=%d\n", __func__, answer.authStatus,
              rc.number());
    if (rc.failed()) return rc;
    // rc tells only whether the request went through; whether the login was let in stands in
    // authStatus.
    if (answer.authStatus != authStatus::authenticated) return rc::authenticationFailure;
    partner = std::move(found);
    return {};
}

}  // namespace zar
