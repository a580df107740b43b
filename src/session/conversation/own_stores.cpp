#include "session/conversation/own_stores.h"

#include <fstream>

#include "base/text/format.h"
#include "platform/machine.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "wire/names.h"

namespace zar {

std::string OwnStores::markOf(const std::string& store) {
    std::string key;
    if (readWholeFile(store + "/key", key) != 0 || key.empty()) return {};
    return formatNarrow("%016llx", shortDigestOf(key));
}

std::string OwnStores::lineOf(const std::string& mark, std::u16string_view node) {
    std::u16string upper(node);
    cuUpperNameW(upper);
    return mark + ' ' + toUtf8(upper);
}

bool OwnStores::has(const std::string& line) const {
    std::string lines;
    return !line.empty() && readWholeFile(file_, lines) == 0 &&
           ('\n' + lines).find('\n' + line + '\n') != lines.npos;
}

// Two processes may do so at once, and neither takes the other's line away.
void OwnStores::note(const std::string& line) const {
    if (!has(line)) std::ofstream(file_, std::ios::app) << line + '\n';
}

}  // namespace zar
