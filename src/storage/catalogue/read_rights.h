// Which objects somebody may read: those of his own node, and what other nodes let him see. Whatever
// names an object, or answers with one, asks here before.
//
//     ReadRights rights;
//     if (Rc rc = rights.find(session.asker(), *catalogue, question.node); rc.failed()) return ...;
//     for each version: if (rights.sees(version.name)) answer(version);
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "wire/fields.h"
#include "wire/name_pattern.h"

namespace zar {

// Who asks: what he may read depends on it.
struct Asker {
    std::int64_t node = 0;    // whose objects are meant
    std::int64_t agent = 0;   // the node that has signed on: the same, or one that acts for it
    std::u16string nodeName;  // of the first
    std::u16string owner;     // the user there
    TextRules textRules;      // of the names that are sent

    // An empty name is the own node.
    bool isOwnNode(const TextValue& name) const;
};

class ReadRights {
public:
    // An empty name is the asker's own node. rc::notFound for a node that does not exist, or that lets the
    // asker see nothing: the two can't be told apart from outside. So it is for who is locked by now.
    Rc find(const Asker& asker, ObjectCatalogue& catalogue, const TextValue& node);
    Rc find(const Asker& asker, ObjectCatalogue& catalogue, std::int64_t node);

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

    Rc readGrants(const Asker& asker, SqlDatabase& sql, std::int64_t node);

    std::int64_t node_ = 0;
    bool own_ = false;
    std::vector<std::uint32_t> fileSpaces_;  // all of the node's, in order
    std::vector<Grant> grants_;
};

}  // namespace zar
