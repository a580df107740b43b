// A directory as a text: LDIF, RFC 2849. Each object is a paragraph, each value a line; what is no plain
// text stands in base 64 behind two colons. A blank at a line's beginning continues the one before.
#include <algorithm>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/whole_file.h"
#include "base/text/base64.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "sysstate/codes.h"
#include "sysstate/directory/adaptor.h"
#include "sysstate/directory/filter.h"
#include "sysstate/directory/names.h"

namespace zar {
namespace {

std::string lineOf(std::string_view name, std::string_view value) {
    const bool isPlain = std::ranges::all_of(value, [](char c) { return c >= ' ' && c < 0x7F; }) &&
                         !value.starts_with(' ') && !value.starts_with(':') && !value.starts_with('<') &&
                         !value.ends_with(' ');
    return std::string(name) + (isPlain ? ": " + std::string(value) : ":: " + toBase64(value)) + "\n";
}

std::u16string keyOf(std::u16string_view dn) {
    std::u16string key(dn);
    StrUpr(key);
    return key;
}

}  // namespace

Rc ADAdaptor::save(std::u16string_view file) {
    FileReplacement text;
    if (const Rc rc = text.begin(file, FileReplacement::Readers::owner); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(mapRC(client_.search({.base = toUtf8(domainDN_)},
                                      [&](LdapEntry& entry) {
                                          std::string lines = lineOf("dn", entry.dn);
                                          std::ranges::sort(entry.attributes, {}, &LdapAttribute::name);
                                          for (const LdapAttribute& attribute : entry.attributes)
                                              for (const std::string& value : attribute.values)
                                                  lines += lineOf(attribute.name, value);
                                          failure.note(text.write(lines + "\n"));
                                          return failure.result().ok();
                                      }),
                       "ExecuteSearch"));
    return failure.result().ok() ? text.commit() : failure.result();
}

Rc SavedDirectory::read(std::u16string_view file) {
    entries_.clear();
    byName_.clear();
    std::string text;
    if (const Rc rc = psReadWholeFile(file, text); rc.failed()) return rc;
    std::string line;
    bool isInside = false;
    const auto take = [&]() -> Rc {
        if (line.empty() || line.starts_with('#')) return {};
        const std::size_t colon = line.find(':');
        if (colon == line.npos) return rc::invalidParameter;
        const bool isEncoded = line.compare(colon, 2, "::") == 0;
        const std::size_t start =
            std::min(line.find_first_not_of(' ', colon + (isEncoded ? 2 : 1)), line.size());
        std::optional<std::string> value = line.substr(start);
        if (isEncoded) value = fromBase64(*value);
        if (!value) return rc::invalidParameter;
        const std::string name = line.substr(0, colon);
        if (name == "dn") {
            entries_.emplace_back().dn = std::move(*value);
            isInside = true;
            return {};
        }
        if (!isInside) return name == "version" ? rc::success : rc::invalidParameter;
        std::vector<LdapAttribute>& attributes = entries_.back().attributes;
        if (attributes.empty() || attributes.back().name != name) attributes.push_back({name, {}});
        attributes.back().values.push_back(std::move(*value));
        return {};
    };
    for (std::size_t at = 0; at <= text.size();) {
        const std::size_t end = std::min(text.find('\n', at), text.size());
        const std::string_view next = std::string_view(text).substr(at, end - at);
        at = end + 1;
        if (next.starts_with(' ')) {
            line += next.substr(1);
            continue;
        }
        if (const Rc rc = take(); rc.failed()) return rc;
        if (next.empty()) isInside = false;
        line = next;
    }
    if (const Rc rc = take(); rc.failed()) return rc;
    for (const LdapEntry& entry : entries_) byName_[keyOf(toUtf16(entry.dn))] = &entry;
    const auto root =
        std::ranges::min_element(entries_, {}, [](const LdapEntry& one) { return one.dn.size(); });
    domainDN_ = root == entries_.end() ? u"" : toUtf16(root->dn);
    return {};
}

const LdapEntry* SavedDirectory::find(std::u16string_view dn) const {
    const auto found = byName_.find(keyOf(dn));
    return found == byName_.end() ? nullptr : found->second;
}

Rc SavedDirectory::EnumerateAD(std::u16string_view search, std::vector<const LdapEntry*>& found,
                               LdapScope scope) const {
    DirectorySearch meant{domainDN_, {}};
    DirectoryFilter filter;
    if (search.empty())
        scope = LdapScope::object;
    else if (const Rc rc = readSearch(search, meant); rc.failed())
        return rc;
    if (meant.dn.empty())
        if (const Rc rc = filter.read(meant.filter); rc.failed()) return rc;
    const auto isMeant = [&](const LdapEntry& entry, std::u16string_view name) {
        if (meant.dn.empty()) return filter.fits(entry);
        if (isSameDN(name, meant.dn)) return scope != LdapScope::children;
        return scope == LdapScope::subtree    ? isBelowDN(name, meant.dn)
               : scope == LdapScope::children ? isSameDN(SplitDN(name).rest, meant.dn)
                                              : false;
    };
    std::vector<const LdapEntry*> all;
    for (const LdapEntry& entry : entries_) {
        const std::u16string name = toUtf16(entry.dn);
        if (!isExcluded(name, domainDN_) && isMeant(entry, name)) all.push_back(&entry);
    }
    std::ranges::sort(all, [](const LdapEntry* a, const LdapEntry* b) {
        return isBeforeDN(toUtf16(a->dn), toUtf16(b->dn));
    });
    found.insert(found.end(), all.begin(), all.end());
    return all.empty() ? rc::directoryObjectMissing : rc::success;
}

}  // namespace zar
