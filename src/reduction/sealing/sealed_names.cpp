/*
 * Makes the short digests that tie sealed data to its object, and compares them at restore. Names
 * are brought to one form first, without the computer and, where asked, in upper case, since a
 * digest shows no likeness between near names. A value of 0 stands for nothing known, and
 * isSealedAs() lets it pass.
 */
#include "reduction/sealing/sealed_names.h"

#include <algorithm>
#include <string>

#include "base/text/strings.h"
#include "platform/text/text.h"
#include "reduction/digest.h"

namespace zar {

// Members of groups have the file space that they come from in front of their path, with a "|" or without.
static std::u16string_view pathInFileSpace(std::u16string_view path) {
    constexpr auto npos = std::u16string_view::npos;
    if (!path.starts_with(u"\\\\")) return path;
    if (const std::size_t bar = path.find(u'|'); bar != npos) return path.substr(bar + 1);
    // Without a bar, what follows the share is taken: \\pc\c$\dir gives \dir, and nothing behind
    // the share gives an empty path.
    const std::size_t share = path.find(u'\\', 2);
    const std::size_t end = share == npos ? npos : path.find(u'\\', share + 1);
    return end == npos ? u"" : path.substr(end);
}

std::uint64_t sealedNameOf(const ObjectPlaceNames& names, NameBound bound) {
    // \\pc\c$ gives C$. Without a backslash rfind() returns npos, and npos + 1 is 0, so the whole
    // name is taken.
    std::u16string drive(names.fs.substr(names.fs.rfind(u'\\') + 1));
    StrUpr(drive);
    // The digit in front keeps the digests of the two kinds apart, even for a name that is all
    // upper case.
    std::u16string text(1, static_cast<char16_t>(u'0' + static_cast<int>(bound)));
    text.append(drive).append(1, u'|').append(pathInFileSpace(names.hl)).append(names.ll);
    if (bound == NameBound::anyCase) StrUpr(text);
    return shortDigestOf(toUtf8(text));
}

std::uint32_t sealedNodeOf(std::u16string_view node, bool hasNote) {
    if (node.empty()) return 0;
    std::u16string name(node);
    StrUpr(name);
    // Digests of 0 and 1 become 2, so that a node is not taken for "any"; a note makes it 3.
    return std::max(static_cast<std::uint32_t>(shortDigestOf(toUtf8(name))) & ~1U, 2U) | hasNote;
}

std::uint64_t sealedMarkOf(const attrib_t& attrib) {
    const depAttrib_t& dep = attrib.dep;
    if (objectType::isDirectory(attrib.type)) return 0;
    if (dep.special) return shortDigestOf(std::string(dep.special->begin(), dep.special->end()));
    return isNtfsLike(attrib.fs) ? dep.ftLastWriteTime
                                 : std::uint64_t{dep.DOW_wr_date} << 16 | dep.DOW_wr_time;
}

bool isSealedAs(const SealedNames& sealed, const ObjectPlaceNames& names) {
    const ObjectPlaceNames anywhere{{}, names.hl, names.ll};
    // The last bit is left out, as a note may have come or gone since.
    if (sealed.node != 0 && !names.node.empty() && (sealed.node & ~1U) != sealedNodeOf(names.node))
        return false;
    return sealed.name == 0 || sealed.name == sealedNameOf(names, NameBound::whole) ||
           sealed.name == sealedNameOf(names, NameBound::anyCase) ||
           sealed.name == sealedNameOf(anywhere, NameBound::whole) ||
           sealed.name == sealedNameOf(anywhere, NameBound::anyCase);
}

}  // namespace zar
