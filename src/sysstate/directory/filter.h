// Which entries a filter of LDAP means, where no server looks through them: "(&(objectClass=user)(cn=a*))".
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/network/ldap_client.h"

namespace zar {

class DirectoryFilter {
public:
    // rc::directoryNameInvalid for a text that is none.
    Rc read(std::string_view text);
    bool fits(const LdapEntry& entry) const { return fits(root_, entry); }

private:
    struct Node {
        char kind = 0;  // '&', '|' or '!' for those below it; '=', '<' or '>' for an attribute
        std::vector<Node> below = {};
        std::string name = {};
        std::vector<std::string> parts = {};  // of its value, with anything between them
    };

    static bool take(std::string_view& text, Node& node);
    static bool takeValue(std::string_view text, Node& node);
    static bool fits(const Node& node, const LdapEntry& entry);

    Node root_;
};

}  // namespace zar
