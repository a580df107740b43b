#include "storage/catalogue/new_nodes.h"

namespace zar {

// Of one that has been here for long some of the first objects are old: no more are looked at.
bool isNewNode(ObjectCatalogue& catalogue, std::int64_t node, Seconds now) {
    SqlRows old = catalogue.sql().query(
        "SELECT 1 FROM (SELECT v.inserted AS inserted FROM fileSpaces f CROSS JOIN directories d ON "
        "d.fileSpace = f.id CROSS JOIN versions v ON v.directory = d.id WHERE f.node = ? LIMIT 1000) "
        "WHERE inserted < ? LIMIT 1",
        node, now - day);
    return !old.next();
}

}  // namespace zar
