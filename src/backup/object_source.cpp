#include "backup/object_source.h"

#include "base/trace.h"
#include "object/file_names.h"

namespace zar {
namespace {

// What a snapshot holds does not change, and some special files have no attributes to compare.
bool mayChange(const TxnItem& item) {
    constexpr std::uint16_t special = 0x28;  // of objectType::linkKind: no file of its own
    const fileSpec_t& spec = item.fileSpec;
    if ((spec.volAliasInUse || spec.bSnapshotRoot) && !testFlag(TEST_SNAPSHOTCMPATTRIB)) return false;
    return (item.attrib.type & objectType::linkKind) != special;
}

}  // namespace

Rc ObjectSource::open(const TxnItem& item) {
    const OpenMode mode =
        item.serialization == Serialization::staticCopy ? OpenMode::readStatic : OpenMode::read;
    const Rc rc = fioOpen(item.fileSpec, &item.attrib, mode, file_);
    if (rc.failed()) ZAR_TRACE(TR_GENERAL, "'%s' can't be opened; rc=%d\n", fmGetFullName(item.fileSpec), rc);
    return rc;
}

Rc ObjectSource::close(const TxnItem& item, bool& changed) {
    changed = mayChange(item) && fioChangedWhileRead(*file_);
    return fioClose(file_);
}

}  // namespace zar
