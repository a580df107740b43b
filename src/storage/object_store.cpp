#include "storage/object_store.h"

#include "base/files.h"
#include "base/format.h"
#include "base/log_file.h"
#include "base/private_files.h"

namespace zar {

ObjectStore::ObjectStore(std::u16string_view directory, std::uint64_t containerSize)
    : catalogues(std::u16string(directory) + u"\\catalogue.db"),
      containers(std::u16string(directory) + u"\\data", containerSize),
      directory_(directory) {}

Rc ObjectStore::open() {
    std::lock_guard lock(mutex_);
    if (open_) return {};
    const std::u16string database = directory_ + u"\\catalogue.db";
    // What lies here was protected where it came from.
    if (const Rc rc = psCreatePrivateDir(directory_); rc.failed()) return rc;
    if (const Rc rc = psCreatePrivateDir(directory_ + u"\\data"); rc.failed()) return rc;
    if (const Rc rc = vault.open(directory_ + u"\\key"); rc.failed()) return rc;

    // Objects without a catalogue are not to be forgotten by making a new one.
    if (containers.empty()) {
        if (const Rc rc = ObjectCatalogue::create(database); rc.failed()) return rc;
    } else if (!psFileExists(database)) {
        (void)errorLogWrite(formatText(u"The storage server's catalogue '%s' is missing.\n", database));
        return rc::dbCorrupt;
    }
    CataloguePool::Lease catalogue;
    if (const Rc rc = catalogues.borrow(catalogue); rc.failed()) return rc;
    open_ = true;
    return {};
}

void ObjectStore::close() {
    std::lock_guard lock(mutex_);
    containers.close();
    catalogues.clear();
    open_ = false;
}

}  // namespace zar
