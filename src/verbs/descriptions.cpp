#include "verbs/descriptions.h"

namespace zar {

Rc hlQryDescr(SessionObject& session, const DescriptionQuery& query, Described kind, SetVolumes& volumes,
              std::vector<ArchiveDescription>& descriptions) {
    return kind == Described::backupSets
               ? hlQryUniqueObjDescr(session, query, backupSetType, volumes, descriptions)
               : hlQryArchDescr(session, query, descriptions);
}

Rc hlArchDescrNotFound(SessionObject& session, const DescriptionQuery& query, bool& notFound) {
    std::vector<ArchiveDescription> descriptions;
    const Rc rc = hlQryArchDescr(session, query, descriptions);
    if (rc.ok()) notFound = descriptions.empty();
    return rc;
}

}  // namespace zar
