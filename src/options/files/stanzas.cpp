/*
 * Reads one section of an INI file in a single call and splits the result, whose lines end in
 * nulls, into expanded strings.
 */
#include "options/files/stanzas.h"

#include "base/codes.h"
#include "options/codes.h"
#include "platform/registry/profile.h"
#include "platform/system_info.h"

namespace zar {

Rc psGetStanza(const std::u16string& file, const std::u16string& section, std::size_t most,
               std::vector<std::u16string>& lines) {
    constexpr std::size_t longestLine = 1061;
    lines.clear();
    std::u16string found(most * longestLine, u'\0');
    const DWORD length = GetPrivateProfileSectionW(section.c_str(), found.data(),
                                                   static_cast<DWORD>(found.size()), file.c_str());
    if (length == 0 || found.front() == 0) return rc::notFound;
    // A buffer that is too small comes back filled to its size less two, so this length means that
    // lines were cut.
    if (length + 2 >= found.size()) return rc::patternTooLong;
    for (std::size_t at = 0; found[at] != 0 && lines.size() < most;) {
        const std::size_t end = found.find(u'\0', at);
        lines.push_back(expandEnvironment(found.substr(at, end - at)));
        at = end + 1;
    }
    // A full list may lack further lines, hence the same code.
    return lines.size() == most ? rc::patternTooLong : Rc();
}

}  // namespace zar
