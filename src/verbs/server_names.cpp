#include "verbs/server_names.h"

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "object/file_names.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "wire/catalogue.h"

namespace zar {

ServerName::ServerName(const SessionObject& session, std::u16string_view path, std::u16string_view name,
                       char16_t delimiter)
    : hl(path) {
    InsertSlashHack(hl, name, delimiter, cuGetSessAppType(session));
    ll = name;
}

void ServerName::upper(const SessionObject& session, bool caseSensitive) {
    cuUpperNameForServer(hl, cuGetSessAppType(session), caseSensitive);
    cuUpperNameForServer(ll, cuGetSessAppType(session), caseSensitive);
}

void upperSystemStatePath(std::u16string& path, const fileSpec_t& spec, std::uint32_t appType) {
    const bool caseSensitive = spec.space->bIsFSCaseSensitive;
    if (spec.fs.view().find(u"\\SystemState\\NULL\\") == std::u16string_view::npos) {
        cuUpperNameForServer(path, appType, caseSensitive);
        return;
    }
    const std::size_t bar = path.find(u'|');
    if (bar == std::u16string::npos && !path.starts_with(u"\\\\")) {
        cuUpperNameForServer(path, appType, caseSensitive);
        return;
    }
    std::u16string front = path.substr(0, bar);
    std::u16string back = path.substr(front.size());
    lowerCase(front);
    cuUpperNameForServer(back, appType, caseSensitive);
    path = front + back;
}

std::u16string_view serverFsName(const fileSpec_t& spec) {
    const FileSpaceFacts& space = *spec.space;
    if (!space.origFsName.empty()) return space.origFsName;
    if (space.bIsMacHfsFS) return space.macHfsFsName;
    return space.serverFsName.empty() ? fmGetRealFsName(spec).view()
                                      : std::u16string_view(space.serverFsName);
}

bool hasOtherFsName(const fileSpec_t& spec) {
    const std::u16string& original = spec.space->origFsName;
    return !original.empty() && original != fmGetRealFsName(spec).view() && !spec.groupLeader;
}

Rc reportSend(Rc rc, const char* function, std::uint32_t verbCode) {
    if (rc.failed())
        (void)errorLogWrite(
            formatNarrow("%s: Received rc: %d trying to send %s verb\n", function, rc, trVerbName(verbCode)));
    return rc;
}

std::uint32_t cuGetSessAppType(const SessionObject& session) {
    return static_cast<std::uint32_t>(session.options()->appType);
}

}  // namespace zar
