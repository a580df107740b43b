#include "vm/mover/session_start.h"

#include <algorithm>
#include <chrono>
#include <string>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "image/plugin_start.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "system/machine/sys_info.h"
#include "vm/mover/api_library.h"

namespace zar {
namespace {

// The process's own options, for a library that has to read them itself. Selections of machines mean
// nothing to it, and what is secret stays out.
Rc addArguments(OptionString& out) {
    const std::vector<std::string>& arguments = psGetSysInfo().arguments;
    for (std::size_t i = 1; i < std::min<std::size_t>(arguments.size(), 256); ++i) {
        const std::string_view argument = arguments[i];
        const std::size_t at = argument.find('=');
        if (!argument.starts_with('-') || at == argument.npos) continue;
        const std::u16string name = toUtf16(argument.substr(1, at - 1)),
                             value = toUtf16(argument.substr(at + 1));
        std::u16string upper = name;
        upperCase(upper);
        if (upper.starts_with(u"DOMAIN.VMFU") || upper.ends_with(u"PW") ||
            upper.find(u"PASSW") != upper.npos || upper.find(u"KEY") != upper.npos)
            continue;
        if (value.find(u'"') != value.npos) return rc::optionQuote;
        value.find(u' ') == value.npos ? out.add(name, value) : out.addQuoted(name, value);
    }
    return {};
}

Rc optionsFor(const SessionObject& session, vmAPISendData& api, const ApiSessionWishes& wishes,
              std::u16string& text) {
    const Options options = session.options();
    const SessionNames& names = session.attr.names;
    OptionString out;
    out.add(u"IGNOREFAIL", u"YES");
    if (const Rc rc = addArguments(out); rc.failed()) return rc;
    out.add(u"TAPEPROMPT", u"NO");
    if (wishes.blankAsNode) {
        out.add(u"ASNODE", u"' '");
    } else if (names.proxy) {
        if (!names.asNode().empty()) out.add(u"ASNODE", names.asNode());
    } else {
        if (!names.fromNode().empty()) out.add(u"FROMNODE", names.fromNode());
        if (!names.queryOwner().empty()) out.add(u"FROMOWNER", names.queryOwner());
    }
    if (wishes.disableDedup) {
        ZAR_TRACE(TR_VMGEN, "VmStartAPISession(): Turning DEDUPLICATION off and disabling COMPRESSION.\n");
        api.clearCompressionAllowedForData();
        out.add(u"DEDUPLICATION", u"NO");
    } else if (options->deduplication && options->enableDedupCache) {
        out.add(u"ENABLEDEDUPCACHE", u"YES");
        out.addQuoted(u"DEDUPCACHEPATH", options->dedupCachePath);
    }
    text = out.text();
    if (!wishes.options.empty()) (text += u' ') += wishes.options;
    return {};
}

}  // namespace

Rc VmStartAPISession(const std::shared_ptr<SessionObject>& session, vmAPISendData& api,
                     const ApiSessionWishes& wishes) {
    if (!session) return rc::systemError;
    const Options options = session->options();
    if (!api.libraryReady) {
        const Rc rc = vmAPISendData::initDataMoverAPI(psGetProgramDir(), options->logDir,
                                                      options->optionsFilePath, options->errorLogName);
        if (rc.failed()) {
            ZAR_TRACE(TR_VMGEN, "VmStartAPISession(): Error %d initializing data mover.\n", rc);
            return rc;
        }
        api.libraryReady = true;
    }
    std::u16string text;
    if (const Rc rc = optionsFor(*session, api, wishes, text); rc.failed()) return rc;
    ZAR_TRACE(TR_VMGEN, "VmStartAPISession(): Options string: %s\n", text);
    // Our own library takes the password from the session; nobody has to write it down.
    const OpensBeside like(session);
    const Secret none;
    const bool isOwn = options->passwordAccess != PasswordAccess::generate;
    const SessionNames& names = session->attr.names;
    const Rc rc = api.startSession({.node = isOwn ? names.authorizingNode() : std::u16string_view(),
                                    .owner = isOwn ? names.owner() : std::u16string_view(),
                                    .password = none,
                                    .userName = session->attr.userId,
                                    .userPassword = none,
                                    .options = text,
                                    .application = wishes.application});
    if (rc.failed()) ZAR_TRACE(TR_VMGEN, "VmStartAPISession(): Error %d starting data mover session.\n", rc);
    return rc;
}

Rc VmRestartAPISession(vmAPISendData& api, const std::shared_ptr<SessionObject>& session,
                       std::u16string_view name, const ApiSessionWishes& wishes) {
    using Clock = std::chrono::steady_clock;
    const RestartTimes times = RestartTimes::of(*session->options());
    if (times.duration.count() == 0) return rc::refused;
    (void)api.endSession();
    (void)errorLogWrite(
        formatText(u"VmRestartAPISession(): Attempting to restart session for VM '%s'.\n", name));
    nlPrintf(24463, name, std::chrono::duration_cast<std::chrono::minutes>(times.duration).count());
    const Clock::time_point end = Clock::now() + times.duration;
    Rc rc;
    do {
        if (const Rc stopped = psThreadDelay(std::max(times.interval, std::chrono::milliseconds(50)));
            stopped.failed())
            return stopped;
        rc = VmStartAPISession(session, api, wishes);
    } while (isCommFailure(rc) && (times.endless || Clock::now() < end));
    (void)errorLogWrite(
        rc.ok() ? formatText(u"VmRestartAPISession(): session restarted successfully for VM '%s'\n", name)
                : formatText(u"VmRestartAPISession(): failed to restart the session for VM '%s'\n", name));
    return rc;
}

}  // namespace zar
