// What people are shown of a session.
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/sign_on.h"
#include "settings/client_options.h"
#include "wire/codes.h"

namespace zar {
namespace {

std::u16string versionText(const FourPartVersion& version) {
    return nlMsgTextW(11371, version.version, version.release, version.level, version.sublevel);
}

std::u16string yesOrNo(bool yes) {
    return yes ? nlMsgTextW(11373) : nlMsgTextW(11374);
}

std::u16string authorityText(std::uint16_t authority) {
    if (authority >= 8) return nlMsgTextW(1171);
    if (authority >= 4) return nlMsgTextW(1172);
    if (authority >= 2) return nlMsgTextW(1173);
    return authority == 1 ? nlMsgTextW(1174) : nlMsgTextW(1175);
}

std::u16string connectionText(const SessionObject& session) {
    if (session.attr.mode == SessionMode::failover) return nlMsgTextW(10898, session.attr.failoverServerName);
    const Options options = session.options();
    return options->failOverMode && !options->myReplicationServers.empty()
               ? nlMsgTextW(10897, options->myReplicationServers.front())
               : nlMsgTextW(10899);
}

std::u16string deduplicationText(SessionObject& session) {
    if (!sessTestFuncMap(session, ServerFunction::version6_1)) return nlMsgTextW(12768);
    const bool byClient = sessTestFuncMap(session, ServerFunction::version6_2) && session.attr.dedupAllowed;
    return byClient ? nlMsgTextW(10894) : nlMsgTextW(10893);
}

void fillConnected(SessionObject& session, SessionInformation& info) {
    const SessionAttributes& attr = session.attr;
    info.serverName = attr.primaryServerName.empty() ? attr.serverName : attr.primaryServerName;
    info.serverType = attr.serverType;
    info.serverVersion = versionText(attr.serverVersion);
    const DateTexts access = dateToStrings(attr.lastAccess);
    info.lastAccess = nlMsgTextW(11372, access.date, access.time);
    info.retentionProtection = yesOrNo(sessTestFuncMap(session, ServerFunction::archiveRetention));
    if (attr.mode == SessionMode::lanFree) {
        info.agentName = attr.agentName;
        info.agentType = attr.agentType;
        info.agentVersion = versionText(attr.agentVersion);
        info.agentSsl = attr.agentSslInfo;
    }
    info.connection = connectionText(session);
    info.authority = authorityText(attr.adminAuthority);
    info.backupDelete = yesOrNo(attr.backupDelete == serverSetting::yes);
    info.archiveDelete = yesOrNo(attr.archiveDelete == serverSetting::yes);
    info.ssl = attr.serverSslInfo;
    info.deduplication = deduplicationText(session);
}

void fillNotConnected(SessionInformation& info) {
    for (std::u16string* text : {&info.serverName, &info.serverType, &info.serverVersion, &info.lastAccess,
                                 &info.retentionProtection, &info.agentName, &info.agentType,
                                 &info.agentVersion, &info.agentSsl, &info.connection, &info.authority,
                                 &info.backupDelete, &info.archiveDelete, &info.ssl, &info.deduplication})
        *text = u"NOT CONNECTED";
}

}  // namespace

void scShowSessionInfo(SessionObject& session) {
    SessionInformation info;
    if (session.isSignedOn())
        fillConnected(session, info);
    else
        fillNotConnected(info);
    const SessionNames& names = session.attr.names;
    info.authorizingNode = names.authorizingNode();
    info.owner = names.owner();
    info.fromNode = names.fromNode();
    info.queryOwner = names.queryOwner();
    sessionPrompts().information(session, info);
}

}  // namespace zar
