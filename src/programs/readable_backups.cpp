/*
 * Tells people which of their backups stay readable although they have lines with ENCRYPT. Before
 * a run, tellOfReadableBackups puts the present lines into a text and compares it with the one in
 * a file under the home directory; if they differ it explains the consequences and returns the new
 * text. The caller hands that text to tellOfReadableFiles after the run, which stores it if
 * somebody is watching, and then checks whether the lines really fit the operands. A run that
 * nobody watches leaves the file alone, so the same news comes again until it has been seen.
 */
#include "programs/readable_backups.h"

#include <algorithm>
#include <string_view>

#include "base/files/file_replacement.h"
#include "base/messages/global_rc.h"
#include "base/text/format.h"
#include "filespace/server_corr_table.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "programs/backed_up_folders.h"
#include "programs/console.h"
#include "programs/run_output.h"
#include "reduction/sealing/sealed_note.h"
#include "session/conversation/stores_of_home.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "vss/component_record.h"

namespace zar {
namespace {

// One that is named, and holds what no line with ENCRYPT fits; else empty. Names at two depths stand for all.
std::string readablePart(const clientOptions& options, const std::vector<std::u16string>& operands) {
    // Without any include or exclude list nothing is enciphered. A name counts only if the
    // encryption lines decide for include; no match is the same as an exclude here.
    const auto isEnciphered = [&](const std::u16string& name) {
        return options.inclExcl &&
               mxMatchOptionList(*options.inclExcl, name, IeKind::encryption, matchCase()) == IeMode::include;
    };
    for (const std::u16string& operand : operands) {
        // Trailing backslashes go, so that "\data\" and "\data" both become "\data" and the test
        // names below get exactly one separator.
        const std::u16string name = operand.substr(0, operand.find_last_not_of(u'\\') + 1);
        const DWORD attributes = GetFileAttributesW(name.c_str());
        if (attributes == INVALID_FILE_ATTRIBUTES) continue;  // or a pattern
        const bool isFolder = attributes & FILE_ATTRIBUTE_DIRECTORY;
        // A folder is probed with invented names, one directly in it and one a level deeper. A
        // line for "\data\*" fits "\data\x" but not "\data\x\x", so "\data" is reported as partly
        // readable; one that reaches all depths fits both. The names need not exist, as only the
        // patterns are asked.
        const bool isWhole =
            isFolder ? isEnciphered(name + u"\\x") && isEnciphered(name + u"\\x\\x") : isEnciphered(name);
        if (!isWhole) return typedPathOf(name);
    }
    return {};
}

// New files don't replace these.
std::string readableWholesText(SessionObject& session, const ServerCorrTable& table) {
    // Images and databases share this sentence; only the subject and the object of the delete
    // command differ.
    const auto say = [](std::string_view what, std::string_view command) {
        return formatNarrow(
            " %s stay readable until each has a new backup, and 'zarc delete %s -deltype=inactive' "
            "removes the earlier ones.",
            what, command);
    };
    bool hasDatabases = false, hasState = false;
    // Each entry of type VSS sets one of the two flags. If the question whether it is a system
    // state fails, it counts as a database. isState starts as false for each entry, so nothing
    // carries over from the one before.
    for (const ServerCorrEntryPtr& each : table.ctGetItems())
        if (bool isState = false; each->fsType == u"VSS")
            (vssIsSystemStateFS(each->fsName, isState).ok() && isState ? hasState : hasDatabases) = true;
    // The caller has filled the table and holds the session's lock. Parts that don't apply add
    // nothing, so the result may be empty.
    return (hasImages(session, table) ? say("Images of volumes", "image VOLUME") : "") +
           (hasState ? " System states stay readable, too: 'zarc query filespace' names them, 'zarc delete "
                       "filespace' removes them all, and 'zarc backup systemstate' saves a new one."
                     : "") +
           (hasDatabases ? say("Databases saved by 'backup writer'", "writerbackup WRITER") : "");
}

constexpr std::string_view lineForAll =
    " This line in zar.opt has all files: INCLUDE.ENCRYPT /.../*\n"
    "Then 'zarc incremental FOLDER -absolute' sends them again, enciphered.";

// What somebody has seen last of what his lines with ENCRYPT do.
std::string fileOfSeenLines() {
    return homeDirectory() + "/machine/enciphers";
}

}  // namespace

std::string tellOfReadableBackups(Console& console, SessionObject& session) {
    const bool isWatched = wantedDetail() != Detail::quiet;
    const Options options = optGetCurrentOptions();
    // setBy is a set of bits. Only a value from the options file or the application counts as
    // chosen by somebody, so other sources don't lead to the warning about ENCRYPTIONTYPE and
    // ENCRYPTKEY.
    const auto isSet = [&](OptionId id) {
        const std::uint16_t setBy = options->setBy[static_cast<std::size_t>(id)];
        return (setBy & (optionSource::file | optionSource::application)) != 0;
    };
    constexpr std::string_view no = "no", how = "how";
    // This becomes one of three things: the typed lines, each with a line break; "how", if only
    // the manner of enciphering is set; or "no". One typed line with ENCRYPTKEY GENERATE gives two
    // lines, so a change of either makes the text differ from the stored one.
    std::string now;
    for (const std::string& line : mxTypedStatements(*options, IeMode::include, IeKind::encryption))
        now += line + '\n';
    const bool enciphers = !now.empty();
    if (!enciphers) now = isSet(OptionId::encryptionType) || isSet(OptionId::encryptKey) ? how : no;
    const bool leavesKeys = enciphers && options->encryptKey == EncryptKey::generate;
    if (leavesKeys) now += "ENCRYPTKEY GENERATE\n";
    const std::string before = textOf(fileOfSeenLines());
    // Empty tells the caller that there is nothing new, and later keeps tellOfReadableFiles from
    // writing the file.
    if (before == now) return {};
    // The long explanation is for the step from no enciphering to some. Going from one set of
    // lines to another returns the new text, but doesn't repeat this.
    if (isWatched && enciphers && (before.empty() || before == no || before == how)) {
        // The table needs the session to itself while it is fetched. If that fails, hasEarlier
        // stays false and the text about earlier backups is left out.
        ServerCorrTable table;
        const SessionLock lock(session);
        // What another home has enciphered is not readable.
        const bool hasEarlier =
            table.ctGetTable(session).ok() &&
            std::ranges::any_of(table.ctGetItems(), [](const auto& each) { return !hasNote(each->fsInfo); });
        console.say(
            std::string(
                "INCLUDE.ENCRYPT enciphers what files hold, not their names, dates and sizes, and takes "
                "more room.") +
            (hasEarlier ? " What is there already stays readable until 'zarc incremental FOLDER -absolute' "
                          "sends it again, and then as an older version until 'zarc delete backup FOLDER "
                          "-deltype=inactive -subdir=yes' removes that." +
                              readableWholesText(session, table)
                        : ""));
    }
    // Not bound to that first step: it is told whenever the text has changed and the keys are
    // generated.
    if (isWatched && leavesKeys)
        console.say(
            "ENCRYPTKEY GENERATE leaves the keys with the backups: whoever has the disk that they lie on can "
            "read all of them. Without that line this computer asks for a key, and keeps it.");
    if (now == how) {
        const std::string text =
            "Nothing is enciphered: ENCRYPTIONTYPE and ENCRYPTKEY only say how." + std::string(lineForAll);
        // Without a watcher it is a warning, and as such runs don't update the file, it returns
        // with each of them.
        isWatched ? console.say(text) : console.warn(text);
    }
    return now;
}

void tellOfReadableFiles(Console& console, SessionObject& session,
                         const std::vector<std::u16string>& operands, const std::string& newLines) {
    const Options options = optGetCurrentOptions();
    const GlobalRC* const told = globalRC();
    // Returning before the file is written also keeps the news unseen, so the next run tells it
    // again.
    if (told && told->getMax() >= 12) return;  // nothing may have been stored
    const bool isWatched = wantedDetail() != Detail::quiet;
    // Stored before the checks below, so that it counts as seen even if they find nothing to say.
    // If writing fails, the only effect is that it is told again.
    if (isWatched && !newLines.empty()) (void)replaceFile(windowsPathOf(fileOfSeenLines()), newLines);
    const bool enciphers = !mxTypedStatements(*options, IeMode::include, IeKind::encryption).empty();
    const std::string part = enciphers ? readablePart(*options, operands) : "";
    // Empty either because no line enciphers or because each operand that exists is covered.
    if (part.empty()) return;
    // In the older form, and with keys that the server keeps, nothing tells what is enciphered.
    const bool isUnknown = options->setBy[static_cast<std::size_t>(OptionId::encryptionType)] != 0 ||
                           options->encryptKey == EncryptKey::generate;
    ServerCorrTable table;
    const SessionLock lock(session);
    const auto hasEnciphered = [](const auto& each) { return hasNote(each->fsInfo); };
    // This stands before the test of newLines, so it comes after every run that leaves no file
    // space with a note, seen or not. If the table can't be fetched, the milder text below is
    // used.
    if (!isUnknown && table.ctGetTable(session).ok() &&
        std::ranges::none_of(table.ctGetItems(), hasEnciphered))
        return console.warn("Nothing is enciphered: no file fits your lines with ENCRYPT." +
                            std::string(lineForAll));
    // Lines that fit only a part may be intended, so this is told just while they are new.
    if (newLines.empty()) return;
    const std::string text = "Not all of " + part +
                             " is enciphered: your lines with ENCRYPT don't fit the rest." +
                             std::string(lineForAll);
    isWatched ? console.say(text) : console.warn(text);
}

}  // namespace zar
