// The deleted objects of a directory service, each below the object that held it: who brings one
// back brings back everything that was deleted with it, parents first.
//
//     ADTreeNode tree(u"DC=example,DC=org");
//     rc = tree.InsertTreeNode(ancestors, {.name = dn, .newDN = tombstone});     for each deleted object
//     rc = tree.ListTombstoneSubtree(dn, {}, subtree);
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

struct AdNames {
    std::u16string name, newDN, displayName;  // newDN: while the object is deleted
};

struct AdAttribute {
    std::u16string name;
    std::variant<std::u16string, std::vector<dsDate>, bool> value;
};

class ADTreeNode {
public:
    explicit ADTreeNode(std::u16string_view rootName)
        : names_{std::u16string(rootName), {}, std::u16string(rootName)} {}

    // Ancestors that are missing come into being; the first one is the root. rc::invalidParameter for those
    // of another tree. An object that is there already stays as it is.
    Rc InsertTreeNode(std::span<const AdNames> ancestors, const AdNames& object,
                      std::vector<AdAttribute> attributes = {});

    // Null when there is none. `altDN`: the object's name while it is deleted.
    const ADTreeNode* FindTreeNode(std::u16string_view searchDN, std::u16string_view altDN) const;

    // The object and all below it that is deleted. rc::directoryObjectMissing when it is not in the tree.
    struct Deleted {
        std::u16string name, newDN;
    };
    Rc ListTombstoneSubtree(std::u16string_view searchDN, std::u16string_view altDN,
                            std::vector<Deleted>& subtree) const;

    // "KrvDeletedObjects.txt" in the root of the system drive. rc::dbCannotOpen when it can't be written.
    Rc WriteTreeToFile() const;
    void DumpTreeNode(std::FILE* stream) const;

private:
    ADTreeNode(AdNames names, std::uint16_t level) : names_(std::move(names)), level_(level) {}
    ADTreeNode* child(std::u16string_view name) const;
    ADTreeNode& add(AdNames names);
    void list(std::vector<Deleted>& subtree) const;

    AdNames names_;
    std::uint16_t level_ = 0;
    std::vector<std::unique_ptr<ADTreeNode>> children_;
    std::vector<AdAttribute> attributes_;
};

}  // namespace zar
