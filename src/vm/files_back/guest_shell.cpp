/*
 * Logs in to a machine by SSH and decides whether it is the right one. open() connects, shakes
 * hands and compares the host's key before it sends the password; then it keeps the key and starts
 * SFTP. The key must be among those that the caller passes, as hostKeysIn() reads them from a
 * backup, or without any fit the line kept from an earlier login. isMachineOf() needs a shell that
 * is open, since it may read a file over SFTP.
 */
#include "vm/files_back/guest_shell.h"

#include <libssh2.h>
#include <libssh2_sftp.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/text/base64.h"
#include "base/trace/trace.h"
#include "c2c/machine_list.h"
#include "platform/text/digits.h"
#include "session/transport/tcp_connect.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::string_view knownHosts = "guest-hosts";  // "HOST:PORT KEY"
constexpr long patience = 120'000;                      // milliseconds

const char* nameOf(int type) {
    switch (type) {
        case LIBSSH2_HOSTKEY_TYPE_RSA:
            return "ssh-rsa";
        case LIBSSH2_HOSTKEY_TYPE_ECDSA_256:
            return "ecdsa-sha2-nistp256";
        case LIBSSH2_HOSTKEY_TYPE_ECDSA_384:
            return "ecdsa-sha2-nistp384";
        case LIBSSH2_HOSTKEY_TYPE_ECDSA_521:
            return "ecdsa-sha2-nistp521";
        case LIBSSH2_HOSTKEY_TYPE_ED25519:
            return "ssh-ed25519";
        default:
            return "unknown";
    }
}

Rc readKeptLines(const std::string& host, std::vector<std::string>& lines) {
    const Rc rc = readMachineList(knownHosts, lines);
    // The space belongs to the comparison: without it "web:22 KEY" could not be told from a longer
    // name that begins alike, such as "web:2222".
    std::erase_if(lines, [&](const std::string& line) { return !line.starts_with(host + ' '); });
    return rc;
}

// Leaves one line for a host: others of it go, and this one is added unless it is there. When the
// list can't be read, nothing in it is changed.
void keep(const std::string& host, const std::string& key) {
    const std::string line = host + ' ' + key;
    bool isKept = false;
    std::vector<std::string> lines;
    if (readKeptLines(host, lines).failed()) return;
    for (const std::string& old : lines)
        if (old == line)
            isKept = true;
        else
            (void)removeFromMachineList(knownHosts, old);
    if (!isKept) (void)addToMachineList(knownHosts, line);
}

// A host shows one of its keys only: one of a kind that is among these.
std::string methodsFor(const std::vector<std::string>& keys) {
    // An RSA key is called "ssh-rsa" in its file, but newer signatures with it have names of their
    // own, so all three are offered. An RSA and an Ed25519 key give
    // "rsa-sha2-512,rsa-sha2-256,ssh-rsa,ssh-ed25519".
    std::string methods;
    for (const std::string& key : keys) {
        const std::string kind = key.substr(0, key.find(' '));
        (methods += methods.empty() ? "" : ",") +=
            kind == "ssh-rsa" ? "rsa-sha2-512,rsa-sha2-256,ssh-rsa" : kind;
    }
    return methods;
}

constexpr std::size_t longestSmallFile = 4096;

// Links of the machine lead elsewhere here.
std::string readSmallFile(const std::filesystem::path& path) {
    std::error_code error;
    // symlink_status() does not follow the last name, so a link gives an empty text, as does a
    // file that can't be opened.
    if (std::filesystem::symlink_status(path, error).type() != std::filesystem::file_type::regular) return {};
    std::string text(longestSmallFile, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<std::size_t>(file.gcount()));
    return text;
}

// readSmallFile() checks only the last name of a path. A link among the folders before it could
// still lead to this computer's files, so those are asked about here.
bool leadsElsewhere(const std::string& folder) {
    std::error_code error;
    return std::filesystem::symlink_status(folder, error).type() == std::filesystem::file_type::symlink;
}

}  // namespace

GuestShell::GuestShell() : socket_(winsock::INVALID_SOCKET) {}

GuestShell::~GuestShell() {
    // In reverse order of their making: SFTP runs on the session, and the session takes its leave
    // over the socket.
    if (files_) libssh2_sftp_shutdown(files_);
    if (session_) {
        libssh2_session_disconnect(session_, "done");
        libssh2_session_free(session_);
    }
    if (socket_ != winsock::INVALID_SOCKET) winsock::closesocket(socket_);
}

Rc GuestShell::fail(const char* status) {
    char* text = nullptr;
    if (session_) libssh2_session_last_error(session_, &text, nullptr, 0);
    ZAR_TRACE(TR_VMRESTFILE, "%s: %s\n", status, text ? text : "");
    status_ = status;
    return rc::authenticationFailure;
}

