/*
 * Translates between drive paths and administrative share names. For a drive path, psGetUncName()
 * picks a host, adds the share and lets finish() join the rest; renameHost() replaces the host in
 * names that already have one. The way back splits the name and asks driveOfShare() whether the
 * share stands for a drive. Options are read while a name is built, so the same path can get
 * another name after they change. File-space names are built on top of this, with the network
 * connections consulted for remote drives.
 */
#include "system/paths/unc_names.h"

#include <utility>

#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/system_info.h"
#include "platform/table.h"
#include "platform/text/letters.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster.h"
#include "system/machine/machine_names.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 7279;

// Looks at the colon alone. It vouches for the first two characters, which callers then read
// without a further check.
bool isDrivePath(std::u16string_view path) {
    return path.size() >= 2 && path[1] == u':';
}

// An IPv6 address as Windows writes it into such names: "fe80--1s4.ipv6-literal.net".
std::u16string hostText(std::u16string_view host) {
    std::u16string text(host);
    const std::size_t colon = text.find(u':');
    if (colon == npos) return text;
    for (std::size_t i = colon; i < text.size(); ++i) {
        if (text[i] == u':') text[i] = u'-';
        if (text[i] == u'%') text[i] = u's';
    }
    return text + u".ipv6-literal.net";
}

bool clusterDisksCount() {
    return psGetClusterDisksOnly() && !psGetSkipClusterDiskMap();
}

bool takesClusterName(std::u16string_view path) {
    return clusterDisksCount() ? psIsClusterVolume(path) : psUseClusterNodeName();
}

std::u16string asNodeName() {
    return optGetCurrentOptions()->asNodeName;
}

// Writes to name only on success, so a caller that has put the path there beforehand keeps it
// after a failure.
Rc finish(std::u16string start, std::u16string_view rest, std::u16string& name) {
    if (start.size() + rest.size() > longestName) {
        nlPrintf(14031, start, rest, u"");
        return rc::pathTooLong;
    }
    name = std::move(start.append(rest));
    return {};
}

// A share of this machine gets the name that its volumes go by.
Rc renameHost(std::u16string_view path, AsNode asNode, std::u16string_view host, std::u16string& name) {
    const std::u16string node = asNodeName();
    // name holds the path already, so each early success leaves it unchanged. With no node name,
    // only a cluster name used for the whole node could replace the host.
    if (node.empty() && (clusterDisksCount() || !psUseClusterNodeName())) return {};
    const auto parts = splitUncName(path);
    if (!parts) return rc::invalidParameter;
    // Only the share is searched for "$": "\\pc1\share\a$b" has one in its path and stays.
    if (!namesThisComputer(parts->server) || parts->share.find(u'$') == npos) return {};
    if (!driveOfShare(parts->share)) return rc::invalidParameter;

    std::u16string start = u"\\\\";
    // The node name can't be empty in the last branch: the test at the top lets an empty one
    // through only where takesClusterName() is true.
    if (!host.empty() && asNode == AsNode::ignore)
        start += lowered(hostText(host));
    else
        start += takesClusterName(path) ? psGetClusterNameLower() : lowered(node);
    return finish(std::move(start), path.substr(2 + parts->server.size()), name);
}

std::u16string driveRoot(std::u16string_view drive) {
    return {drive[0], u':', u'\\'};
}

}  // namespace

Rc psGetUncName(std::u16string_view path, std::u16string& name, AsNode asNode, std::u16string_view host) {
    // path may be a view of name, which is overwritten while path is still being read; a copy
    // avoids that. Only a view from the first character is recognised.
    if (path.data() == name.data()) return psGetUncName(std::u16string(path), name, asNode, host);
    name = path;
    if (path.empty()) return rc::invalidParameter;
    if (!isDrivePath(path)) {
        const Rc rc = renameHost(path, asNode, host, name);
        ZAR_TRACE(TR_FS, "psGetUncName(%s): %s, rc = %d\n", path, name, rc);
        return rc;
    }

    std::u16string start = u"\\\\";
    // Order of precedence: cluster name, node name, the given host, this computer. An empty node
    // name counts as none.
    if (takesClusterName(path)) {
        start += psGetClusterNameLower();
    } else if (std::u16string node = asNode == AsNode::use ? asNodeName() : std::u16string(); !node.empty()) {
        start += node;
    } else {
        start += host.empty() ? computerName() : hostText(host);
    }
    start += u'\\';
    start += path[0];
    start += u'$';
    // Has to come before finish(), which appends the path whose spelling is kept.
    StrLwr(start);
    // "C:" and "C:\" both end at the share, without a backslash.
    const Rc rc = finish(std::move(start), path.size() > 3 ? path.substr(2) : std::u16string_view(), name);
    ZAR_TRACE(TR_FS, "psGetUncName(%s): %s, rc = %d\n", path, name, rc);
    return rc;
}

Rc psGetNonUncName(std::u16string_view name, LocalName& local) {
    // Set first, so that each refusal and each name without a drive returns the input, with
    // hasPath false.
    local = {.path = std::u16string(name)};
    if (!isDrivePath(name)) {
        if (!name.starts_with(u"\\\\")) return rc::refused;
        if (name.find(u'$') == npos) return {};
        const auto parts = splitUncName(name);
        if (!parts) return rc::unknownVolume;
        const char16_t drive = driveOfShare(parts->share);
        if (!drive) return {};
        local.path = {drive, u':'};
        local.path += parts->rest;
        // With the cluster's node name in use, a host of any name passes as this computer.
        local.sameComputer = psUseClusterNodeName() || StriCmp(parts->server, computerName()) == 0 ||
                             StriCmp(parts->server, asNodeName()) == 0;
    }
    local.hasPath = local.path.size() > 2;
    return {};
}

