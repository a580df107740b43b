// Descriptions, wherever the server keeps some.
#pragma once

#include <cstdint>
#include <vector>

#include "verbs/archive_queries.h"
#include "verbs/object_sets.h"

namespace zar {

enum class Described : std::uint8_t { archives = 0, backupSets = 8 };
// As hlQryUniqueObjDescr or hlQryArchDescr.
Rc hlQryDescr(SessionObject& session, const DescriptionQuery& query, Described kind, SetVolumes& volumes,
              std::vector<ArchiveDescription>& descriptions);

// Whether no archive has such a description.
Rc hlArchDescrNotFound(SessionObject& session, const DescriptionQuery& query, bool& notFound);

}  // namespace zar
