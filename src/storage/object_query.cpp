#include "storage/object_query.h"

#include <vector>

namespace zar {
namespace {

// The least name behind all that begin with the prefix; none when there is no such name.
std::optional<std::vector<std::uint8_t>> behind(ByteView prefix) {
    std::vector<std::uint8_t> end(prefix.begin(), prefix.end());
    while (!end.empty() && end.back() == 0xFF) end.pop_back();
    if (end.empty()) return std::nullopt;
    ++end.back();
    return end;
}

bool matchesType(ObjType asked, const StoredVersion& version) {
    const ObjType type = version.name.type;
    if (asked == ObjType::groupMember) return version.flags & StoredVersion::isMember;
    if (asked == ObjType::groupLeader) return version.flags & StoredVersion::isLeader;
    if (asked == ObjType::filesAndDirs) return type == ObjType::directory || sameKind(type, ObjType::file);
    return sameKind(asked, type);
}

}  // namespace

ObjectQuery::ObjectQuery(ObjectCatalogue& catalogue, const ObjectFilter& filter)
    : sql_(catalogue.sql()), filter_(filter), hl_(filter.hl), ll_(filter.ll), owner_(filter.owner) {
    if (filter.id != 0) {
        versions_.emplace(sql_.query("SELECT * FROM objects WHERE id = ?", filter.id));
    } else if (filter.leader != 0) {
        versions_.emplace(
            sql_.query("SELECT o.* FROM members m CROSS JOIN objects o ON o.id = m.member WHERE m.leader = ?",
                       filter.leader));
    } else if (hl_.isExact()) {
        const auto directory = sql_.value(rc_, "SELECT id FROM directories WHERE fileSpace = ? AND path = ?",
                                          filter.fileSpace, hl_.prefix());
        if (directory) openDirectory(*directory);
    } else if (const auto end = behind(hl_.prefix())) {
        directories_.emplace(sql_.query(
            "SELECT id, path FROM directories WHERE fileSpace = ? AND path >= ? AND path < ? ORDER BY path",
            filter.fileSpace, hl_.prefix(), ByteView(*end)));
    } else {
        directories_.emplace(sql_.query("SELECT id, path FROM directories WHERE fileSpace = ? ORDER BY path",
                                        filter.fileSpace));
    }
}

void ObjectQuery::openDirectory(std::int64_t directory) {
    versions_.reset();
    if (ll_.isExact()) {
        versions_.emplace(sql_.query("SELECT * FROM objects WHERE directory = ? AND name = ? ORDER BY id",
                                     directory, ll_.prefix()));
    } else if (const auto end = behind(ll_.prefix())) {
        versions_.emplace(sql_.query(
            "SELECT * FROM objects WHERE directory = ? AND name >= ? AND name < ? ORDER BY name, id",
            directory, ll_.prefix(), ByteView(*end)));
    } else {
        versions_.emplace(
            sql_.query("SELECT * FROM objects WHERE directory = ? ORDER BY name, id", directory));
    }
}

bool ObjectQuery::nextDirectory() {
    while (directories_ && directories_->next()) {
        if (!hl_.matches(directories_->bytes(1))) continue;
        openDirectory(directories_->number(0));
        return true;
    }
    if (directories_ && directories_->result().failed()) rc_ = directories_->result();
    return false;
}

bool ObjectQuery::next(StoredVersion& version) {
    while (rc_.ok()) {
        while (versions_ && versions_->next()) {
            version = readVersion(*versions_);
            if (matches(version)) return true;
        }
        if (versions_ && versions_->result().failed()) rc_ = versions_->result();
        if (rc_.failed() || !nextDirectory()) break;
    }
    return false;
}

bool ObjectQuery::matches(const StoredVersion& version) const {
    if (filter_.fileSpace != 0 && version.name.fileSpace != filter_.fileSpace) return false;
    if (!matchesType(filter_.type, version)) return false;
    if (filter_.at != 0) {
        if (version.inserted > filter_.at || (!version.active() && version.ended <= filter_.at)) return false;
    } else if (filter_.state != ObjState::any && version.active() != (filter_.state == ObjState::active)) {
        return false;
    }
    if (!filter_.owner.empty() && !owner_.matchesAll() && !owner_.matches(version.owner)) return false;
    const bool byKey = filter_.id != 0 || filter_.leader != 0;  // then names need not be given
    const auto fits = [byKey](const NamePattern& pattern, ByteView given, ByteView name) {
        return (byKey && given.empty()) || pattern.matches(name);
    };
    return fits(ll_, filter_.ll, version.name.ll) && (!byKey || fits(hl_, filter_.hl, version.name.hl));
}

}  // namespace zar
