/*
 * Decodes the option items that a server sends for a node, applies them to the local options, and
 * encodes such items for the server's side. Decoded items go to optApplyServerOptions, which first
 * drops the include-exclude entries of the server's earlier set, turns INCLEXCL items into the
 * statements they hold and hands each item on to optApplyServerOption. There checks on kind,
 * encryption, local precedence and program come before setFromServer stores the value, and their
 * order decides which return code and message an item gets. The source bits made up there go along
 * with the value, and later calls read them back from setBy and from the statements.
 */
#include "options/server_options.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/ebcdic.h"
#include "base/files/file_replacement.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/national_formats.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/files/default_names.h"
#include "options/files/option_lines.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_display.h"
#include "options/table/option_text.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// An item: its length with these five bytes, the option, whether it is forced, its value.
constexpr std::size_t headerSize = 5;
// Counted in encoded bytes, not in letters. With the header the largest item is 5 + 8560 = 8565
// bytes, which fits the 16-bit length field.
constexpr std::size_t longestValue = 8560;

// Rows with this callback keep an IeKind in reading.maximum, so the comparison is one of kinds:
// those behind krvVss in the enumeration do not count as statements here.
bool isInclExclStatement(const OptionRow& row) {
    return row.reading.callback == mxIECallBack &&
           row.reading.maximum <= static_cast<std::int64_t>(IeKind::krvVss);
}

// Several values of these options stand beside each other; none replaces another.
bool optIsStatementOption(const OptionRow& row) {
    using enum OptionId;
    // What is listed here passes optApplyServerOption even if its kind is not that of a server
    // option, and a local value does not keep it out.
    return row.id == domain || row.id == domainNas || row.id == quiet || row.id == verbose ||
           isInclExclStatement(row);
}

// INCLEXCL of a server holds a whole statement, "EXCLUDE.DIR c:\temp". False when it does not.
bool ConvertInclExcl(ServerOption& item) {
    // Items of other options pass through untouched. "EXCLUDE.DIR c:\temp" leaves with the id of
    // EXCLUDE.DIR and the value "c:\temp", as if the server had sent that statement directly.
    if (item.id != OptionId::inclExcl) return true;
    const SplitOptionLine line = optSplitLine(item.value);
    const OptionId id = optGetOptionIdByName(line.name);
    const OptionRow* row = id == OptionId::none ? nullptr : optGetOptionRow(id);
    // Fails for an unknown word, for the word of an option that is no include-exclude statement,
    // and for excludeSystemService by name. The caller then skips this item only.
    if (!row || !isInclExclStatement(*row) || id == OptionId::excludeSystemService) {
        ZAR_TRACE(TR_CONFIG, "Illegal syntax found in INCLEXCL option: %s\n", item.value);
        nlPrintf(26301, item.value);
        return false;
    }
    item.id = id;
    // The new string is complete before item.value is replaced, so line.value may well be a view
    // into that same string.
    item.value = std::u16string(line.value);
    return true;
}

// Then the server does not choose the keys either: it could read what they protect.
bool enciphersByItself(const clientOptions& options) {
    const auto statements = statementsOf(options);
    return std::ranges::any_of(statements->fileList, [](const ieEntry& entry) {
        // Only entries from elsewhere count. A server's own INCLUDE for encryption therefore does
        // not bar the key options of that server.
        return entry.kind == IeKind::encryption && entry.mode == IeMode::include && !mxIsOfServer(entry);
    });
}

bool isKeyOption(OptionId id) {
    using enum OptionId;
    // excludeEncryption is left out on purpose: optApplyServerOption stops a key option of the
    // server where the client enciphers by itself, but for excludeEncryption it only gives the
    // message and goes on.
    return id == encryptKey || id == encryptionType || id == enableClientEncryptKey;
}

// Beside commands: folders that are made and filled here, computers that get something from here, and
// machines that are started, replaced or ended.
bool actsHere(OptionId id) {
    using enum OptionId;
    // Matters only for a source with the unprovenServer bit; setFromServer then refuses these
    // without handing them to the option's own processing.
    constexpr OptionId acting[] = {subfileCachePath,
                                   stagingDirectory,
                                   vssAltStagingDir,
                                   diskCacheLocation,
                                   nrTablePath,
                                   dedupCachePath,
                                   vmBackDir,
                                   targetPath,
                                   datastore,
                                   vmTempDatastore,
                                   offloadNodeName,
                                   vmcHost,
                                   host,
                                   vmAutoStartVm,
                                   vmRestoreType,
                                   vmName};
    return std::ranges::find(acting, id) != std::end(acting);
}

