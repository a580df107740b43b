#include "reduction/sealing/sealed_names.h"

#include <string>

#include "base/text/strings.h"
#include "platform/text/text.h"
#include "reduction/digest.h"

namespace zar {

std::uint64_t sealedNameOf(const ObjectPlaceNames& names, NameBound bound) {
    std::u16string drive(names.fs.substr(names.fs.rfind(u'\\') + 1));
    StrUpr(drive);
    std::u16string text(1, static_cast<char16_t>(u'0' + static_cast<int>(bound)));
    text.append(drive).append(1, u'|').append(names.hl).append(names.ll);
    if (bound == NameBound::anyCase) StrUpr(text);
    return shortDigestOf(toUtf8(text));
}

std::uint64_t sealedMarkOf(const attrib_t& attrib) {
    const depAttrib_t& dep = attrib.dep;
    if (objectType::isDirectory(attrib.type) || dep.special) return 0;
    return isNtfsLike(attrib.fs) ? dep.ftLastWriteTime
                                 : std::uint64_t{dep.DOW_wr_date} << 16 | dep.DOW_wr_time;
}

bool isSealedAs(const SealedNames& sealed, const ObjectPlaceNames& names) {
    return sealed.name == 0 || sealed.name == sealedNameOf(names, NameBound::whole) ||
           sealed.name == sealedNameOf(names, NameBound::anyCase);
}

}  // namespace zar
