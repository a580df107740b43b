/*
 * Loads what a session may read of one node from accessRules, then answers for single objects and
 * file spaces out of memory. The find by name ends in the find by id, which fills node_, own_ and
 * grants_; the other methods go by these, so a find comes first. For the session's own node no
 * rule is read, and own_ alone says yes.
 */
#include "storage/read_rights.h"

#include <algorithm>

#include "platform/text.h"
#include "storage/client_session.h"

namespace zar {
namespace {

ByteView bytesOf(const std::string& text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace

Rc ReadRights::find(const ClientSession& session, ObjectCatalogue& catalogue, const TextValue& node) {
    if (session.isOwnNode(node)) return find(session, catalogue, session.node);
    std::u16string name;
    if (cuExtractVchar(VF_NODE, node.wire(), name, session.line.textRules()).failed()) return rc::notFound;
    StoredNode record;
    if (const Rc rc = catalogue.findNode(toUtf8(name), record); rc.failed()) return rc;
    return find(session, catalogue, record.id);
}

Rc ReadRights::find(const ClientSession& session, ObjectCatalogue& catalogue, std::int64_t node) {
    node_ = node;
    own_ = node == session.node;
    grants_.clear();
    if (own_) return {};
    const std::string reader = toUtf8(session.nodeName), user = toUtf8(session.signedOnAs.client.owner);
    SqlRows rows = catalogue.sql().query(
        "SELECT repository, fileSpace, path, name, reader, owner FROM accessRules WHERE node = ?", node);
    while (rows.next()) {
        const NamePattern users(rows.bytes(5));
        if (!NamePattern(rows.bytes(4)).matches(bytesOf(reader))) continue;
        // A rule with an empty owner holds for whoever uses the reader's node.
        if (!rows.bytes(5).empty() && !users.matches(bytesOf(user))) continue;
        grants_.push_back({rows.number<Repository>(0), rows.number<std::uint32_t>(1),
                           NamePattern(rows.bytes(2)), NamePattern(rows.bytes(3))});
    }
    if (rows.result().failed()) return rows.result();
    return grants_.empty() ? rc::notFound : rc::success;
}

bool ReadRights::sees(const ObjectKey& name) const {
    // One grant has to fit in all respects: two that each fit by half don't add up. File space 0
    // in a grant stands for all of the node.
    return own_ || std::ranges::any_of(grants_, [&](const Grant& grant) {
               return grant.repository == name.repository &&
                      (grant.fileSpace == 0 || grant.fileSpace == name.fileSpace) &&
                      grant.path.matches(name.hl) && grant.name.matches(name.ll);
           });
}

bool ReadRights::seesFileSpace(std::uint32_t fileSpace) const {
    return own_ || std::ranges::any_of(grants_, [&](const Grant& grant) {
               return grant.fileSpace == 0 || grant.fileSpace == fileSpace;
           });
}

Rc ReadRights::fileSpace(ObjectCatalogue& catalogue, std::uint32_t id, StoredFileSpace& record) const {
    if (const Rc rc = catalogue.findFileSpace(id, record); rc.failed()) return rc;
    // The node is compared too: a grant for file space 0 makes seesFileSpace say yes to any id,
    // also to one of another node.
    return record.node == node_ && seesFileSpace(id) ? rc::success : rc::notFound;
}

}  // namespace zar