Rc psGetLocalUncName(std::u16string_view name, std::u16string& local) {
    if (name.empty()) {
        static_cast<void>(trMsgPrintfIf(TR_FS, 5250, "psGetLocalUncName", "No input string",
                                        rc::invalidParameter, __FILE__, __LINE__));
        return rc::invalidParameter;
    }
    const auto parts = splitUncName(name);
    if (!parts || !driveOfShare(parts->share) || StriCmp(parts->server, computerName()) == 0) {
        local = name;
        return {};
    }
    std::u16string start = u"\\\\" + computerName() + u"\\" + std::u16string(parts->share);
    StrLwr(start);
    local = std::move(start.append(parts->rest));
    return {};
}

Rc psConvertUNCToLocalPathName(std::u16string_view name, std::u16string& local) {
    const auto parts = splitUncName(name);
    if (!parts || !driveOfShare(parts->share)) return rc::refused;
    // The letter keeps the case of the share, and the host is dropped without being compared.
    local = std::u16string{parts->share[0], u':'}.append(parts->rest);
    return {};
}

std::u16string psGetUncNameInWinPE(std::u16string_view path) {
    if (!isDrivePath(path)) return std::u16string(path);
    std::u16string name = u"\\\\" + optGetCurrentOptions()->computerName + u"\\" + path[0] + u"$";
    StrLwr(name);
    return name;
}

Rc psSetUncFileSpaceName(fileSpec_t& spec) {
    std::u16string name;
    const Rc rc = psGetUncName(spec.fs, name);
    if (rc == rc::pathTooLong) return rc;
    spec.fs = name;  // one that has no such form stays as it is
    return {};
}

Rc psGetFsNameForDrive(std::u16string_view drive, std::u16string& fsName) {
    // If there are only backslashes, npos + 1 wraps to 0 and nothing is left.
    drive = drive.substr(0, drive.find_last_not_of(u'\\') + 1);  // folders are typed with and without one
    if (!isDrivePath(drive)) {
        const auto parts = splitUncName(drive);
        if (!parts || parts->share.empty()) return rc::optionInvalid;
        return psGetUncName(drive, fsName);
    }
    const std::u16string_view path = drive.substr(2);
    // "C:data" is relative to the drive's current directory and names no fixed place.
    if (!path.empty() && path[0] != u'\\') return rc::optionInvalid;
    const UINT type = GetDriveTypeW(driveRoot(drive).c_str());
    if (type == DRIVE_FIXED) {
        // Only "C:" is converted, and the path is put back behind it: "C:\Data" gives "\\pc1\c$"
        // and then "\Data".
        const Rc rc = psGetUncName(drive.substr(0, 2), fsName);
        fsName += path;
        return rc;
    }
    const auto remote = type == DRIVE_REMOTE ? universalNameOf(drive) : std::nullopt;
    fsName = remote ? *remote : std::u16string{CharToUpper(drive[0]), u':'};
    fsName += path;
    return {};
}

std::optional<std::u16string> GetUniversalName(std::u16string_view drive, ResourceScope scope) {
    std::vector<Connection> connections;
    if (const DWORD error = WNetEnumResources(scope, connections); error != NERR_Success) {
        traceErrorMsg(TR_FS, "GetUniversalName(): WNetEnumResource: Win32 RC=%u .\n", error);
        return std::nullopt;
    }
    for (const Connection& connection : connections) {
        // 0 is a match at the first character, in either case of the letter; connections without a
        // local name can't match.
        if (drive.empty() || connection.local.empty() || StriChr(connection.local, drive[0]) != 0) continue;
        std::u16string name = connection.remote;
        StrLwr(name);
        // Callers append a path that begins with a backslash.
        if (name.ends_with(u'\\')) name.pop_back();
        return name;
    }
    return std::nullopt;
}

std::optional<std::u16string> universalNameOf(std::u16string_view drive) {
    auto name = GetUniversalName(drive, ResourceScope::connected);
    return name ? name : GetUniversalName(drive, ResourceScope::remembered);
}

bool IsValidSharePath(std::u16string_view share) {
    Share information;
    const DWORD error = NetShareGetInfo({}, share, information);
    // The administrative shares carry STYPE_SPECIAL in the type as well, so the plain comparison
    // leaves them out.
    if (error == NERR_Success) return information.type == STYPE_DISKTREE;
    ZAR_TRACE(TR_FS, "IsValidSharePath(%s): NetShareGetInfo: error %u\n", share, error);
    return false;
}

Rc psIsValidLVPath(const fileSpec_t& spec) {
    const auto isOther = [&](std::u16string_view name) {
        return !name.empty() && StriCmp(name, spec.fs) != 0;
    };
    // hl and ll may be empty or repeat the file space, regardless of case; anything else is more
    // than a whole volume.
    if (isOther(spec.hl) || isOther(spec.ll)) return rc::invalidFileSystem;
    LocalName local;
    if (psGetNonUncName(spec.fs, local).failed()) return rc::invalidFileSystem;
    if (!isDrivePath(local.path) || !local.sameComputer) return rc::notLocalVolume;
    static constexpr std::pair<UINT, Rc> answers[] = {
        {DRIVE_UNKNOWN, rc::unknownVolume}, {DRIVE_NO_ROOT_DIR, rc::invalidFileSystem}, {DRIVE_FIXED, Rc()}};
    // GetDriveTypeW() wants the root with its backslash. Types outside the table, such as
    // removable or network drives, get rc::notLocalVolume.
    return valueIn(answers, GetDriveTypeW((local.path + u'\\').c_str()), rc::notLocalVolume);
}

bool psIsRemovableDrive(std::u16string_view root) {
    return GetDriveTypeW(std::u16string(root).c_str()) == DRIVE_REMOVABLE;
}

}  // namespace zar
