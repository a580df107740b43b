// "zar.sys", and lists of lines like it: options for every server first, then one stanza for each server,
// begun by its SERVERNAME line.
#include <algorithm>
#include <concepts>
#include <span>
#include <utility>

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

// What may stand before the first stanza. The first ones may do so in a list of lines, too.
constexpr std::size_t globalInLists = 20;
// The order matters: the first 20 entries, up to afmSkipUncachedFiles, are the ones allowed in a
// list of lines as well. An option put in among them moves that border.
constexpr OptionId global[] = {
    OptionId::defaultServer,         OptionId::migrateServer,        OptionId::checkThresholds,
    OptionId::reconcileInterval,     OptionId::candidatesInterval,   OptionId::maxThresholdProc,
    OptionId::maxReconcileProc,      OptionId::minRecallDaemons,     OptionId::maxRecallDaemons,
    OptionId::migFileExpiration,     OptionId::minMigFileSize,       OptionId::maxMigrators,
    OptionId::maxCandProcs,          OptionId::overlapRecall,        OptionId::checkForOrphans,
    OptionId::hsmDistributedRecall,  OptionId::kernelMessages,       OptionId::hsmMaxRecallTapeDrives,
    OptionId::hsmMigZeroBlockFiles,  OptionId::afmSkipUncachedFiles, OptionId::replTcpServerAddress,
    OptionId::replTcpPort,           OptionId::replServerName,       OptionId::replServerGuid,
    OptionId::hsmBackendMode,        OptionId::replSslPort,          OptionId::hsmExclusiveBreakTime,
    OptionId::hsmExclusiveWriteSize,
};

// With this back end there is no stanza to hold the log's options.
bool isHsmLogOption(OptionId id) {
    // Relies on the log options standing next to each other in OptionId.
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
template <class Lines>
Rc readGlobalPart(OptionInput& input, Lines& lines, std::optional<FileLine>& line) {
    constexpr bool isFile = std::same_as<Lines, ConfigFile>;
    constexpr std::span<const OptionId> allowed(global, isFile ? std::size(global) : globalInLists);
    bool logOptions = false;
    // Stops without passing the SERVERNAME line, as findStanza has to look at it first.
    for (; line && !opensStanza(*line); line = nextLine(lines)) {
        if (!line->option) return refuseLine(input, *line, isFile ? rc::optionInvalid : rc::stanzaExpected);
        const OptionId id = line->option->id;
        if (std::ranges::find(allowed, id) == allowed.end() && !(logOptions && isHsmLogOption(id)))
            return refuseLine(input, *line, rc::stanzaExpected);
        // Set after the check above, so the log options are allowed from the next line on. A list
        // of lines never sets it, as its shorter table doesn't hold hsmBackendMode.
        if (id == OptionId::hsmBackendMode && StriCmp(line->value, u"KRVFREE") == 0) logOptions = true;
        if (processLine(input, *line).failed()) return refuseLine(input, *line, rc::optionInvalid);
    }
    return rc::success;
}

// Quotes don't count in lists of lines.
std::u16string withSingleBlanks(std::u16string_view value) {
    std::u16string out;
    for (const char16_t unit : value)
        if (!optIsBlank(unit))
            out += unit;
        else if (!out.ends_with(u' '))
            out += u' ';
    return out;
}

// The server given by the caller wins, then DEFAULTSERVER, then the first stanza. The migrate
// server is chosen by itself: with FOUR given, DEFAULTSERVER TWO and a first stanza ONE,
// serverName stays FOUR and an unset migrate server becomes TWO. The global part has to be read
// before this, or DEFAULTSERVER would not count.
void chooseServers(clientOptions& options, std::u16string_view firstStanza) {
    if (options.serverName.empty()) options.serverName = options.defaultServer;
    if (options.serverName.empty()) options.serverName = firstStanza;
    const OptionField& migrateServer = *optGetOptionRow(OptionId::migrateServer)->field;
    if (migrateServer.text(options).empty())
        migrateServer.setText(options, options.defaultServer.empty() ? firstStanza : options.defaultServer);
}

// Leaves the stanza of SERVERNAME to be read next.
Rc findStanza(OptionInput& input, auto& lines, std::optional<FileLine> line) {
    if (line) chooseServers(input.options, serverOf(*line));
    // Lines of other stanzas are passed over unchecked, but a SERVERNAME on the way with no name
    // or one of more than 129 characters ends the search.
    for (; line; line = nextLine(lines)) {
        if (!opensStanza(*line)) continue;
        const std::u16string server = serverOf(*line);
        if (!isServerName(server)) return refuseLine(input, *line, rc::optionInvalid);
        // The next line taken from `lines` is now the stanza's first.
        if (server == input.options.serverName) return rc::success;
    }
    // Reached at the end of the input, also when there was no stanza at all. No line is at fault,
    // so the server's name is told.
    input.error.option = input.options.serverName;
    input.error.rc = rc::stanzaMissing;
    return rc::stanzaMissing;
}

// A stanza ends at the next SERVERNAME or at the end of the file; a second stanza for the same
// server isn't read.
Rc readStanza(OptionInput& input, ConfigFile& file, PrescanOptions prescan) {
    for (auto line = nextLine(file); line && !opensStanza(*line); line = nextLine(file)) {
        const OptionRow* row = line->row();
        if (!row) return refuseLine(input, *line, rc::optionInvalid);
        // When the prescan's options are to be skipped, they are still checked first for being
        // allowed in a system file.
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

    // From here on the callbacks see the system file as the origin of a line; optNodeNameCallback
    // decides by it.
    const Meanwhile system(input.from, optionFrom::systemFile);
    std::optional<FileLine> line = nextLine(file);
    if (const Rc rc = readGlobalPart(input, file, line); rc.failed()) return rc;
    if (const Rc rc = findStanza(input, file, std::move(line)); rc.failed()) return rc;
    return readStanza(input, file, prescan);
}

Rc optReadOptionLines(OptionInput& input, OptionLines& lines, KeepSource keepSource, Stanzas stanzas) {
    // The order of the two guards matters: without stanzas the second one takes over the value
    // that the first has just set.
    const Meanwhile counted(input.from, keepSource == KeepSource::yes ? input.from : optionFrom::userFile);
    const bool hasStanzas = stanzas == Stanzas::chosen;
    const Meanwhile from(input.from, hasStanzas ? optionFrom::systemFile : input.from);
    std::optional<FileLine> line;
    if (hasStanzas) {
        line = nextLine(lines);
        if (const Rc rc = readGlobalPart(input, lines, line); rc.failed()) return rc;
        if (const Rc rc = findStanza(input, lines, std::move(line)); rc.failed()) return rc;
    }
    // A bad line ends the call but has been taken already, so for a list without stanzas another
    // call with the same `lines` goes on behind it.
    while ((line = nextLine(lines)) && !(hasStanzas && opensStanza(*line))) {
        const Rc rc = line->option ? processLine(input, *line, withSingleBlanks(line->value))
                                   : refuseLine(input, *line, rc::optionInvalid);
        if (rc.failed()) return rc;
    }
    return rc::success;
}

}  // namespace zar