// Whoever has prepared a disk would have backups on it that end well, and hold nothing, or what their owner
// keeps to himself. INCLUDE also names classes: it counts for what this machine does not leave out.
bool choosesWhat(const OptionRow& name) {
    using enum OptionId;
    constexpr OptionId onlyHow[] = {excludeCompression, excludeDedup, excludeEncryption, excludeSubfile};
    // Must come before the prefix test below, which would catch a name that begins with EXCLUDE
    // although it only governs how a file is stored.
    if (std::ranges::find(onlyHow, name.id) != std::end(onlyHow)) return false;
    constexpr OptionId choosing[] = {subdir, archSymlinkAsFile, includeAttributeSymlink,
                                     vmList, includeVmDisk,     vmEnableTemplateBackups};
    return name.name.starts_with(u"EXCLUDE") || name.name.starts_with(u"DOMAIN") ||
           std::ranges::find(choosing, name.id) != std::end(choosing);
}

// Both callers pass the value as maskSecret returned it, since it goes into the message and the
// trace.
Rc refuseEncryption(std::u16string_view name, std::u16string_view value) {
    nlPrintf(2227, name, value);
    ZAR_TRACE(TR_CONFIG, "Disable <%s %s> from server due to SRVOPTSETENCRYPTIONDISABLED\n", name, value);
    return rc::serverOptionRefused;
}

// Whether the value holds already, by the options of this machine.
bool isSoAnyway(const clientOptions& options, const ServerOption& item) {
    // No check for null: optApplyServerOption has already found a row for the same id before it
    // gets to setFromServer.
    const OptionRow& row = *optGetOptionRow(item.id);
    // Zero means that nobody has set the option. A value that merely equals the default is thus
    // not taken as the user's choice, and the refusal is still told.
    if (options.setBy[static_cast<std::size_t>(item.id)] == 0) return false;
    // The item is tried on a copy, so the caller's options keep their values whatever the trial
    // does.
    clientOptions would = options;
    // With its statements gone, the copy holds just what this one item adds, and that can be
    // looked up among the machine's own statements below.
    if (row.reading.callback == mxIECallBack) would.inclExcl.reset();
    OptionInput input(would);
    const Meanwhile anywhere(input.from, optionFrom::anywhere);
    input.anyProgram = true;
    if (optSetOption(input, item.id, item.value, OptionMode::store, optionSource::server).failed())
        return false;
    if (row.reading.callback != mxIECallBack)
        return optTypedValue(would, item.id) == optTypedValue(options, item.id);
    // A row of an include-exclude statement keeps its mode in reading.minimum and its kind in
    // reading.maximum, so the same two numbers select the statements to compare.
    const auto statements = [&](const clientOptions& in) {
        return mxTypedStatements(in, static_cast<IeMode>(row.reading.minimum),
                                 static_cast<IeKind>(row.reading.maximum));
    };
    const std::vector<std::string> own = statements(options);
    // Compared as text, in any order: each statement that the item yields must also stand among
    // the machine's own.
    return std::ranges::all_of(statements(would), [&](const std::string& statement) {
        return std::ranges::find(own, statement) != own.end();
    });
}

// Each command asks the server anew, and people need to hear it once a day.
bool isToldToday(const clientOptions& options, std::u16string_view line) {
    // The file starts with the day, followed by one line for each refusal told on that day. Asking
    // also records: a line that is not there yet is added before false is returned.
    const std::u16string file = optJoinPath(optGetConfigDir(options), u"machine\\refused-options");
    const dsDate now = dateGetCurrent();
    const std::string today = formatNarrow("%04d-%02d-%02d\n", now.year(), now.month, now.day);
    const std::string added = toUtf8(line) + " from " +
                              (options.commMethod == CommMethod::tsMem ? typedPathOf(options.storage)
                                                                       : toUtf8(options.tcpServerAddress)) +
                              '\n';
    std::string told;
    // A file that cannot be read, or is of another day, is started anew with today's line, so old
    // refusals are told once more.
    if (readWholeFile(typedPathOf(file), told) != 0 || !told.starts_with(today)) told = today;
    // The line break in front and the one at the end of added make this match whole lines only,
    // not the tail of a longer one. The day's line provides the first break.
    if (told.find('\n' + added) != told.npos) return true;
    (void)replaceFile(file, told + added);
    return false;
}

