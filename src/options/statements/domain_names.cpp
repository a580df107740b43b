#include "options/statements/domain_names.h"

#include <algorithm>

#include "base/current.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "options/statements/patterns.h"
#include "settings/client_options.h"
#include "system/machine/cluster.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// "C:" and "\\pc1\c$" have no case. Folders below them have the one of the file system.
bool isSame(std::u16string_view a, std::u16string_view b) {
    const auto volume = [](std::u16string_view name) {
        const auto parts = splitUncName(name);
        return parts ? name.size() - parts->rest.size() : std::min(name.size(), std::size_t{2});
    };
    const std::size_t length = volume(a);
    return length == volume(b) && strStrCmpFS(a.substr(0, length), b.substr(0, length)) == 0 &&
           strCmpByCase(a.substr(length), b.substr(length), matchCase() == MatchCase::exact) == 0;
}

bool contains(const NameList& names, std::u16string_view name) {
    return std::ranges::any_of(names, [&](const std::u16string& known) { return isSame(known, name); });
}

}  // namespace

std::u16string optDomainName(std::u16string_view volume) {
    std::u16string name(volume);
    const auto parts = splitUncName(volume);
    if (parts && StriCmp(parts->server, psGetClusterNameLower()) == 0) (void)psGetLocalUncName(volume, name);
    return name;
}

void optAddUniqueName(NameList& names, std::u16string_view name) {
    if (!contains(names, name)) names.emplace_back(name);
}

void optAddDomain(clientOptions& options, std::u16string_view name) {
    auto& domain = options.domain;
    if (contains(domain.names, name)) return;
    domain.names.emplace(domain.names.begin() + static_cast<std::ptrdiff_t>(domain.explicitNames), name);
    ++domain.explicitNames;
}

void optRemoveExcludedDomains(const NameList& excluded, NameList& names) {
    std::erase_if(names, [&](const std::u16string& name) { return contains(excluded, name); });
}

void optRemoveExcludedDomains(clientOptions& options) {
    auto& domain = options.domain;
    const auto explicitEnd = domain.names.begin() + static_cast<std::ptrdiff_t>(domain.explicitNames);
    const auto gone = std::count_if(domain.names.begin(), explicitEnd, [&](const std::u16string& name) {
        return contains(domain.excluded, name);
    });
    domain.explicitNames -= static_cast<std::size_t>(gone);
    optRemoveExcludedDomains(domain.excluded, domain.names);
}

NameList optBackupDomain(const clientOptions& options) {
    clientOptions own = options;
    if (own.domain.keywords & domainKeyword::allLocal) optExpandLocalDomains(own, DomainKind::incremental);
    optRemoveExcludedDomains(own);
    return own.domain.names;
}

void optExpandLocalDomains(clientOptions& options, DomainKind kind) {
    auto& domain = options.domain;
    NameList& names = kind == DomainKind::image ? domain.image : domain.names;
    if (kind == DomainKind::incremental)
        names.resize(domain.explicitNames);
    else if (!domain.names.empty() && domain.explicitNames == 0)
        names.clear();

    LocalFileSystems* machine = current<LocalFileSystems>();
    if (!machine) return;
    for (const LocalFileSystem& fileSystem : machine->list()) {
        const bool systemState = fileSystem.type == u"VSS";
        if (fileSystem.type == u"CSVFS" || (systemState && kind == DomainKind::image)) continue;
        optAddUniqueName(names, systemState ? u"SYSTEMSTATE" : optDomainName(fileSystem.volume));
    }
}

}  // namespace zar
