/*
 * Puts an options record, or a part of it, back to its initial values. A whole reset builds a new
 * record, carries over what must survive, applies the program's own defaults and then replaces the
 * old one. The partial resets copy single fields from an untouched record through the option
 * table, so a field without a copy function stays as it is.
 */
#include "options/table/option_defaults.h"

#include "base/codes.h"
#include "base/messages/languages.h"
#include "base/trace/trace.h"
#include "options/table/option_row.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

using enum OptionId;

// Each id needs a row in the option table: optResetServerStanzas uses the row without a test for
// null.
constexpr OptionId stanzaOptions[] = {
    asNodeName,
    commMethod,
    commRestartDuration,
    commRestartInterval,
    compressAlways,
    compression,
    enableLanFree,
    encryptionType,
    encryptKey,
    hsmLogEventFlags,
    hsmLogFormat,
    hsmLogMax,
    hsmLogName,
    hsmLogRetention,
    hsmLogSampleInterval,
    lanFreeShmPort,
    lanFreeTcpPort,
    lanFreeSsl,
    lanFreeTcpServerAddress,
    lanFreeCommMethod,
    password,
    passwordAccess,
    passwordDir,
    shmPort,
    ssl,
    sslFipsMode,
    sslRequired,
    sslDisableLegacyTls,
    tcpAdminPort,
    tcpBuffSize,
    tcpCadAddress,
    tcpClientAddress,
    tcpClientPort,
    tcpDebug,
    tcpNoDelay,
    tcpPort,
    tcpRecvDelay,
    tcpSendDelay,
    tcpServerAddress,
    tcpWindowSize,
};

// What programs want otherwise than the record has it.
void applyProgramDefaults(clientOptions& options) {
    options.archSymlinkAsFile = false;  // a link is archived as what it is
    if (options.appType == ProgramType::spaceManagement) options.passwordAccess = PasswordAccess::generate;
    if (options.appType == ProgramType::api) {
        options.encryptKey = EncryptKey::none;
        options.enableDedupCache = false;
    }
}

}  // namespace

// The record is filled in even when the answer is invalidParameter. appType comes first, since the
// reset reads it.
Rc optInitOptions(clientOptions& options, ProgramType program) {
    options = clientOptions();
    options.appType = program;
    optResetToDefaults(options, OptionReset::all);
    return applicationMask(program) ? rc::success : rc::invalidParameter;
}

void optResetToDefaults(clientOptions& options, OptionReset what) {
    clientOptions fresh;
    fresh.appType = options.appType;
    fresh.setBy = options.setBy;
    fresh.marked = options.marked;
    fresh.configDir = options.configDir;
    fresh.logDir = options.logDir;
    fresh.optionsFilePath = options.optionsFilePath;
    if (options.marked.nodeName) {
        fresh.nodeName = options.nodeName;
        fresh.nodeNameGiven = options.nodeNameGiven;
    }
    // The old record is still whole here, so values can be taken from it until the move at the
    // end.
    if (what == OptionReset::keepPrescan) {
        for (const OptionRow& row : optionTable())
            if (row.note == OptionNote::prescan && row.field->copy) row.field->copy(fresh, options);
        fresh.languageCode = options.languageCode;
    } else {
        fresh.repositoryPath = psGetRepositoryName(false, {});
    }
    // Needs fresh.appType, which was carried over above.
    applyProgramDefaults(fresh);
    options = std::move(fresh);
}

void optReinitialize(clientOptions& options) {
    // Must come first, because the reset carries setBy over.
    options.setBy.fill(0);
    optResetToDefaults(options, OptionReset::all);
}

void optResetServerStanzas(clientOptions& options) {
    ZAR_TRACE(TR_SM, "optResetServerStanzas: entering...\n");
    const clientOptions defaults;
    for (const OptionId id : stanzaOptions)
        if (const auto copy = optGetOptionRow(id)->field->copy) copy(options, defaults);
    // The loop has just put passwordAccess back to the record's default, so this program needs its
    // own again.
    if (options.appType == ProgramType::spaceManagement) options.passwordAccess = PasswordAccess::generate;
    // A marked node name outlives the change of server; nodeNameGiven does not.
    if (!options.marked.nodeName) options.nodeName.clear();
    options.nodeNameGiven = false;
}

// One common bit is enough for a row to go back.
void optForget(clientOptions& options, std::uint8_t way) {
    const clientOptions defaults;
    for (const OptionRow& row : optionTable()) {
        if ((row.use.ways & way) == 0 || !row.field->copy) continue;
        row.field->copy(options, defaults);
        options.setBy[static_cast<std::size_t>(row.id)] = 0;
    }
}

}  // namespace zar
