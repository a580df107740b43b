/*
 * Finds where an object's data lies and whether the asker may read it. An object in the file space
 * remembered in fileSpace_ passes after one query; for others the owning node's rights are looked
 * up and tested against the object's name. The place is filled before that test, so it counts only
 * when find() succeeds.
 */
#include "storage/containers/found_objects.h"

#include "base/codes.h"

namespace zar {

Rc FoundObjects::find(ObjectCatalogue& catalogue, std::uint64_t id, Place& place) {
    SqlRows row = catalogue.sql().query(
        "SELECT d.fileSpace, v.container, v.start, v.length, v.crc, v.flags, v.plain "
        "FROM versions v JOIN directories d ON d.id = v.directory WHERE v.id = ?",
        id);
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    std::uint32_t itsFileSpace = 0;
    place.stream = {};
    StoredStream& stream = place.stream;
    row.read(itsFileSpace, stream.container, stream.start, stream.length, stream.crc, place.flags,
             stream.plain);
    if (itsFileSpace == fileSpace_) return {};
    StoredFileSpace fileSpace;
    if (const Rc rc = catalogue.findFileSpace(itsFileSpace, fileSpace); rc.failed()) return rc;
    // Asked for each object of another node: what it lets others read may change at any time.
    ReadRights rights;
    if (const Rc rc = rights.find(asker_, catalogue, fileSpace.node); rc.failed())
        return rc == rc::notFound ? rc::accessDenied : rc;
    SqlRows object = catalogue.sql().query("SELECT * FROM objects WHERE id = ?", id);
    if (!object.next()) return object.result().failed() ? object.result() : rc::notFound;
    if (!rights.sees(readVersion(object).name)) return rc::accessDenied;
    // Only a file space of the asker's own node is remembered, so that objects of other nodes are
    // tested each time.
    if (fileSpace.node == asker_.node) fileSpace_ = itsFileSpace;
    return {};
}

}  // namespace zar
