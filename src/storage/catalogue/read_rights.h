// Which objects a session may read: those of its own node, and what other nodes let it see. Whatever
// names an object, or answers with one, asks here before.
//
//     ReadRights rights;
//     if (Rc rc = rights.find(session, *catalogue, question.node); rc.failed()) return ...;
//     for each version: if (rights.sees(version.name)) answer(version);
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "wire/fields.h"
#include "wire/name_pattern.h"

namespace zar {

class ClientSession;

class ReadRights {
public:
    // An empty name is the session's own node. rc::notFound for a node that does not exist, or that lets the
    // session see nothing: the two can't be told apart from outside. So it is for who is locked by now.
    Rc find(const ClientSession& session, ObjectCatalogue& catalogue, const TextValue& node);
    Rc find(const ClientSession& session, ObjectCatalogue& catalogue, std::int64_t node);

    std::int64_t node() const { return node_; }
    // An object of this node, and of no other.
    bool sees(const ObjectKey& name) const;
    // Something in it.
    bool seesFileSpace(std::uint32_t fileSpace) const;

private:
    struct Grant {
        Repository repository{};
        std::uint32_t fileSpace = 0;  // 0: all
        NamePattern path, name;
    };

    Rc readGrants(const ClientSession& session, SqlDatabase& sql, std::int64_t node);

    std::int64_t node_ = 0;
    bool own_ = false;
    std::vector<std::uint32_t> fileSpaces_;  // all of the node's, in order
    std::vector<Grant> grants_;
};

}  // namespace zar
