// Network shares, connections and DFS. This machine offers folders where Samba is installed;
// other lists are empty and look-ups find nothing. A test puts some of its own in place.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

inline constexpr DWORD NERR_Success = 0;
inline constexpr DWORD NERR_NetNameNotFound = 2310;  // no such share
inline constexpr DWORD NERR_DuplicateShare = 2118;
inline constexpr DWORD NERR_DfsNoSuchVolume = 2662;

inline constexpr DWORD STYPE_DISKTREE = 0;
inline constexpr DWORD STYPE_SPECIAL = 0x80000000;  // "C$", "ADMIN$"

namespace zar {

struct Share {
    std::u16string name;
    DWORD type = STYPE_DISKTREE;
    std::u16string remark;
    std::u16string path;
    std::vector<BYTE> security;  // a descriptor, or nothing
    std::u16string allowed;      // on another computer, which knows this account: it alone may do all
    bool dfsRoot = false;        // the share is the root of a distributed file system
    DWORD permissions = 0, maxUses = 0xFFFFFFFF, currentUses = 0;
    std::u16string password;  // where a share has one of its own; never shown
};

struct Connection {
    std::u16string local;   // "Z:"
    std::u16string remote;  // "\\host\share"
    bool remembered = false;
};

struct DfsStorage {
    DWORD state = 0;
    std::u16string server;
    std::u16string share;
};
struct DfsEntry {
    std::u16string path;
    std::u16string comment;
    DWORD state = 0;
    DWORD timeout = 0;
    std::vector<DfsStorage> storages;
};
enum class DfsAddition { link, serverRoot, domainRoot };

class RemoteShare;  // platform/network/remote_share.h

// What the functions below answer from. In place of the machine's own, which has the
// administrative share of each drive and nothing else.
class NetworkTable {
public:
    virtual ~NetworkTable() = default;
    virtual std::vector<Share> shares(std::u16string_view server);
    virtual std::vector<Connection> connections();
    virtual DWORD connect(const Connection& connection);      // ERROR_NOT_SUPPORTED
    virtual DWORD disconnect(std::u16string_view localName);  // ERROR_NOT_CONNECTED
    virtual DWORD use(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                      std::unique_ptr<RemoteShare>& share);
    virtual DWORD addShare(std::u16string_view server,
                           const Share& share);  // ERROR_NOT_SUPPORTED without Samba
    virtual DWORD changeShare(std::u16string_view server, const Share& share);
    virtual DWORD deleteShare(std::u16string_view server, std::u16string_view name);
    virtual std::vector<DfsEntry> dfsEntries();  // roots, each before its links
    virtual DWORD addDfs(DfsAddition what, std::u16string_view entry, const DfsStorage& storage,
                         std::u16string_view comment);
};

}  // namespace zar

// They answer 0 or an error of their own; an empty server is this computer. What they
// give belongs to the caller: there is no buffer to free.
DWORD NetShareGetInfo(std::u16string_view server, std::u16string_view name, zar::Share& share);
DWORD NetShareEnum(std::u16string_view server, std::vector<zar::Share>& shares);
DWORD NetShareAdd(std::u16string_view server, const zar::Share& share);
DWORD NetShareSetInfo(std::u16string_view server, const zar::Share& share);
DWORD NetShareDel(std::u16string_view server, std::u16string_view name);
DWORD NetUseEnum(std::vector<zar::Connection>& connections);

// The connections again, as the resource enumeration gives them: those in use, or those
// that are remembered.
enum class ResourceScope : DWORD { connected = 1, remembered = 3 };
DWORD WNetEnumResources(ResourceScope scope, std::vector<zar::Connection>& connections);

// With the rights of the process. A drive is taken away whatever is open on it.
DWORD WNetAddConnection2W(std::u16string_view localName, std::u16string_view remoteName);
DWORD WNetCancelConnection2W(std::u16string_view localName);

// The distributed file system. An entry's path is "\\server\root" or "\\server\root\link".
DWORD NetDfsGetInfo(std::u16string_view entry, std::u16string_view server, std::u16string_view share,
                    zar::DfsEntry& information);
// Of a root, itself and its links; of a server without a root, its roots.
DWORD NetDfsEnum(std::u16string_view root, std::vector<zar::DfsEntry>& entries);
DWORD NetDfsAdd(std::u16string_view entry, std::u16string_view server, std::u16string_view share,
                std::u16string_view comment, DWORD flags);
DWORD NetDfsAddStdRoot(std::u16string_view server, std::u16string_view share, std::u16string_view comment,
                       DWORD flags);
DWORD NetDfsAddFtRoot(std::u16string_view server, std::u16string_view share, std::u16string_view name,
                      std::u16string_view comment, DWORD flags);
DWORD NetDfsRemove(std::u16string_view entry, std::u16string_view server, std::u16string_view share);

// What this computer is to a domain: a server on its own.
struct DomainRole {
    DWORD role = 2;   // stand-alone server
    DWORD flags = 0;  // 1 the directory service runs, 8 it is read-only
    std::u16string domain;
};
DWORD DsRoleGetPrimaryDomainInformation(const WCHAR* server, DomainRole& role);
