/*
 * Copies into a Windows machine through the share of a drive, and gets that share in the first
 * place. connectDriveOf connects to the system drive, compares the names of its keys with those in
 * the mounted backup, and only then connects to the drive that is wanted. connectVmGuestWindows
 * makes these connections and can have vmNetworkShareUtils make a share for an account that is
 * denied the drive's own. ShareWay then works on the connected RemoteShare. Its writes name no
 * file but go to the one created last, so create, write and close have to follow each other.
 */
#include "vm/files_back/share_way.h"

#include <archive_entry.h>

#include <algorithm>
#include <filesystem>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/processes/threads.h"
#include "platform/text/text.h"
#include "session/sign_on/password_utilities.h"
#include "system/codes.h"
#include "vm/described/volumes_and_shares.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/files_back.h"

namespace zar {
namespace {

// "/Users/anna" becomes "Users/anna", and "/" becomes the empty name, the top of the share.
std::string below(const std::string& path) {
    return path.substr(std::min(path.find_first_not_of('/'), path.size()));
}
bool works(DWORD error, const char* step, const std::string& path) {
    if (error) ZAR_TRACE(TR_VMRESTFILE, "%s of %s failed: %u\n", step, path, error);
    return error == ERROR_SUCCESS;
}
// From seconds since 1970 to the 100-nanosecond steps since 1601 that Windows counts in: 0 becomes
// 116444736000000000.
std::uint64_t windowsTime(unsigned long time) {
    constexpr std::uint64_t inSecond = 10000000, from1601 = 11644473600;
    return (time + from1601) * inSecond;
}
// A full disk is told apart; other errors become the same failure.
Rc resultOf(DWORD error) {
    return error == ERROR_DISK_FULL ? rc::diskFull : rc::writeFailed;
}

// The result is looked at before the error, because after rc::noDomainLogin the error still is the
// denied access of the first attempt.
std::string tellNoDrive(Rc rc, DWORD error, const std::string& host, char drive, const std::string& user) {
    const std::string share = std::string("\\\\") + host + '\\' + drive + '$';
    if (rc == rc::authenticationFailure || rc == rc::noDomainLogin)
        return host + " refuses the login of " + user + " for " + share +
               ". It takes an administrator there" +
               (rc == rc::noDomainLogin
                    ? ", or the login of one that 'zarc set password -type=domain LOCALHOST NAME' keeps"
                    : "") +
               ". Nothing was copied.";
    if (error == ERROR_NOT_SUPPORTED)
        return "Files go into Windows machines by Samba's library, libsmbclient, which is missing here.";
    return share + " can't be reached. The machine has to run and to share its drives.";
}

// Whether it is the machine whose system drive lies in this folder: by the names of its own keys.
bool isMachineOf(RemoteShare& systemDrive, const std::string& root) {
    const std::string keys = "Windows/System32/Microsoft/Protect/S-1-5-18";
    std::vector<RemoteShare::Entry> entries;
    // A login that may not read this folder gets the same answer as a wrong machine. That is why
    // connectDriveOf asks again as an administrator.
    if (systemDrive.list(keys, entries) != ERROR_SUCCESS) return false;
    constexpr std::size_t longName = 36;  // each is a random number
    // One common name is enough, so keys that the machine has got since the backup do no harm.
    return std::ranges::any_of(entries, [&](const RemoteShare::Entry& entry) {
        std::error_code error;
        return entry.name.size() == longName &&
               std::filesystem::is_regular_file(root + '/' + keys + '/' + entry.name, error);
    });
}

// That of an administrator of the domain, if there is one.
bool findDomainLogin(StoredLogin& login) {
    // An entry without a user or with an empty password counts as none.
    return pswdFGetOtherPswd(StoredKind::domain, u"LOCALHOST", login).ok() && !login.userId.empty() &&
           !login.password.empty();
}

// The login is looked up for each connection, so vmNetworkShareUtils need not keep a password.
Rc connect(WMIGetVolumes& shares, const std::string& host) {
    StoredLogin login;
    if (!findDomainLogin(login)) {
        ZAR_TRACE(TR_VMRESTFILE, "%s: Error, could not find the domain credentials.\n", __func__);
        return rc::noDomainLogin;
    }
    return shares.connect(toUtf16(host), login.userId, login.password);
}

}  // namespace

// `follows` makes no difference here. Whatever is neither missing nor a folder is treated as a
// file.
NetworkWay::Kind ShareWay::kindOf(const std::string& path, bool) {
    switch (drive_.kindOf(below(path))) {
        case RemoteShare::Kind::missing:
            return Kind::missing;
        case RemoteShare::Kind::folder:
            return Kind::folder;
        default:
            return Kind::file;
    }
}

// Whoever may read the backup could read links and enciphered files only as something else.
bool ShareWay::canMake(archive_entry* entry) const {
    const auto type = archive_entry_filetype(entry);
    if (type != AE_IFDIR && type != AE_IFREG) return false;
    const char* const source = archive_entry_sourcepath(entry);  // a folder may be new
    const auto facts = source ? readNtfsFacts(source) : std::nullopt;
    // Without a source, or without NTFS facts for it, nothing speaks against the entry. Otherwise
    // the facts have to be whole and the file not enciphered.
    return !facts || (facts->isWhole && !(facts->attributes & FILE_ATTRIBUTE_ENCRYPTED));
}

bool ShareWay::makeFolder(const std::string& path) {
    return works(drive_.makeFolder(below(path)), "making", path);
}

// canMake has turned links down already.
bool ShareWay::makeLink(const std::string&, const std::string&) {
    return false;
}

Rc ShareWay::makeFile(const std::string& path, archive* source, std::int64_t size) {
    const std::string name = below(path);
    // Shared with the lambda below: eachPiece hands back an Rc only, and the Windows error is
    // needed afterwards to tell a full disk from other failures.
    DWORD error = drive_.create(name);
    if (!works(error, "making", path)) return resultOf(error);
    Rc rc;
    if (size > 0)
        rc = eachPiece(source, underWay, [&](std::uint64_t at, const std::string& piece) {
            return works(error = drive_.write(at, piece), "writing", path) ? rc::success : rc::writeFailed;
        });
    // The file is closed after a failed write too. The size goes along because the writes alone
    // don't show it when the file ends with a hole.
    const DWORD closed = drive_.close(static_cast<std::uint64_t>(size));
    // The error of the write goes before that of the close. Other results of eachPiece pass
    // through unchanged.
    if (rc == rc::writeFailed) return resultOf(error);
    return rc.ok() && !works(closed, "closing", path) ? resultOf(closed) : rc;
}

bool ShareWay::setFacts(const std::string& path, const Facts& facts) {
    auto known = readNtfsFacts(facts.source);
    if (!known) {  // of another file system
        // Only the time of the last change is carried over here, so it serves for all three.
        known.emplace().written = windowsTime(facts.changed);
        known->created = known->accessed = known->written;
    }
    const std::string name = below(path);
    // Streams come before the facts: a read-only attribute or the protection could forbid writing
    // them, and writing would change the times again.
    for (const auto& [stream, content] : known->streams) {
        const std::string full = name + ':' + stream;
        if (!works(drive_.create(full), "making", full)) return false;
        // The close runs even when the write has failed, so that the next create finds no file
        // open.
        const DWORD written = drive_.write(0, content), closed = drive_.close(content.size());
        if (!works(written ? written : closed, "writing", full)) return false;
    }
    return works(drive_.setFacts(name, *known), "protection", path);
}

bool ShareWay::move(const std::string& from, const std::string& to, bool isFolder) {
    const DWORD error =
        drive_.move(below(from), below(to), isFolder ? RemoteShare::Kind::folder : RemoteShare::Kind::file);
    // A name that is taken is an ordinary answer and is not traced.
    return error == ERROR_ALREADY_EXISTS ? false : works(error, "moving", to);
}

std::vector<std::string> ShareWay::namesIn(const std::string& folder) {
    std::vector<RemoteShare::Entry> entries;
    (void)drive_.list(below(folder), entries);
    std::vector<std::string> names;
    for (const RemoteShare::Entry& entry : entries) names.push_back(entry.name);
    return names;
}

void ShareWay::removeAll(const std::string& path) {
    std::vector<RemoteShare::Entry> entries;
    (void)drive_.list(below(path), entries);
    // What is inside goes first, since a folder has to be empty to be removed.
    for (const RemoteShare::Entry& entry : entries) {
        const std::string inside = path + '/' + entry.name;
        if (entry.kind == RemoteShare::Kind::folder)
            removeAll(inside);
        else
            (void)drive_.remove(below(inside), entry.kind);
    }
    // The kind of the path itself is not known here, so it is tried as a folder and then as a
    // file.
    if (drive_.remove(below(path), RemoteShare::Kind::folder) != ERROR_SUCCESS)
        (void)drive_.remove(below(path), RemoteShare::Kind::file);
}

Rc vmNetworkShareUtils::createShare(const std::string& name, const std::string& path,
                                    std::u16string_view account) {
    // This knows the shares of this object only, not others on the machine.
    if (names_.contains(name)) return {};
    WMIGetVolumes shares;
    Rc rc = connect(shares, host_);
    if (rc.ok()) rc = shares.CreateShare(name, path, account);
    ZAR_TRACE(TR_VMRESTFILE, "%s: CreateShare returned rc = %d\n", __func__, rc.number());
    // Noted only after success: a failed attempt can be repeated, and the destructor deletes
    // nothing that was not made here.
    if (rc.ok()) names_.insert(name);
    return rc;
}

// Connects again, and only if there is something to delete. Connections over these shares should
// be finished by then.
vmNetworkShareUtils::~vmNetworkShareUtils() {
    WMIGetVolumes shares;
    if (names_.empty() || connect(shares, host_).failed()) return;
    for (const std::string& name : names_) (void)shares.DeleteShare(name);
}

Rc connectVmGuestWindows(const std::string& host, char drive, const StoredLogin& login,
                         std::unique_ptr<RemoteShare>& share, DWORD& error, vmNetworkShareUtils* shares) {
    const std::string root = "\\\\" + host + '\\';
    const std::u16string place = toUtf16(root + drive + '$');
    error = WNetUseConnectionW(place, login.userId, login.password.reveal(), share);
    ZAR_TRACE(TR_VMRESTFILE, "%s: WNetUseConnection remoteShare=%s user=%s: %u\n", __func__, place,
              login.userId, error);
    // Denied access means that the login is right but lacks the rights to the drive. A wrong
    // password ends in ERROR_LOGON_FAILURE and would fare no better with another share.
    if (error == ERROR_ACCESS_DENIED && shares) {
        // Process and thread keep restores apart that run at the same time, as in
        // FR_RESTORE_SHARE_4711_12_C. The same thread gets the same name for a drive again, and
        // createShare then makes nothing new.
        const std::string name =
            formatNarrow("FR_RESTORE_SHARE_%u_%u_%c", GetCurrentProcessId(), GetCurrentThreadId(), drive);
        const Rc made = shares->createShare(name, {drive, ':', '\\'}, login.userId);
        // Passed on as it is, so that tellNoDrive can say how to store such a login. After other
        // failures the denied access stands and becomes rc::authenticationFailure.
        if (made == rc::noDomainLogin) return made;
        if (made.ok())
            error = WNetUseConnectionW(toUtf16(root + name), login.userId, login.password.reveal(), share);
    }
    switch (error) {
        case ERROR_SUCCESS:
            return {};
        case ERROR_LOGON_FAILURE:
        case ERROR_ACCESS_DENIED:
            return rc::authenticationFailure;
        default:
            return rc::guestNotConnected;
    }
}

Rc connectDriveOf(const vmFileLevelRestoreDataSet& dataSet, const std::string& host, char drive,
                  const StoredLogin& login, std::unique_ptr<RemoteShare>& share, std::string& said,
                  vmNetworkShareUtils* shares) {
    const auto connect = [&](char letter, std::unique_ptr<RemoteShare>& connected) {
        DWORD error = 0;
        const Rc rc = connectVmGuestWindows(host, letter, login, connected, error, shares);
        if (rc.failed()) said = tellNoDrive(rc, error, host, letter, toUtf8(login.userId));
        return rc;
    };
    // The first drive with a Windows folder decides; others are passed over.
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes) {
        std::error_code none;
        if (!isDrive(volume) || !std::filesystem::exists(volume.MountDir + "/Windows", none)) continue;
        const char letter = volume.OriginalMountPoint.front();
        std::unique_ptr<RemoteShare> system;
        if (const Rc rc = connect(letter, system); rc.failed()) return rc;
        // The wanted drive is connected only after the machine has proved to be the right one.
        if (isMachineOf(*system, volume.MountDir)) return connect(drive, share);
        // Only administrators can tell.
        StoredLogin administrator;
        DWORD error = 0;
        // The administrator's login serves for the comparison alone. The drive for the files is
        // connected with the caller's login again.
        if (shares && findDomainLogin(administrator) &&
            connectVmGuestWindows(host, letter, administrator, system, error).ok() &&
            isMachineOf(*system, volume.MountDir))
            return connect(drive, share);
        break;
    }
    // Also reached when no volume has a Windows folder: without a proof nothing is copied.
    said = tellOtherMachine(host);
    return rc::outsideOfMount;
}

std::string tellOtherMachine(const std::string& host) {
    return "The machine at " + host + " is not the one that this is a backup of. Nothing was copied.";
}

bool splitDrivePath(const std::string& typed, char& drive, std::string& path) {
    // "C:" and "C:file" are refused, since they name no place from the top of the drive.
    if (typed.size() < 3 || typed[1] != ':' || (typed[2] != '\\' && typed[2] != '/')) return false;
    // Clearing this bit turns 'c' (0x63) into 'C' (0x43). `drive` is changed even if the next line
    // refuses it.
    drive = static_cast<char>(typed[0] & ~0x20);
    if (drive < 'A' || drive > 'Z') return false;
    path = typed.substr(2);
    std::ranges::replace(path, '\\', '/');
    // Of several slashes in a row one stays: "c:\Users\\anna/" gives 'C' and "/Users/anna/".
    const auto twice = [](char a, char b) { return a == '/' && b == '/'; };
    path.erase(std::ranges::unique(path, twice).begin(), path.end());
    return true;
}

}  // namespace zar
