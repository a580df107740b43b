/*
 * Lists the fixed drives of this computer and makes or deletes network shares on it or on another
 * one. connect() chooses which: server_ stays empty for this computer and otherwise goes along
 * with each share call, while the connection is held here. CreateShare() and DeleteShare() both
 * turn the error number of the network call into an Rc through resultOf().
 */
#include "vm/described/volumes_and_shares.h"

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/network/network.h"
#include "platform/security/access_list.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"
#include "system/codes.h"
#include "vm/described/codes.h"

namespace zar {
namespace {

// An answer that nobody knows is a failure, too.
Rc resultOf(std::string_view step, std::u16string_view share, DWORD error) {
    ZAR_TRACE(TR_WMI, "%s of share '%s': error %u\n", step, share, error);
    switch (error) {
        case NERR_Success:
            return {};
        case ERROR_ACCESS_DENIED:
            return rc::managementRefused;
        case ERROR_INVALID_PARAMETER:
            return rc::invalidParameter;
        case NERR_NetNameNotFound:
            return rc::pathNotFound;
        case NERR_DuplicateShare:
        case ERROR_INVALID_NAME:
            return rc::refused;
        default:
            return rc::notUsable;
    }
}

// Full control for one account, and for all that comes into the folder.
std::vector<BYTE> descriptorFor(const Sid& account) {
    constexpr DWORD fullControl = 0x1F01FF;
    constexpr BYTE toChildren = 3;
    constexpr std::uint32_t headSize = 20;
    const AccessEntry entry{AccessEntry::allow, toChildren, fullControl, account, {}};
    const std::vector<BYTE> list = makeAccessList({&entry, 1});
    std::vector<BYTE> descriptor(headSize + list.size());
    ByteWriter writer(descriptor, ByteOrder::little);
    writer.u8(1);  // revision
    writer.u8(0);
    writer.u16(SE_DACL_PRESENT | SE_SELF_RELATIVE);
    writer.zeros(12);  // no owner, no group, no audits
    writer.u32(headSize);
    writer.put(list);
    return descriptor;
}

}  // namespace

Rc WMIGetVolumes::connect(std::u16string_view server, std::u16string_view user, const Secret& password) {
    // The former connection goes first. server_ is set only at the end, so after a failure it is
    // empty, which CreateShare() and DeleteShare() take for this computer; look at the result
    // before calling them.
    connection_.reset();
    server_.clear();
    if (server.empty() || server == u"." || StriCmp(server, computerName()) == 0) return {};
    // Connecting to IPC$ logs the user on at the server and needs no shared folder there.
    const std::u16string calls = u"\\\\" + std::u16string(server) + u"\\IPC$";
    const DWORD error = WNetUseConnectionW(calls, user, password.reveal(), connection_);
    if (error == ERROR_LOGON_FAILURE || error == ERROR_ACCESS_DENIED) return rc::managementRefused;
    if (error) return rc::hostNotReached;
    server_ = server;
    return {};
}

Rc WMIGetVolumes::GetVolumes(std::vector<WMIVol>& volumes) {
    volumes.clear();
    for (const Volume* const drive : pathMap().drives()) {
        const std::u16string root = drive->name + u'\\';
        WCHAR label[MAX_PATH] = {}, name[MAX_PATH] = {};
        if (GetDriveTypeW(root.c_str()) != DRIVE_FIXED) continue;
        static_cast<void>(
            GetVolumeInformationW(root.c_str(), label, MAX_PATH, nullptr, nullptr, nullptr, nullptr, 0));
        static_cast<void>(GetVolumeNameForVolumeMountPointW(root.c_str(), name, MAX_PATH));
        // Both buffers start as zeros, so a drive whose label cannot be read has an empty one, and
        // one without a volume name is listed under its root.
        volumes.push_back({drive->name, name[0] ? std::u16string(name) : root, label});
    }
    return {};
}

void WMIGetVolumes::SplitAccount(std::u16string_view account, std::u16string& domain, std::u16string& user) {
    const std::size_t backslash = account.find(u'\\'), at = account.find(u'@');
    // "SHOP\ann" and "ann@shop" both give a domain and a user; "ann" alone leaves the domain
    // empty. A backslash wins, so an @ after it stays in the user's name.
    if (backslash != account.npos) {
        domain = account.substr(0, backslash);
        user = account.substr(backslash + 1);
    } else {
        user = account.substr(0, at);
        domain = at == account.npos ? std::u16string_view() : account.substr(at + 1);
    }
}

Rc WMIGetVolumes::CreateShare(std::string_view name, std::string_view folder, std::u16string_view account) {
    std::u16string domain, user;
    SplitAccount(account, domain, user);
    if (name.empty() || folder.empty() || user.empty()) return rc::invalidParameter;
    // What came as "ann@shop" is "shop\ann" from here on.
    if (!domain.empty()) user.insert(0, domain + u'\\');
    Share share;
    share.name = toUtf16(name);
    share.path = toUtf16(folder);
    // At this computer the account is looked up and its SID put into a descriptor; for a server
    // only the name is handed on, and no lookup is done here.
    if (server_.empty()) {
        const std::optional<Account> known = accountByName(user);
        if (!known) return resultOf("making", share.name, GetLastError());
        share.security = descriptorFor(known->sid);
    } else {
        share.allowed = user;
    }
    return resultOf("making", share.name, NetShareAdd(server_, share));
}

// A share that does not exist gives rc::pathNotFound, not success.
Rc WMIGetVolumes::DeleteShare(std::string_view name) {
    const std::u16string wide = toUtf16(name);
    return resultOf("deleting", wide, NetShareDel(server_, wide));
}

}  // namespace zar