Rc setFromServer(OptionInput& input, const OptionRow& name, const ServerOption& item, OptionMode mode,
                 std::uint16_t source) {
    const Meanwhile anywhere(input.from, optionFrom::anywhere);
    const Meanwhile anyProgram(input.anyProgram, true);
    const bool isDisk =
        input.options.commMethod == CommMethod::tsMem;  // a server has its own folder left out
    // An unproven server is refused here before the value is even read. Otherwise the option's own
    // processing decides, and it may answer with the same code.
    const Rc rc = (source & unprovenServer) && (actsHere(item.id) || (isDisk && choosesWhat(name)))
                      ? rc::serverOptionRefused
                      : optProcessOptionLine(input, name, item.value, 0, mode, source);
    if (rc == rc::serverOptionRefused) {
        const std::u16string_view shown = maskSecret(item.id, item.value);
        // The order matters: isToldToday writes its line, so a value that holds anyway must be
        // ruled out first or it would be recorded without having been told.
        if (!isSoAnyway(input.options, item) &&
            !isToldToday(input.options, std::u16string(name.name).append(u" ").append(shown)))
            nlPrintf(24491, name.name, shown, name.name, shown);
    } else if (rc.failed()) {
        nlPrintf(2038, std::u16string(name.name) + u' ' + std::u16string(maskSecret(item.id, item.value)));
        mxTellOfPattern(rc);
    }
    return rc;
}

}  // namespace

// An item's length includes its header: a value of three bytes comes as length 8, the id, the
// force byte and the three bytes. Items are appended, so that several responses can fill one list.
Rc optGetSenItems(std::uint8_t charSet, ByteView optData, std::vector<ServerOption>& items) {
    ByteReader reader(optData);
    while (reader.left() > 0) {
        const std::size_t length = reader.u16();
        ServerOption item;
        item.id = static_cast<OptionId>(reader.u16());
        item.force = reader.u8() != 0;
        // A length below 5 would wrap around in the subtraction that follows. The reader is marked
        // as failed first, and the check after take() discards whatever was read.
        if (length < headerSize) reader.fail();
        const ByteView value = reader.take(length - headerSize);
        if (!reader.ok()) return rc::outOfSequence;
        // The value has been taken from the reader by now, so the next round starts at the next
        // item.
        if (value.size() > longestValue) continue;
        std::string bytes(value.begin(), value.end());
        cvtEbcdicToAscii(charSet, {reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()});
        item.value = toUtf16(bytes);
        items.push_back(std::move(item));
    }
    return rc::success;
}

bool optPutSenItem(ByteWriter& optData, const ServerOption& item) {
    const std::string value = toUtf8(item.value);
    // Measured after the conversion, as a letter can take several bytes in UTF-8. Nothing has been
    // written yet when this returns false.
    if (value.size() > longestValue) return false;
    optData.u16(static_cast<std::uint16_t>(headerSize + value.size()));
    optData.u16(static_cast<std::uint16_t>(item.id));
    optData.u8(item.force);
    optData.put({reinterpret_cast<const std::uint8_t*>(value.data()), value.size()});
    return optData.ok();
}

void optApplyServerOptions(clientOptions& options, std::span<const ServerOption> items,
                           ServerCommands commands) {
    OptionInput input(options);
    input.origin = StatementOrigin::server;
    constexpr std::uint16_t servers = optionSource::server | optionSource::serverForced;
    // Has to happen before the loop, or the new statements would go with the old ones. Both source
    // bits are named, so forced and unforced entries are removed alike.
    if (options.inclExcl) mxRemoveEntriesBySource(editStatements(input), servers);
    // A copy for each round, because ConvertInclExcl rewrites the id and the value.
    for (ServerOption item : items) {
        if (!ConvertInclExcl(item)) continue;
        const Rc rc = optApplyServerOption(input, item, commands);
        ZAR_TRACE(TR_CONFIG, "apply server option: rc(%d) item(%d) string(%s) force(%d)\n", rc,
                  static_cast<int>(item.id), maskSecret(item.id, item.value), item.force);
    }
    if (options.appType != ProgramType::api) mxTellOfRepetitions(*statementsOf(options), servers);
}

