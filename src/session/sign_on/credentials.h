// CredentialObject is a ring of keys to guests and data centers that another client handed
// over. User ids and passwords stay as the session's cipher delivered them until they are asked
// for. One thread at a time, that of the session.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"

namespace zar {

class SessionObject;

class CredentialObject {
public:
    enum class Kind : std::uint16_t { guest = 1, dataCenter = 2 };

    struct Credential {
        Secret userId, password;
    };

    // The session that delivers the entries; it outlives the ring.
    explicit CredentialObject(const SessionObject& session) : session_(session) {}
    ~CredentialObject();
    CredentialObject(const CredentialObject&) = delete;
    CredentialObject& operator=(const CredentialObject&) = delete;

    // As the verb brought them. rc::unexpected for a name of more than 64 characters and for a field that no
    // text of 64 characters enciphers to.
    Rc putKeyOnRing(ByteView userId, ByteView password, std::u16string_view name, Kind kind);
    std::size_t count() const { return ring_.size(); }

    // By the number of the entry, 1 for the first. -1 when there is none.
    Rc decryptCredential(std::size_t number, Credential& credential) const;
    // The first entry of this name. With a data center the guest's name does not count.
    Rc getPassword(std::u16string_view guest, std::u16string_view dataCenter, Credential& credential) const;

private:
    struct Entry {
        std::u16string name;
        Secret userId, password;  // enciphered
        Kind kind;
    };

    const SessionObject& session_;
    std::vector<Entry> ring_;
};

}  // namespace zar
