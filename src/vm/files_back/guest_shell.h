// A login in a machine that is reached over the network, by SSH. Another one that answers to its name is
// refused before any password travels: by the keys that the machine's backup has, else by the one that was
// kept at the first contact.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"

struct _LIBSSH2_SESSION;
struct _LIBSSH2_SFTP;

namespace zar {

// What became of a login, in the words that travel between clients.
namespace authStatus {
inline constexpr char authenticated[] = "authenticated", hostNotFound[] = "host_not_found",
                      wrongCredential[] = "user_wrong_credential", noLibrary[] = "libssh2_init_failure",
                      noSocket[] = "socket_init_failure", noSession[] = "libssh2_sess__init_failure",
                      noHandshake[] = "libssh2_handshke_failure",
                      otherFailure[] = "libssh2_authentication_failure";
}  // namespace authStatus

class GuestShell {
public:
    GuestShell();
    ~GuestShell();
    GuestShell(const GuestShell&) = delete;
    GuestShell& operator=(const GuestShell&) = delete;

    // "HOST" or "HOST:PORT". rc::authenticationFailure unless the status is "authenticated".
    Rc open(const std::string& host, const std::string& user, const Secret& password,
            const std::vector<std::string>& keys);
    const char* status() const { return status_; }
    bool isOther() const { return isOther_; }  // none of these keys is its own

    // As a public key's file has it: "ssh-ed25519 AAAA...", without the comment.
    const std::string& hostKey() const { return hostKey_; }

    _LIBSSH2_SESSION* session() const { return session_; }
    _LIBSSH2_SFTP* files() const { return files_; }

private:
    Rc fail(const char* status);

    std::uintptr_t socket_;
    _LIBSSH2_SESSION* session_ = nullptr;
    _LIBSSH2_SFTP* files_ = nullptr;
    const char* status_ = authStatus::noSocket;
    std::string hostKey_;
    bool isOther_ = false;
};

// Those of the machine whose files these are, as hostKey() has them.
std::vector<std::string> hostKeysIn(const std::string& root);

// Whether it is the machine whose files these are: by its SSH keys, which lie among them, or its
// "machine-id".
bool isMachineOf(GuestShell& shell, const std::string& root);

}  // namespace zar
