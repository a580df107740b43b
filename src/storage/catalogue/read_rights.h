// Which objects a session may read: those of its own node, and what other nodes let it see.
//
//     ReadRights rights;
//     if (Rc rc = rights.find(session, *catalogue, question.node); rc.failed()) return ...;
//     for each version of node rights.node(): if (rights.sees(version.name)) answer(version);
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
    // session see nothing: the two can't be told apart from outside.
    Rc find(const ClientSession& session, ObjectCatalogue& catalogue, const TextValue& node);
    Rc find(const ClientSession& session, ObjectCatalogue& catalogue, std::int64_t node);

    std::int64_t node() const { return node_; }
    bool sees(const ObjectKey& name) const;
    // Something in it.
    bool seesFileSpace(std::uint32_t fileSpace) const;
    // The file space when it is one of the node. rc::notFound for another one.
    Rc fileSpace(ObjectCatalogue& catalogue, std::uint32_t id, StoredFileSpace& record) const;

private:
    struct Grant {
        Repository repository{};
        std::uint32_t fileSpace = 0;  // 0: all
        NamePattern path, name;
    };

    std::int64_t node_ = 0;
    bool own_ = false;
    std::vector<Grant> grants_;
};

}  // namespace zar
