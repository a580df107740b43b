// A directory as LDAP shows it. The library that speaks the protocol is loaded when the first connection
// is made: without it there is no directory, and all else works.
//
//     LdapClient client;
//     int result = client.connect("ldap://dc1.example.org", "anna@example.org", password);
//     result = client.search({.base = "DC=example,DC=org", .filter = "(cn=anna)"}, [](LdapEntry& found) { …
//     });
//
// Calls answer the result codes of the protocol, 0 for success; ldapResult has those that are told apart.
// One thread uses a client at a time.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/no_copy.h"

namespace zar {

namespace ldapResult {
inline constexpr int noSuchAttribute = 16, exists = 20, noSuchObject = 32, invalidDnSyntax = 34;
inline constexpr int invalidCredentials = 49, insufficientAccess = 50, unwillingToPerform = 53;
inline constexpr int objectClassViolation = 65, notAllowedOnNonLeaf = 66, notAllowedOnRdn = 67;
inline constexpr int entryAlreadyExists = 68;
inline constexpr int serverDown = -1, timeout = -5, filterError = -7, noMemory = -10, connectError = -11;
inline constexpr int noLibrary = -1000;  // ours
}  // namespace ldapResult

struct LdapAttribute {
    std::string name;
    std::vector<std::string> values;  // any bytes
};

struct LdapEntry {
    std::string dn;
    std::vector<LdapAttribute> attributes;

    // Whatever the name's case; null for none.
    const LdapAttribute* find(std::string_view name) const;
    std::string_view value(std::string_view name) const;  // the first one, or nothing
};

struct LdapChange {
    enum class Kind : int { add = 0, remove = 1, replace = 2 } kind;
    std::string attribute;
    std::vector<std::string> values = {};  // none to remove: all
};

enum class LdapScope : int { object = 0, children = 1, subtree = 2 };

struct LdapQuestion {
    std::string base;
    std::string filter = "(objectClass=*)";
    LdapScope scope = LdapScope::subtree;
    std::vector<std::string> attributes = {};  // none: all
    bool deletedToo = false;
    int pageSize = 1000;
    int most = 0;           // objects; 0: all
    bool oneByOne = false;  // as the server finds them, not a page at a time
};

class LdapClient : NoCopy {
public:
    ~LdapClient();

    // A password goes over "ldaps:", a socket of this machine, or a line that is made secure first; never
    // in the clear. Without a user a server on this machine sees who we are, and another one nobody.
    int connect(const std::string& url, const std::string& user = {}, std::string_view password = {});

    // `take` answers false when it has enough.
    int search(const LdapQuestion& question, const std::function<bool(LdapEntry&)>& take);
    // One question for one object; noSuchObject when there is none.
    int read(const std::string& dn, LdapEntry& entry, bool deletedToo = false);
    int modify(const std::string& dn, const std::vector<LdapChange>& changes, bool deletedToo = false);
    int add(const LdapEntry& entry);
    int remove(const std::string& dn);
    // Within its parent, or below another one.
    int rename(const std::string& dn, const std::string& relativeName, const std::string& parent);

    // What the server said of the last failure.
    std::string problem(int result) const;

private:
    struct Functions;
    static const Functions* functions();

    void* session_ = nullptr;
};

}  // namespace zar
