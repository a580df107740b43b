// Differences that are stored in the place of a file. `members` ties each to its base: the version
// that both together make the file of.
//
// The base stays as long as one of them is there. When rules or people let it go before, it
// becomes an object of type BASE, which no question finds, and goes with the last of them.
#include "base/codes.h"
#include "storage/catalogue/object_changes.h"

namespace zar {

Rc ObjectChanges::findBase(const ObjectKey& name, ByteView token, std::uint64_t& id) {
    std::int64_t directory = 0;
    Rc rc = token.empty() ? rc::notFound : writeNewRows();
    if (rc.ok()) rc = directoryOf(name, false, directory);
    if (rc.failed()) return rc;
    const auto found =
        sql_.value(rc,
                   "SELECT v.id FROM versions v JOIN extras e ON e.version = v.id WHERE v.directory = ? AND "
                   "v.shortName = ? AND v.wholeName = ? AND v.type IN (?, ?) AND v.flags & ? = 0 AND e.token "
                   "= ? ORDER BY v.id DESC",
                   directory, shortName(name.ll), name.ll, ObjType::file, ObjType::base,
                   StoredVersion::isDamaged, token);
    id = static_cast<std::uint64_t>(found.value_or(0));
    return found || rc.failed() ? rc : rc::notFound;
}

// Only versions that came with a token can have some.
bool ObjectChanges::hasDeltas(const Kept& version, Rc& rc) {
    if (!(version.flags & StoredVersion::hasExtras) || version.type == ObjType::delta) return false;
    return sql_.value(rc, "SELECT 1 FROM members WHERE leader = ? AND type = ?", version.id, groupType::delta)
        .has_value();
}

Rc ObjectChanges::letGo(const Kept& version) {
    Rc rc;
    if (!hasDeltas(version, rc)) return rc.ok() ? removeVersion(version) : rc;
    if (version.type == ObjType::base) return {};
    changed_.push_back(version.id);
    return sql_.run("UPDATE versions SET type = ?, ended = ifnull(ended, ?) WHERE id = ?", ObjType::base,
                    now_, version.id);
}

// The delta is about to go: what stayed for it alone goes as well.
Rc ObjectChanges::findLeftBases(std::uint64_t delta, std::vector<std::uint64_t>& bases) {
    return sql_.list(
        bases,
        "SELECT m.leader FROM members m JOIN versions b ON b.id = m.leader WHERE m.member = ?1 AND "
        "m.type = ?2 AND b.type = ?3 AND NOT EXISTS "
        "(SELECT 1 FROM members o WHERE o.leader = m.leader AND o.member <> ?1)",
        delta, groupType::delta, ObjType::base);
}

}  // namespace zar
