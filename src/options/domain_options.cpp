// The options that name file systems and virtual machines.
#include <algorithm>

#include "base/codes.h"
#include "base/os_version.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/statements/domain_names.h"
#include "options/table/option_callbacks.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 6000;

// Calls `take` for each name of a list value; the first failure ends it, and
// what came before has taken effect.
Rc forEachName(const OptionValue& value, auto take) {
    const std::u16string list = optCommasToBlanks(optWithoutQuotes(value));
    std::u16string_view rest = list;
    std::u16string name;
    while (true) {
        rest.remove_prefix(std::min(rest.find_first_not_of(u' '), rest.size()));
        const bool isMinusAhead = rest.starts_with(u"-\"") || rest.starts_with(u"-'");
        if (isMinusAhead) rest.remove_prefix(1);
        if (const Rc rc = optReadWord(rest, name); rc.failed()) return rc;
        if (isMinusAhead) name.insert(0, 1, u'-');
        if (name.empty()) return rc::success;
        if (name.size() > longestName) return rc::optionInvalid;
        if (const Rc rc = take(name); rc.failed()) return rc;
    }
}

// "-" in front of a name takes it out of the domain.
bool takeMinus(std::u16string& name) {
    if (!name.starts_with(u'-')) return false;
    name.erase(0, 1);
    return true;
}

std::uint32_t otherKeyword(std::u16string_view upper) {
    struct {
        std::u16string_view word;
        std::uint32_t bit;
    } const words[] = {{u"ALL-NFS", domainKeyword::allNfs},
                       {u"ALL-AUTO-NFS", domainKeyword::allAutoNfs},
                       {u"ALL-LOFS", domainKeyword::allLofs},
                       {u"ALL-AUTO-LOFS", domainKeyword::allAutoLofs}};
    for (const auto& w : words)
        if (upper == w.word) return w.bit;
    return 0;
}

// What a backup names beside file systems: the system's own objects.
std::u16string_view systemKeyword(std::u16string_view upper) {
    if (StrAbbrevMatch(upper, u"SYSTEMOBJECT", 7)) return u"SYSTEMOBJECT";
    if (StrAbbrevMatch(upper, u"SYSTEMSTATE", 8)) return u"SYSTEMSTATE";
    return {};
}

bool systemKeywordOffered(std::u16string_view keyword) {
    const bool systemState = psIsWin2003OrLater();
    return keyword == u"SYSTEMSTATE" ? systemState : psIsWin2000OrLater() && !systemState;
}

}  // namespace

Rc optDomainCallback(OptionValue& value) {
    ZAR_TRACE(TR_CONFIG, "Entering optDomainCallback(), source = %d", value.source);
    auto& domain = value.options().domain;
    return forEachName(value, [&](std::u16string& name) -> Rc {
        const bool excluded = takeMinus(name);
        std::u16string upper = name;
        StrUpr(upper);
        if (const std::uint32_t bit = otherKeyword(upper)) {
            if (value.store()) domain.keywords |= bit;
            return rc::success;
        }
        if (upper == u"ALL-LOCAL") {
            if (value.store()) {
                domain.keywords |= domainKeyword::allLocal;
                domain.clusterDisksOnly = value.options().clusterDisksOnly;
            }
            return excluded ? rc::optionInvalid : rc::success;
        }
        std::u16string fsName(systemKeyword(upper));
        if (!fsName.empty()) {
            if (!systemKeywordOffered(fsName)) return rc::optionInvalid;
        } else if (const Rc rc = psGetFsNameForDrive(optTypedPath(name), fsName); rc.failed()) {
            return rc;
        }
        fsName = optDomainName(fsName);
        if (value.store())
            excluded ? optAddUniqueName(domain.excluded, fsName) : optAddDomain(value.options(), fsName);
        return rc::success;
    });
}

Rc optImgDomainCallback(OptionValue& value) {
    ZAR_TRACE(TR_CONFIG, "Entering optImgDomainCallback(), source = %d", value.source);
    auto& domain = value.options().domain;
    NameList excludedNames;
    const Rc rc = forEachName(value, [&](std::u16string& name) -> Rc {
        const bool excluded = takeMinus(name);
        std::u16string upper = name;
        StrUpr(upper);
        if (upper == u"ALL-LOCAL") {
            if (excluded) return rc::optionInvalid;
            // The keyword in `domain` is about files: they don't go along unasked.
            if (value.store()) optExpandLocalDomains(value.options(), DomainKind::image);
            return rc::success;
        }
        std::u16string fsName;
        if (const Rc rc = psGetFsNameForDrive(optTypedPath(name), fsName); rc.failed()) return rc;
        if (value.store()) optAddUniqueName(excluded ? excludedNames : domain.image, optDomainName(fsName));
        return rc::success;
    });
    if (rc.ok()) optRemoveExcludedDomains(excludedNames, domain.image);
    return rc;
}

Rc optNasDomainCallback(OptionValue& value) {
    ZAR_TRACE(TR_CONFIG, "Entering optNasDomainCallback(), source = %d", value.source);
    auto& domain = value.options().domain;
    return forEachName(value, [&](std::u16string& name) -> Rc {
        const bool all = StriCmp(name, u"ALL-NAS") == 0;
        if (!value.store()) return rc::success;
        if (all) domain.keywords |= domainKeyword::allNas;
        optAddUniqueName(domain.nas, all ? u'/' + name : name);
        return rc::success;
    });
}

Rc optSnapDomainCallback(OptionValue& value) {
    ZAR_TRACE(TR_CONFIG, "Entering optSnapDomainCallback(), source = %d", value.source);
    return forEachName(value, [&](std::u16string& name) -> Rc {
        std::u16string fsName;
        if (const Rc rc = psGetFsNameForDrive(optTypedPath(name), fsName); rc.failed()) return rc;
        if (value.store()) optAddUniqueName(value.options().domain.snapshot, optDomainName(fsName));
        return rc::success;
    });
}

Rc optDomNodeCallback(OptionValue& value) {
    std::u16string node;
    if (!value.store()) return rc::success;
    if (const Rc rc = optReadWord(value.text, node); rc.failed()) return rc;
    if (node.empty() || node.size() > longestName) return rc::optionInvalid;
    std::vector<std::u16string>& nodes = value.options().domNodes;
    const bool isKnown = std::ranges::any_of(
        nodes, [&](const std::u16string& known) { return strStrCmpFS(known, node) == 0; });
    if (isKnown)
        ZAR_TRACE(TR_CONFIG, "optDomNodeCallback: duplicate DOMNODE option '%s'\n", node);
    else
        nodes.push_back(std::move(node));
    return rc::success;
}

// Kept as it is written: the VM rooms split it.
Rc optVmListCallback(OptionValue& value) {
    if (value.text.size() > longestName) return rc::optionInvalid;
    std::u16string list(value.text);
    for (std::size_t at = 0; (at = list.find(u"'\"", at)) != npos;) list.erase(at, 2);
    if (value.store()) value.row.field->setText(value.options(), list);
    return rc::success;
}

}  // namespace zar
