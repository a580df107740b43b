// Where the data of objects lies that a client asks for by their ids, and whether it may have them.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class ClientSession;

class FoundObjects {
public:
    explicit FoundObjects(ClientSession& session) : session_(session) {}

    struct Place {
        StoredStream stream;
        std::uint16_t flags = 0;
        bool has(std::uint16_t flag) const { return (flags & flag) != 0; }
        bool isPacked() const { return has(StoredVersion::hasPieces | StoredVersion::isPacked); }
    };
    // 104 for one that is gone, 106 for one of another node that does not let this one read it.
    Rc find(ObjectCatalogue& catalogue, std::uint64_t id, Place& place);

private:
    ClientSession& session_;
    std::uint32_t fileSpace_ = 0;  // known to be the node's
};

}  // namespace zar
