// Where the data of objects lies that a client asks for by their ids, and whether it may have them.
#pragma once

#include <cstdint>
#include <utility>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/read_rights.h"

namespace zar {

class FoundObjects {
public:
    explicit FoundObjects(Asker asker) : asker_(std::move(asker)) {}

    struct Place {
        StoredStream stream;
        std::uint16_t flags = 0;
        bool has(std::uint16_t flag) const { return (flags & flag) != 0; }
        bool isPacked() const { return has(StoredVersion::hasPieces | StoredVersion::isPacked); }
    };
    // rc::notFound for one that is gone, rc::accessDenied for another node's that this one may not read.
    Rc find(ObjectCatalogue& catalogue, std::uint64_t id, Place& place);

private:
    const Asker asker_;
    std::uint32_t fileSpace_ = 0;  // known to be the node's
};

}  // namespace zar
