/*
 * Builds the node name of a guest from its machine name and UUID, and recognises such names by
 * their ending.
 */
#include "vm/machine/guest_files.h"

#include "base/text/name_tests.h"
#include "base/text/strings.h"

namespace zar {

std::u16string nodeOfGuest(const viEntry& machine) {
    constexpr std::size_t longest = 64;
    // The limit holds for the machine's name alone; the hyphen and UUID come on top.
    std::u16string name(wholeCharacters(machine.vmName.view(), longest));
    for (char16_t& c : name)
        if (!CharIsAlnum(c) && c != u'-') c = u'_';
    return name + u'-' + std::u16string(machine.uuid.view());
}

bool isNodeOfGuest(std::u16string_view node) {
    constexpr std::size_t uuid = 36;
    // The length test comes first and keeps the hyphen's index from going below zero.
    return node.size() > uuid && node[node.size() - uuid - 1] == u'-' &&
           utIsGuidString(node.substr(node.size() - uuid));
}

}  // namespace zar
