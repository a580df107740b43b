/*
 * Turns what people type or what another machine sends into the components, request strings and
 * directories that the snapshot code works with. The lookups by name go through a list of query
 * entries: virtual machines are matched by caption, other components by component name, both
 * without regard to case. The last functions ask a requestor instead, for a display name, a
 * directory for the audit list, or the staging directory of a peer.
 */
#include "vss/component_choice.h"

#include <algorithm>
#include <set>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/installation.h"
#include "vss/codes.h"
#include "vss/setup_checks.h"

namespace zar {
namespace {

// "Host Component" and "Initial Store" keep the settings of the host, and are no machines.
bool isMachine(const vssQueryEntry& entry) {
    // The two names are compared exactly, case included, unlike the names in the user's list.
    return entry.selectable && entry.componentName != u"Initial Store" &&
           entry.componentName != u"Host Component";
}

// Without a backslash rfind gives npos, and npos + 1 wraps to 0, so the whole text is the name.
// "Online\anna" gives "anna".
std::u16string_view lastName(std::u16string_view path) {
    return path.substr(path.rfind(u'\\') + 1);
}

}  // namespace

Rc vssSelectHyperVMComponents(const std::vector<vssQueryEntry>& entries, std::u16string_view vmList,
                              ChosenMachines& chosen) {
    chosen = {};
    if (vmList.empty()) return rc::invalidParameter;
    // A set drops repeated names and sorts the places, so the result follows the order of the
    // entries and not that of the list.
    std::set<std::size_t> places;
    while (const std::optional<std::u16string_view> name = StrTok(vmList, u",'\"\t")) {
        const auto isMeant = [&](const vssQueryEntry& entry) {
            return isMachine(entry) &&
                   (*name == u"*" || StriCmp(lastName(entry.componentCaption), *name) == 0);
        };
        bool known = false;
        for (std::size_t i = 0; i < entries.size(); ++i) {
            if (!isMeant(entries[i])) continue;
            known = true;
            places.insert(i);
            // A name stands for the first machine that bears it, while "*" has to go through all
            // the entries.
            if (*name != u"*") break;
        }
        // Also reached by "*" when there is no machine at all. An unknown name isn't a failure:
        // the caller has to look at this list.
        if (!known) chosen.unknown.emplace_back(*name);
    }
    chosen.entries.assign(places.begin(), places.end());
    return {};
}

Rc vssGetVssRequestStr(std::u16string_view componentName, std::u16string& request) {
    std::vector<vssQueryEntry> entries;
    if (const Rc rc = vssQueryComponents(entries); rc.failed()) return rc;
    const auto found = std::ranges::find_if(entries, [&](const vssQueryEntry& entry) {
        return !entry.wholeWriter && StriCmp(entry.componentName, componentName) == 0;
    });
    // The request string is left untouched on this path.
    if (found == entries.end()) return rc::componentMissing;
    request = found->requestString;
    return {};
}

void vssGetCompDisplayName(VssRequestor& requestor, std::uint32_t handle, std::u16string& name) {
    const VssRequest* const request = requestor.findRequest(handle);
    if (!request || request->components.empty()) return;
    const vssCompInfo& component = request->components.front();
    if (component.writerName == writerName::sqlServer) name = component.componentName;
    if (component.writerName == writerName::exchange || component.writerName == writerName::exchangeReplica)
        name = component.componentCaption;
}

std::u16string vssGetAuditListDir(VssRequestor& requestor) {
    return testFlag(TEST_SKIPLPM) || requestor.isImport() ? requestor.datedStagingDir() : std::u16string();
}

Rc vssQueryApp(std::u16string_view node, std::u16string_view server, VssApplication& application) {
    const Options options = optGetCurrentOptions();
    VssRequestor requestor;
    // Node and server become part of the staging path, so a node name that can't be used fails
    // here, before the application is filled.
    const Rc rc = requestor.initializeForBackup({.krvNode = std::u16string(node),
                                                 .krvServer = std::u16string(server),
                                                 .altStagingLocation = options->vssAltStagingDir});
    if (rc.failed()) return rc;
    using enum VssRequestor::Volumes;
    if (const Rc set = requestor.setContextAfterInitForBackup(stay, options->vssUseSystemProvider);
        set.failed())
        return set;
    application.installed = psGetRegInstallPath(InstalledPart::backupClient).value_or(u"");
    application.documents = requestor.datedStagingDir();
    requestor.forgetOldDocuments();
    // The result of this check travels in the structure and doesn't change the return value, so
    // success here doesn't mean that there is a plug-in.
    application.plugin = vssCheckPlugin();
    return {};
}

}  // namespace zar
