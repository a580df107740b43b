/*
 * Keeps deleted objects in a tree with the parents that held them, so that an object can be listed
 * together with all that was deleted below it. InsertTreeNode() builds the tree from lists of
 * ancestors, and each node owns its children. FindTreeNode() looks for a node,
 * ListTombstoneSubtree() collects from there downwards, and WriteTreeToFile() writes the tree out
 * as text.
 */
#include "sysstate/directory/deleted_objects_tree.h"

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "restore/codes.h"
#include "sysstate/directory/names.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

// Turns each kind of attribute value into text for std::visit(). Two dates are joined as
// "first;second", and no dates give an empty text.
struct Shown {
    std::u16string operator()(const std::u16string& text) const { return text; }
    std::u16string operator()(bool flag) const { return flag ? nlMsgTextW(11490) : nlMsgTextW(11499); }
    std::u16string operator()(const std::vector<dsDate>& dates) const {
        std::string text;
        for (const dsDate& date : dates) (text += text.empty() ? "" : ";") += dateToString(date);
        return {text.begin(), text.end()};
    }
};

}  // namespace

ADTreeNode* ADTreeNode::child(std::u16string_view name) const {
    for (const std::unique_ptr<ADTreeNode>& each : children_)
        if (isSameDN(each->names_.name, name)) return each.get();
    return nullptr;
}

// The reference stays good when more children are added, since the list moves only the pointers
// and not the nodes.
ADTreeNode& ADTreeNode::add(AdNames names) {
    const auto below = static_cast<std::uint16_t>(level_ + 1);
    children_.push_back(std::unique_ptr<ADTreeNode>(new ADTreeNode(std::move(names), below)));
    return *children_.back();
}

// `ancestors` starts with this node itself and goes down to the direct parent. Missing ones are
// added without attributes. An object that is already there stays as it is, and the attributes
// handed over are dropped.
Rc ADTreeNode::InsertTreeNode(std::span<const AdNames> ancestors, const AdNames& object,
                              std::vector<AdAttribute> attributes) {
    if (ancestors.empty() || object.name.empty()) return rc::invalidParameter;
    if (!isSameDN(ancestors.front().name, names_.name)) {
        ZAR_TRACE(TR_RESTORE, "%s: list and tree don't match\n", "ADTreeNode::InsertTreeNode()");
        return rc::invalidParameter;
    }
    ADTreeNode* parent = this;
    for (const AdNames& ancestor : ancestors.subspan(1)) {
        ADTreeNode* const known = parent->child(ancestor.name);
        parent = known ? known : &parent->add(ancestor);
    }
    if (!parent->child(object.name)) parent->add(object).attributes_ = std::move(attributes);
    return {};
}

// The branch is chosen by the name that an object will have again, altDN if given, and the node
// itself by its present name, searchDN. Branches that cannot hold the wanted name are not entered.
const ADTreeNode* ADTreeNode::FindTreeNode(std::u16string_view searchDN, std::u16string_view altDN) const {
    const std::u16string& own = names_.newDN.empty() ? names_.name : names_.newDN;
    const std::u16string_view wanted = altDN.empty() ? searchDN : altDN;
    if (!isSameDN(wanted, own) && !isBelowDN(wanted, own)) return nullptr;
    if (isSameDN(names_.name, searchDN)) return this;
    for (const std::unique_ptr<ADTreeNode>& each : children_)
        if (const ADTreeNode* const found = each->FindTreeNode(searchDN, altDN)) return found;
    return nullptr;
}

// Parents come before their children. A node without newDN is not listed itself, but what lies
// below it is.
void ADTreeNode::list(std::vector<Deleted>& subtree) const {
    if (!names_.newDN.empty()) subtree.push_back({names_.name, names_.newDN});
    for (const std::unique_ptr<ADTreeNode>& each : children_) each->list(subtree);
}

// Adds to `subtree` without clearing it, the found object first.
Rc ADTreeNode::ListTombstoneSubtree(std::u16string_view searchDN, std::u16string_view altDN,
                                    std::vector<Deleted>& subtree) const {
    if (searchDN.empty()) return rc::invalidParameter;
    const ADTreeNode* const found = FindTreeNode(searchDN, altDN);
    if (!found) return rc::directoryObjectMissing;
    found->list(subtree);
    return {};
}

Rc ADTreeNode::WriteTreeToFile() const {
    // An existing file of that name is overwritten.
    const std::u16string path = std::u16string{psGetSystemDriveLetter()} + u":\\KrvDeletedObjects.txt";
    const StreamPtr stream = pkFopen(path, "w");
    if (!stream) return rc::dbCannotOpen;
    DumpTreeNode(stream.get());
    return {};
}

// Writes a node and then its children, depth first. The level in each block shows where it
// belongs, as nothing is indented by depth.
void ADTreeNode::DumpTreeNode(std::FILE* stream) const {
    const auto line = [stream](const char16_t* format, const auto&... inserts) {
        (void)psFputws(formatText(format, inserts...), stream);
    };
    line(u"\nlevel: %d\n", level_);
    line(u"   name: %s\n", names_.name);
    if (!names_.newDN.empty()) line(u"   newDN: %s\n", names_.newDN);
    if (!names_.displayName.empty()) line(u"   displayName: %s\n", names_.displayName);
    line(attributes_.empty() ? u"***No attributes\n" : u"***ADS attributes\n");
    for (const AdAttribute& attribute : attributes_)
        line(u"   %s: %s\n", attribute.name, std::visit(Shown(), attribute.value));
    if (children_.empty()) return line(u"***No children\n");
    line(u"***Have %d children\n", static_cast<int>(children_.size()));
    for (const std::unique_ptr<ADTreeNode>& each : children_) each->DumpTreeNode(stream);
}

}  // namespace zar