Rc optApplyServerOption(OptionInput& input, const ServerOption& item, ServerCommands commands) {
    clientOptions& options = input.options;
    std::uint16_t source = item.force ? optionSource::serverForced : optionSource::server;
    if (commands == ServerCommands::refused) source |= unprovenServer;
    // Two entries for one id: name supplies the word for messages and the kind, row tells how the
    // value is read, where it is stored and which programs it is for.
    const OptionRow* name = optNameEntryOfId(item.id);
    const OptionRow* row = name ? optGetOptionRow(item.id) : nullptr;
    if (!row) return rc::optionInvalid;
    const std::u16string_view shown = maskSecret(item.id, item.value);
    if (name->kind == OptionRow::Kind::formerly) {
        nlPrintf(1832, name->name);
        return rc::success;
    }
    // Its commands are checked all the same.
    const bool isRefused = row->reading.callback == optScheduleCmdCallback &&
                           optGetOptionRow(OptionId::srvPrePostSchedDisabled)->field->number(options) != 0;
    const OptionMode mode = isRefused ? OptionMode::check : OptionMode::store;
    if (name->kind != OptionRow::Kind::server && !optIsStatementOption(*row)) {
        ZAR_TRACE(TR_CONFIG, "Not accepting <%s %s> from server\n", name->name, shown);
        return rc::serverOptionRefused;
    }
    // Comes before the general encryption switch, so message 24492 is given even where that switch
    // refuses the item afterwards.
    if ((isKeyOption(item.id) || item.id == OptionId::excludeEncryption) && enciphersByItself(options)) {
        nlPrintf(24492, name->name, shown);
        if (isKeyOption(item.id)) return rc::serverOptionRefused;
    }
    const bool ownEncryption = options.srvOptSetEncryptionDisabled;
    const bool isEncryption =
        item.id == OptionId::includeEncryption || item.id == OptionId::excludeEncryption;
    if (ownEncryption && isEncryption) return refuseEncryption(name->name, shown);

    constexpr std::uint16_t local = optionSource::file | optionSource::application | optionSource::editor;
    const std::uint16_t setBy = options.setBy[static_cast<std::size_t>(item.id)];
    // An unforced item yields to a value from the option file, the application or the editor. A
    // forced one goes on, and so do statements, which are added to the others.
    if (!item.force && !optIsStatementOption(*row) && setBy & local) return rc::localValueWins;

    const std::uint16_t program = applicationMask(options.appType);
    // 0xFFFF stands for no restriction. An option for other programs counts as success, so nothing
    // is reported for it.
    if (row->applications != 0xFFFF && !(row->applications & program)) return rc::success;

    // Kept because setFromServer overwrites it. Whether the server asks for a generated key is
    // known only once the value has been read; in that case the old setting is put back.
    const EncryptKey encryptKey = options.encryptKey;
    const Rc rc = setFromServer(input, *name, item, mode, source);
    if (ownEncryption && item.id == OptionId::encryptKey && options.encryptKey == EncryptKey::generate) {
        options.encryptKey = encryptKey;
        return refuseEncryption(name->name, shown);
    }
    return rc;
}

void optLimitTxnBytes(clientOptions& options) {
    // The limit itself is still allowed: 2147483648 stays as it is, while 3221225472 is reported
    // and cut down to it.
    constexpr std::uint64_t most = 2147483648;
    if (options.txnByteLimit <= most) return;
    nlPrintf(1998, formatText(u"%llu", options.txnByteLimit), formatText(u"%llu", most));
    options.txnByteLimit = most;
    options.txnByteLimitUnit = OptionUnit::kilobytes;
}

// --- A session that acts for another node ---

Options ouCloneOptions(const OptionSet& options) {
    return options.read();
}

void ouResetOptions(OptionSet& options, const Options& saved) {
    if (!saved) return;
    // The formats are also set outside the option set, so publishing the saved version alone would
    // leave the other node's formats in force.
    nlSetDateFormat(static_cast<std::uint32_t>(saved->dateFormat));
    nlSetTimeFormat(static_cast<std::uint32_t>(saved->timeFormat));
    nlSetNumberFormat(static_cast<std::uint32_t>(saved->numberFormat));
    options.publish(*saved);
}

}  // namespace zar
