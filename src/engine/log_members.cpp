/*
 * Opens the engine's logs as the options ask and passes on trouble that came before them.
 * LogsMember::start opens the error log first, because the saved option errors, the crash dumps
 * and the check of the message catalogue need a place to be told. The schedule log shares the Logs
 * object but is not opened here; its settings are offered to the program that runs schedules. The
 * destructor closes the three logs.
 */
#include "engine/log_members.h"

#include "base/messages/messages.h"
#include "base/product.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "engine/codes.h"
#include "engine/engine.h"
#include "options/table/option_messages.h"
#include "options/table/option_processing.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/installation.h"

namespace zar {
namespace {

Rc startAuditLog(Logs& logs, const clientOptions& options) {
    if (options.auditLogging == AuditLogging::off) return {};
    if (const Rc rc = utOpenLog(logs.audit, options.auditLogName, {}); rc.failed()) return rc;
    auditLogWrite(nlMsgTextW(13381, 7, 1, 4, 0, ""));
    return {};
}

// A dump that can't be logged is passed over, so an old crash can't keep the engine from starting.
void reportCrash(const std::string& home) {
    for (const std::u16string& dump : psCollectCrashDumps(windowsPathOf(home)))
        (void)errorLogWrite(nlMsgTextW(2250, typedPathOf(dump)));
}

// Compares by prefix: for product 8.1 a catalogue that says 8.1.2 is accepted. A mismatch is
// logged and the start goes on.
void checkCatalogue() {
    if (testFlag(TEST_DISABLECATALOGCHECK)) return;
    const std::string version = nlMsgText(2252);
    if (!version.starts_with(productVersion)) (void)errorLogWrite(nlMsgTextW(2253, version, productVersion));
}

Rc reportLibraries() {
    const FileSubsystem& subsystem = getFileSubsystemInfoHandle();
    if (subsystem.startupError.ok()) return {};
    const MessageNumber message =
        subsystem.startupError == rc::libraryMissing ? MessageNumber(1403) : MessageNumber(1404);
    nlPrintf(message, subsystem.startupErrorText);
    return subsystem.startupError;
}

// An error may have been left by an earlier write although close succeeds, so both are asked. It
// goes to the event log, since the log itself is closed by then.
void closeLog(logFileObj& log) {
    const Rc rc = log.close();
    const std::uint32_t error = log.lastError();
    if (rc.failed() || error != 0) nlEventLogMsg(1520, Severity::S, true, error, psGetErrorText(error));
}

// Unless a person has said how long the log may become.
std::uint32_t limitOf(const clientOptions& options, OptionId size, OptionId retention) {
    // 100 << 20 is 104,857,600. Setting either option, size or retention, is enough to get 0
    // instead.
    constexpr std::uint32_t usual = 100 << 20;
    const auto given = [&](OptionId id) { return options.setBy[static_cast<std::size_t>(id)] != 0; };
    return given(size) || given(retention) ? 0 : usual;
}

}  // namespace

LogSettings errorLogSettings(const clientOptions& options) {
    return {.maximumSize = options.errorLogMax,
            .limit = limitOf(options, OptionId::errorLogMax, OptionId::errorLogRetention),
            .retentionDays = options.errorLogRetention.days,
            .savePruned = options.errorLogRetention.savePruned,
            .pruneFile = u"zarerlog.pru",
            .countsRepeated = true,
            .isFollowed = true};
}

LogSettings schedLogSettings(const clientOptions& options) {
    return {.maximumSize = options.schedLogMax,
            .limit = limitOf(options, OptionId::schedLogMax, OptionId::schedLogRetention),
            .retentionDays = options.schedLogRetention.days,
            .savePruned = options.schedLogRetention.savePruned,
            .pruneFile = u"zarsched.pru"};
}

void NoticesToPeople::notice(std::u16string_view text) {
    nlOutputMsg(Severity::W, std::u16string(text) + u"\n");
    (void)errorLogWrite(text);
}

LogsMember::~LogsMember() {
    for (logFileObj* log : {&object_.error, &object_.schedule, &object_.audit}) closeLog(*log);
}

Rc LogsMember::start(StartUp& startUp) {
    const clientOptions& options = startUp.options;
    if (const Rc rc = optCheckLogs(options); rc.failed()) return rc;
    // Set ahead of the steps that can fail, so that their early returns leave it true; it is
    // cleared once they have passed.
    startUp.report.messageGiven = true;
    if (utOpenLog(object_.error, options.errorLogName, errorLogSettings(options)).failed())
        return rc::errorLogNotOpened;
    // With three saved errors all three are told, and the code of the first is returned.
    if (!startUp.input.savedErrors.empty()) {
        for (const OptionError& error : startUp.input.savedErrors) clcOptionErrorMessage(error);
        return startUp.input.savedErrors.front().rc;
    }
    if (const Rc rc = startAuditLog(object_, options); rc.failed()) return rc;
    reportCrash(startUp.settings.home.empty() ? homeDirectory() : startUp.settings.home);
    checkCatalogue();
    if (const Rc rc = reportLibraries(); rc.failed()) return rc;
    startUp.report.messageGiven = false;
    return {};
}

}  // namespace zar
