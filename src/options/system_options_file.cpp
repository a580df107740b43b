// "zar.sys": options for every server first, then one stanza for each server,
// begun by its SERVERNAME line.
#include <algorithm>
#include <vector>

#include "base/strings.h"
#include "base/words.h"
#include "options/file_lines.h"
#include "options/options_files.h"

namespace zar {
namespace {

using Lines = std::vector<FileLine>;

// What may stand before the first stanza.
bool isGlobal(OptionId id) {
    using enum OptionId;
    // Options that belong to one server are left out on purpose: a line that names one here gets
    // stanzaExpected, so people learn that it must stand below a SERVERNAME line.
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
    // Compares places in the enumeration, so the log options must stay together there, with
    // hsmLogEventFlags first and hsmLogSampleInterval last.
    return id >= OptionId::hsmLogEventFlags && id <= OptionId::hsmLogSampleInterval;
}

// Marks both ends of a stanza: the next line for which this holds is where the one before it
// stops. Lines without a known option are tested first, as they have no id.
bool opensStanza(const FileLine& line) {
    return line.option && line.option->id == OptionId::serverName;
}

// The first word of the value, in capitals. optReadSystemFile compares it exactly with
// options.serverName, so that name must be in capitals to be found.
std::u16string serverOf(const FileLine& line) {
    std::u16string_view value = line.value;
    std::u16string server(StrGetToken(value));
    StrUpr(server);
    return server;
}

bool isServerName(std::u16string_view name) {
    // 129 characters pass, 130 do not.
    return !name.empty() && name.size() <= 129;
}

Rc readGlobalPart(OptionInput& input, Lines::const_iterator begin, Lines::const_iterator end) {
    bool logOptions = false;
    for (auto line = begin; line != end; ++line) {
        if (!line->option) return refuseLine(input, *line, rc::optionInvalid);
        const OptionId id = line->option->id;
        if (!isGlobal(id) && !(logOptions && isHsmLogOption(id)))
            return refuseLine(input, *line, rc::stanzaExpected);
        // Counts only for lines below this one: a log option above HSMBACKENDMODE is still refused
        // with stanzaExpected.
        if (id == OptionId::hsmBackendMode && StriCmp(line->value, u"KRVFREE") == 0) logOptions = true;
        if (processLine(input, *line).failed()) return refuseLine(input, *line, rc::optionInvalid);
    }
    return rc::success;
}

// Fills only what is empty, and DEFAULTSERVER goes before the first stanza. With DEFAULTSERVER A
// and a first stanza B, both names become A; without DEFAULTSERVER both become B.
void chooseServers(clientOptions& options, std::u16string_view firstStanza) {
    if (options.serverName.empty()) options.serverName = options.defaultServer;
    if (options.migrateServer.empty()) options.migrateServer = options.defaultServer;
    if (options.migrateServer.empty()) options.migrateServer = firstStanza;
    if (options.serverName.empty()) options.serverName = firstStanza;
}

Rc readStanza(OptionInput& input, Lines::const_iterator begin, Lines::const_iterator end,
              PrescanOptions prescan) {
    for (auto line = begin; line != end; ++line) {
        const OptionRow* row = line->row();
        if (!row) return refuseLine(input, *line, rc::optionInvalid);
        // After a prescan the options marked for it have been read already, so they are passed
        // over, but only once they have proved to be allowed in this file.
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
    // All lines are kept, because the stanza can be chosen only after the global part has been
    // processed.
    Lines lines;
    while (const std::optional<FileLine> line = nextLine(file)) lines.push_back(*line);

    const OptionsFrom system(input, optionFrom::systemFile);
    const Lines::const_iterator end = lines.end();
    // Without any SERVERNAME line this is the end: the whole file is then read as global part, and
    // stanzaMissing follows.
    auto stanza = std::find_if(lines.cbegin(), end, opensStanza);
    if (const Rc rc = readGlobalPart(input, lines.begin(), stanza); rc.failed()) return rc;
    if (stanza != end) chooseServers(options, serverOf(*stanza));

    // The first stanza with the right name wins. A bad name in a stanza before it ends the search
    // with an error; names after it are not looked at.
    for (; stanza != end; stanza = std::find_if(stanza + 1, end, opensStanza)) {
        const std::u16string server = serverOf(*stanza);
        if (!isServerName(server)) return refuseLine(input, *stanza, rc::optionInvalid);
        if (server == options.serverName) break;
    }
    if (stanza == end) {
        input.error.option = options.serverName;
        input.error.rc = rc::stanzaMissing;
        return rc::stanzaMissing;
    }
    return readStanza(input, stanza + 1, std::find_if(stanza + 1, end, opensStanza), prescan);
}

}  // namespace zar
