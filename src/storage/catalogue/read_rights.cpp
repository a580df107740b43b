/*
 * Finds out what an asker may read of one node, and then answers for single objects without the
 * database. find() has to come first: it turns away locked nodes, collects the grants that fit the
 * asker unless the node is his own, and reads the node's file spaces. sees() and seesFileSpace()
 * use only these lists. An object must lie in one of the file spaces, and for a foreign node a
 * grant must cover it.
 */
#include "storage/catalogue/read_rights.h"

#include <algorithm>

#include "base/codes.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

// The path of what lies in a directory: "\d\" for the object "\" "d". Empty for a root.
std::vector<std::uint8_t> pathBelow(const ObjectKey& directory) {
    // The marker stands at the end of the name. In the path it has to be at the end again, behind
    // the delimiter, and is therefore put aside first.
    const ByteView marker =
        hasUnicodeMarker(directory.ll) ? directory.ll.last(sizeof unicodeMarker) : ByteView();
    const ByteView above = shortName(directory.hl), name = shortName(directory.ll);
    if (above.empty() || name.empty()) return {};
    std::vector<std::uint8_t> path(above.begin(), above.end());
    path.insert(path.end(), name.begin(), name.end());
    // The delimiter is the last byte of the upper path, so it is the one that the client uses. The
    // check for empty names above makes sure that there is one.
    path.push_back(above.back());
    path.insert(path.end(), marker.begin(), marker.end());
    return path;
}

}  // namespace

bool Asker::isOwnNode(const TextValue& name) const {
    if (name.empty()) return true;
    std::u16string asked;
    return cuExtractVchar(VF_NODE, name.wire(), asked, textRules).ok() && asked == nodeName;
}

Rc ReadRights::find(const Asker& asker, ObjectCatalogue& catalogue, const TextValue& node) {
    if (asker.isOwnNode(node)) return find(asker, catalogue, asker.node);
    std::u16string name;
    // A name that can't be converted gets the same answer as a node that does not exist.
    if (cuExtractVchar(VF_NODE, node.wire(), name, asker.textRules).failed()) return rc::notFound;
    StoredNode record;
    if (const Rc rc = catalogue.findNode(toUtf8(name), record); rc.failed()) return rc;
    return find(asker, catalogue, record.id);
}

Rc ReadRights::find(const Asker& asker, ObjectCatalogue& catalogue, std::int64_t node) {
    // An object can be used for several questions. What an earlier one found goes first, so that
    // sees() refuses everything if this one is turned away before the file spaces are read.
    node_ = 0;
    fileSpaces_.clear();
    grants_.clear();
    SqlDatabase& sql = catalogue.sql();
    Rc rc;
    // Both count: the node whose rights are used, and the one that has signed on for it.
    const auto shutOut =
        sql.value(rc, "SELECT 1 FROM nodes WHERE id IN (?, ?) AND locked <> 0", asker.node, asker.agent);
    if (shutOut) return rc::notFound;
    own_ = node == asker.node;
    if (rc.ok() && !own_) rc = readGrants(asker, sql, node);
    if (rc.failed()) return rc;
    // The order is needed: sees() and seesFileSpace() search this list by halves.
    rc = sql.list(fileSpaces_, "SELECT id FROM fileSpaces WHERE node = ? ORDER BY id", node);
    if (rc.ok()) node_ = node;
    return rc;
}

Rc ReadRights::readGrants(const Asker& asker, SqlDatabase& sql, std::int64_t node) {
    const std::string reader = toUtf8(asker.nodeName), user = toUtf8(asker.owner);
    SqlRows rows = sql.query(
        "SELECT repository, fileSpace, path, name, reader, owner FROM accessRules WHERE node = ?", node);
    while (rows.next()) {
        const NamePattern users(rows.bytes(5));
        if (!NamePattern(rows.bytes(4)).matches(bytesOf(reader))) continue;
        // A rule with an empty owner holds for all users of the reading node. The pattern of the
        // node, in contrast, must always match.
        if (!rows.bytes(5).empty() && !users.matches(bytesOf(user))) continue;
        grants_.push_back({rows.number<Repository>(0), rows.number<std::uint32_t>(1),
                           NamePattern(rows.bytes(2)), NamePattern(rows.bytes(3))});
    }
    if (rows.result().failed()) return rows.result();
    // No fitting rule looks like a node that does not exist, so the answer does not give the node
    // away.
    return grants_.empty() ? rc::notFound : rc::success;
}

// Who may read all that lies in a folder sees the folder, too.
bool ReadRights::sees(const ObjectKey& name) const {
    if (!std::ranges::binary_search(fileSpaces_, name.fileSpace)) return false;
    if (own_) return true;
    // For the directory "\" "d" this is "\d\", and a grant for everything in "\d\" shows it. A
    // file with the same name has nothing inside and needs a grant that matches itself. Where the
    // name pattern is narrower than everything, the directory stays hidden, too.
    const std::vector<std::uint8_t> inside =
        name.type == ObjType::directory ? pathBelow(name) : std::vector<std::uint8_t>();
    return std::ranges::any_of(grants_, [&](const Grant& grant) {
        if (grant.repository != name.repository) return false;
        if (grant.fileSpace != 0 && grant.fileSpace != name.fileSpace) return false;
        return (grant.path.matches(name.hl) && grant.name.matches(name.ll)) ||
               (!inside.empty() && grant.name.matchesAll() && grant.path.matches(inside));
    });
}

// One grant for a part of the file space is enough, whichever repository it is for.
bool ReadRights::seesFileSpace(std::uint32_t fileSpace) const {
    const auto isIn = [&](const Grant& grant) {
        return grant.fileSpace == 0 || grant.fileSpace == fileSpace;
    };
    return std::ranges::binary_search(fileSpaces_, fileSpace) && (own_ || std::ranges::any_of(grants_, isIn));
}

}  // namespace zar
