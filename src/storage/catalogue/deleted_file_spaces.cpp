/*
 * Removes a file space, or empties it of one repository, in the catalogue and then tells the
 * object changes about it. deleteFileSpace() doesn't ask whether archives are held, so a caller
 * for whom that matters has to ask holdsArchives() first.
 */
#include "storage/catalogue/deleted_file_spaces.h"

namespace zar {

Rc holdsArchives(ObjectCatalogue& catalogue, std::uint32_t fileSpace, bool& held) {
    Rc rc;
    // A failed query goes through has_value() as well, so held means something only when the
    // returned Rc is ok.
    held = catalogue.sql()
               .value(rc,
                      "SELECT 1 FROM archives a JOIN versions v ON v.id = a.version "
                      "JOIN directories d ON d.id = v.directory WHERE a.held AND d.fileSpace = ? LIMIT 1",
                      fileSpace)
               .has_value();
    return rc;
}

Rc deleteFileSpace(ObjectCatalogue& catalogue, ObjectChanges& objects, const StoredFileSpace& fileSpace,
                   Repository which, Seconds now) {
    Rc rc = which == Repository::all ? catalogue.removeFileSpace(fileSpace)
                                     : catalogue.emptyFileSpace(fileSpace, which);
    // Backups by date would take it for kept.
    if (rc.ok() && which != Repository::archive) rc = catalogue.noteDeletion(fileSpace.id, now);
    if (rc.ok()) rc = objects.tellEmptied(fileSpace.id, which);
    objects.description.rows(Told::accessRules, fileSpace.node);
    return rc;
}

}  // namespace zar
