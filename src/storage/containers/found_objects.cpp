#include "storage/containers/found_objects.h"

#include "base/codes.h"
#include "session/session.h"
#include "storage/verbs/client_session.h"

namespace zar {

Rc FoundObjects::find(ObjectCatalogue& catalogue, std::uint64_t id, Place& place) {
    SqlRows row = catalogue.sql().query(
        "SELECT d.fileSpace, v.container, v.start, v.length, v.crc, v.flags "
        "FROM versions v JOIN directories d ON d.id = v.directory WHERE v.id = ?",
        id);
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    place.stream = {row.number<std::uint32_t>(1), row.number<std::uint64_t>(2), row.number<std::uint64_t>(3),
                    row.number<std::uint32_t>(4)};
    place.flags = row.number<std::uint16_t>(5);
    const auto itsFileSpace = row.number<std::uint32_t>(0);
    if (itsFileSpace == fileSpace_) return {};
    StoredFileSpace fileSpace;
    const Rc rc = catalogue.findFileSpace(itsFileSpace, fileSpace);
    if (rc.ok() && fileSpace.node != session_.node) return checkGrant(catalogue, id, fileSpace.node);
    if (rc.ok()) fileSpace_ = fileSpace.id;
    return rc;
}

// Another node's object: it may let this one read it.
Rc FoundObjects::checkGrant(ObjectCatalogue& catalogue, std::uint64_t id, std::int64_t node) {
    if (granted_.node() != node)
        if (const Rc rc = granted_.find(session_, catalogue, node); rc.failed())
            return rc == rc::notFound ? rc::accessDenied : rc;
    SqlRows row = catalogue.sql().query("SELECT * FROM objects WHERE id = ?", id);
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    return granted_.sees(readVersion(row).name) ? rc::success : rc::accessDenied;
}

}  // namespace zar
