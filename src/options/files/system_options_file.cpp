// "zar.sys": options for every server first, then one stanza for each server,
// begun by its SERVERNAME line.
#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/codes.h"
#include "options/files/file_lines.h"
#include "options/files/options_files.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// What may stand before the first stanza.
bool isGlobal(OptionId id) {
    using enum OptionId;
    static constexpr OptionId global[] = {
        defaultServer,        migrateServer,          checkThresholds,       reconcileInterval,
        candidatesInterval,   maxThresholdProc,       maxReconcileProc,      minRecallDaemons,
        maxRecallDaemons,     migFileExpiration,      minMigFileSize,        maxMigrators,
        maxCandProcs,         overlapRecall,          checkForOrphans,       hsmDistributedRecall,
        kernelMessages,       hsmMaxRecallTapeDrives, replTcpServerAddress,  replTcpPort,
        replServerName,       replServerGuid,         hsmBackendMode,        replSslPort,
        afmSkipUncachedFiles, hsmExclusiveBreakTime,  hsmExclusiveWriteSize, hsmMigZeroBlockFiles,
    };
    return std::ranges::find(global, id) != std::end(global);
}

// With this back end there is no stanza to hold the log's options.
bool isHsmLogOption(OptionId id) {
    return id >= OptionId::hsmLogEventFlags && id <= OptionId::hsmLogSampleInterval;
}

bool opensStanza(const FileLine& line) {
    return line.option && line.option->id == OptionId::serverName;
}

std::u16string serverOf(const FileLine& line) {
    std::u16string_view value = line.value;
    std::u16string server(StrGetToken(value));
    StrUpr(server);
    return server;
}

bool isServerName(std::u16string_view name) {
    return !name.empty() && name.size() <= 129;
}

// Leaves the first stanza's line in `line`; nothing when there is no stanza.
Rc readGlobalPart(OptionInput& input, ConfigFile& file, std::optional<FileLine>& line) {
    bool logOptions = false;
    for (; line && !opensStanza(*line); line = nextLine(file)) {
        if (!line->option) return refuseLine(input, *line, rc::optionInvalid);
        const OptionId id = line->option->id;
        if (!isGlobal(id) && !(logOptions && isHsmLogOption(id)))
            return refuseLine(input, *line, rc::stanzaExpected);
        if (id == OptionId::hsmBackendMode && StriCmp(line->value, u"KRVFREE") == 0) logOptions = true;
        if (processLine(input, *line).failed()) return refuseLine(input, *line, rc::optionInvalid);
    }
    return rc::success;
}

void chooseServers(clientOptions& options, std::u16string_view firstStanza) {
    if (options.serverName.empty()) options.serverName = options.defaultServer;
    if (options.serverName.empty()) options.serverName = firstStanza;
}

Rc readStanza(OptionInput& input, ConfigFile& file, PrescanOptions prescan) {
    for (auto line = nextLine(file); line && !opensStanza(*line); line = nextLine(file)) {
        const OptionRow* row = line->row();
        if (!row) return refuseLine(input, *line, rc::optionInvalid);
        if (prescan == PrescanOptions::skip) {
            if (!(row->sources & optionFrom::systemFile)) return refuseLine(input, *line, rc::optionInvalid);
            if (row->note == OptionNote::prescan) continue;
        }
        if (const Rc rc = processLine(input, *line); rc.failed()) return rc;
    }
    return rc::success;
}

}  // namespace

Rc optReadSystemFile(OptionInput& input, std::u16string_view name, PrescanOptions prescan) {
    clientOptions& options = input.options;
    const std::u16string path = name.empty() ? optSystemFilePath(options) : std::u16string(name);
    ConfigFile file;
    const Unlocked unlocked = name.empty() ? Unlocked::leave : Unlocked::readAnyway;
    if (const Rc rc = openOptionsFile(input, path, unlocked, file); rc.failed()) return rc;

    const Meanwhile system(input.from, optionFrom::systemFile);
    std::optional<FileLine> line = nextLine(file);
    if (const Rc rc = readGlobalPart(input, file, line); rc.failed()) return rc;
    if (line) chooseServers(options, serverOf(*line));
    for (; line; line = nextLine(file)) {
        if (!opensStanza(*line)) continue;
        const std::u16string server = serverOf(*line);
        if (!isServerName(server)) return refuseLine(input, *line, rc::optionInvalid);
        if (server == options.serverName) return readStanza(input, file, prescan);
    }
    input.error.option = options.serverName;
    input.error.rc = rc::stanzaMissing;
    return rc::stanzaMissing;
}

}  // namespace zar
