#include "restore/asked_names.h"

#include <algorithm>

#include "base/text/strings.h"
#include "filedata/object_names.h"

namespace zar {

// Paths end in a delimiter here, as they do at the server; names begin with none.
AskedNames::AskedNames(const fileSpec_t& pattern)
    : delimiter_(pattern.space->dirDelimiter),
      ignoreCase_(!NameOrder(pattern).isCaseSensitive()),
      hl_(pattern.hl.str()),
      ll_(pattern.ll.str()) {
    if (hl_.empty() || (hl_.back() != delimiter_ && hl_.back() != u'*')) hl_ += delimiter_;
    if (ll_.starts_with(delimiter_)) ll_.erase(0, 1);
    if (ll_.empty()) ll_ = u"*";
    // For the server "?" is one letter, which may have several units here.
    for (std::u16string* const text : {&hl_, &ll_}) std::ranges::replace(*text, u'?', u'*');
}

bool AskedNames::fit(std::u16string_view name, std::u16string_view pattern) const {
    return StrWildMatch(name, pattern, u'*', u'?', ignoreCase_);
}

bool AskedNames::have(std::u16string_view hl, std::u16string_view ll) const {
    std::u16string path(hl);
    if (!path.ends_with(delimiter_)) path += delimiter_;
    return fit(path, hl_) && fit(ll.substr(ll.starts_with(delimiter_) ? 1 : 0), ll_);
}

bool AskedNames::lieIn(std::u16string_view hl, std::u16string_view ll) const {
    std::u16string path(hl);
    (path += ll) += delimiter_;
    return path.size() <= hl_.size() && fit(path, std::u16string_view(hl_).substr(0, path.size()));
}

}  // namespace zar
