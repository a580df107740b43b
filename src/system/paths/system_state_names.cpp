#include "system/paths/system_state_names.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/system_info.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

struct KindName {
    std::uint32_t kind;
    std::u16string_view name;
};
constexpr KindName kindNames[] = {
    {systemObject::rsm, u"\\RSM"},
    {systemObject::clusterDb, u"\\CLUSTERDB"},
    {systemObject::activeDirectory, u"\\NTDS"},
    {systemObject::asr, u"\\ASR"},
    {systemObject::frs, u"\\FRS"},
    {systemObject::sysvol, u"\\SYSVOL"},
    {systemObject::sysFiles, u"\\SYSFILES"},
    {systemObject::comPlusDb, u"\\COMPDB"},
    {systemObject::certServerDb, u"\\CERTSRV"},
    {systemObject::registry, u"\\REGISTRY"},
    {systemObject::eventLog, u"\\EVENTLOG"},
    {systemObject::wmi, u"\\WMI"},
    {systemObject::all, u"\\*"},
};

const KindName* nameOf(std::uint32_t kind) {
    const auto* found = std::ranges::find(kindNames, kind, &KindName::kind);
    return found == std::end(kindNames) ? nullptr : found;
}

// Behind the machine's name.
std::u16string systemStatePath() {
    const std::u16string logical =
        testFlag(TEST_NLSSYSTEMSTATE) ? nlMsgTextW(13031) : std::u16string(u"System State");
    return u"\\SystemState\\NULL\\" + logical + u"\\SystemState";
}

std::u16string machineName() {
    const std::u16string& chosen = optGetCurrentOptions()->computerName;
    return chosen.empty() ? computerName() : chosen;
}

std::u16string upper(std::u16string text) {
    StrUpr(text);
    return text;
}

}  // namespace

std::u16string psGetSystemStateFsName() {
    return machineName() + systemStatePath();
}

bool psIsSystemStateFsName(std::u16string_view name) {
    return name == u"SYSTEM OBJECT" || name == u"ASR" || name.find(u"SystemState") != npos;
}

bool psIsLocalSystemStateFs(std::u16string_view name) {
    return name.find(systemStatePath()) != npos;
}

std::uint32_t psGetSystemObjectType(std::u16string_view hl) {
    for (const KindName& row : kindNames) {
        const bool isPath = row.kind != systemObject::asr && row.kind != systemObject::all;
        if (isPath && StriCmp(hl, row.name) == 0) return row.kind;
    }
    return 0;
}

void psSetSystemObjectLl(fileSpec_t& spec, std::uint32_t kind) {
    if (const KindName* row = nameOf(kind)) spec.ll = row->name;
}

bool psSetGroupLeader(fileSpec_t& spec, std::uint32_t kind) {
    if (!nameOf(kind)) return false;
    const Options options = optGetCurrentOptions();
    if (kind == systemObject::asr) {
        spec.fs = u"ASR";
        spec.hl = u'\\' + upper(options->nodeName);
    } else {
        std::u16string machine = options->asrMode ? options->computerName : spec.space->serverName;
        if (machine.empty()) machine = computerName();
        spec.fs = u"SYSTEM OBJECT";
        spec.hl = u'\\' + upper(machine);
    }
    ZAR_TRACE(TR_SYSTEMOBJECT, "psSetGroupLeader(): %s: hl = %s\n", spec.fs, spec.hl);
    psSetSystemObjectLl(spec, kind);
    spec.objType = kind;
    spec.systemObject = true;
    return true;
}

}  // namespace zar
