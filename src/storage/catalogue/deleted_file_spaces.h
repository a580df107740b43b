// Deleting a file space, or what it holds of one repository: for its node and for administrators.
#pragma once

#include <cstdint>

#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/object_changes.h"

namespace zar {

// Whether archives in it are held: then it stays.
Rc holdsArchives(ObjectCatalogue& catalogue, std::uint32_t fileSpace, bool& held);

// Backups, archives, or all and the file space with them.
Rc deleteFileSpace(ObjectCatalogue& catalogue, ObjectChanges& objects, const StoredFileSpace& fileSpace,
                   Repository which, Seconds now);

}  // namespace zar