Rc GuestShell::open(const std::string& address, const std::string& user, const Secret& password,
                    const std::vector<std::string>& keys) {
    constexpr std::uint16_t usualPort = 22;
    TcpInfo info;
    info.port = usualPort;
    // A single colon separates a port: "web:2222" is port 2222 of "web". With more of them, as in
    // "fe80::1", the whole is an address, and the port is 22.
    const std::size_t colon = address.rfind(':');
    const bool hasPort = colon != address.npos && address.find(':') == colon;
    info.serverAddress = hasPort ? address.substr(0, colon) : address;
    if (hasPort) info.port = leadingNumber(address.substr(colon + 1), usualPort);
    std::vector<winsock::Address> addresses;
    if (GetHostnameOrNumber(info.serverAddress, info.port, CommMethod::v6Tcpip, addresses).failed())
        return fail(authStatus::hostNotFound);
    if (socket_ = connectToAny(addresses, info); socket_ == winsock::INVALID_SOCKET)
        return fail(authStatus::noSocket);

    static const int library = libssh2_init(0);
    if (library != 0) return fail(authStatus::noLibrary);
    if (session_ = libssh2_session_init(); !session_) return fail(authStatus::noSession);
    libssh2_session_set_timeout(session_, patience);
    // Otherwise the host could show a key of a kind that is not among these, and would be refused
    // though it is the right one.
    if (!keys.empty())
        libssh2_session_method_pref(session_, LIBSSH2_METHOD_HOSTKEY, methodsFor(keys).c_str());
    if (libssh2_session_handshake(session_, static_cast<libssh2_socket_t>(socket_)) != 0)
        return fail(authStatus::noHandshake);
    std::size_t length = 0;
    int type = 0;
    const char* const key = libssh2_session_hostkey(session_, &length, &type);
    if (!key) return fail(authStatus::noHandshake);
    hostKey_ = std::string(nameOf(type)) + ' ' + toBase64({key, length});
    // The port is in it even when none was given, so "web" and "web:22" share one line.
    const std::string host = info.serverAddress + ':' + std::to_string(info.port);
    std::vector<std::string> kept;
    // Without them anybody would pass for the host, and get the password.
    if (keys.empty() && readKeptLines(host, kept).failed()) return fail(authStatus::otherFailure);
    // Given keys decide alone. Without them a host that has no kept line is accepted, and one that
    // has must show the same key again.
    const bool isRight = !keys.empty()
                             ? std::ranges::find(keys, hostKey_) != keys.end()
                             : kept.empty() || std::ranges::find(kept, host + ' ' + hostKey_) != kept.end();
    if (!isRight) {
        isOther_ = !keys.empty();
        ZAR_TRACE(TR_VMRESTFILE, "%s shows another key: %s\n", host, hostKey_);
        return fail(authStatus::noHandshake);
    }

    const std::string_view secret = password.reveal();
    const int answer =
        libssh2_userauth_password_ex(session_, user.data(), static_cast<unsigned>(user.size()), secret.data(),
                                     static_cast<unsigned>(secret.size()), nullptr);
    if (answer != 0)
        return fail(answer == LIBSSH2_ERROR_AUTHENTICATION_FAILED ? authStatus::wrongCredential
                                                                  : authStatus::otherFailure);
    // Only after the password was accepted, so a failed login leaves the list as it was. A key
    // that the backup confirms replaces an older line here.
    keep(host, hostKey_);
    if (files_ = libssh2_sftp_init(session_); !files_) return fail(authStatus::otherFailure);
    status_ = authStatus::authenticated;
    return {};
}

std::vector<std::string> hostKeysIn(const std::string& root) {
    std::vector<std::string> keys;
    if (leadsElsewhere(root + "/etc") || leadsElsewhere(root + "/etc/ssh")) return keys;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(root + "/etc/ssh", error), end; !error && entry != end;
         entry.increment(error)) {
        if (entry->path().extension() != ".pub") continue;
        std::string kind, key;
        // Takes the first two fields; a comment behind them, such as "root@web", is dropped, so
        // that the text can equal hostKey().
        if (std::istringstream(readSmallFile(entry->path())) >> kind >> key) keys.push_back(kind + ' ' + key);
    }
    return keys;
}

bool isMachineOf(GuestShell& shell, const std::string& root) {
    const std::vector<std::string> keys = hostKeysIn(root);
    if (std::ranges::find(keys, shell.hostKey()) != keys.end()) return true;
    if (leadsElsewhere(root + "/etc")) return false;
    const std::string then = readSmallFile(root + "/etc/machine-id");
    constexpr std::string_view place = "/etc/machine-id";
    LIBSSH2_SFTP_HANDLE* const file = libssh2_sftp_open_ex(shell.files(), place.data(), place.size(),
                                                           LIBSSH2_FXF_READ, 0, LIBSSH2_SFTP_OPENFILE);
    if (!file) return false;
    std::string now(longestSmallFile, '\0');
    const ssize_t count = libssh2_sftp_read(file, now.data(), now.size());
    libssh2_sftp_close_handle(file);
    constexpr std::size_t shortest = 32;
    // Fewer than 32 bytes identify nobody, even when both sides agree. The test also catches the
    // negative count of a failed read before it is used as a length.
    return count >= static_cast<ssize_t>(shortest) && now.substr(0, static_cast<std::size_t>(count)) == then;
}

}  // namespace zar
