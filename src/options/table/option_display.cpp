/*
 * Turns options into text, for people who read a trace or the screen and for options files.
 * optShownValue makes the readable form and optTypedValue the form that can be typed in again; the
 * second falls back on the first where both agree. optShowOptions walks through the sections below
 * and writes them to the trace by way of Display, which decides how a line looks. The domain lists
 * have two printers of their own, one for the trace and one for the screen, which share
 * forEachDomainLine.
 */
#include "options/table/option_display.h"

#include <array>
#include <span>

#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/text/display_numbers.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/statements/domain_names.h"
#include "options/table/option_callbacks.h"
#include "platform/names/path_map.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

using enum OptionId;

// Stands for an empty list, so that a line never ends after its label.
constexpr std::u16string_view notSpecified = u"not specified";

// --- The sections: options in the order of their lines ---

// clang-format off
constexpr OptionId tcpipOptions[] = {
    tcpServerAddress, tcpPort, tcpAdminPort, tcpBuffSize, tcpWindowSize, tcpClientAddress, tcpClientPort,
    tcpDebug, tcpNoDelay, ssl, sslDisableLegacyTls,
};
constexpr OptionId scheduleOptions[] = {
    offloadNodeName, postNScheduleCmd, postScheduleCmd, preNScheduleCmd, preScheduleCmd, querySchedPeriod,
    method, retryPeriod, schedMode, schedLogName, schedLogRetention, schedLogMax, schedCmdDisabled,
    schedCmdException, srvOptSetEncryptionDisabled, srvPrePostSchedDisabled, schedRestRetrDisabled,
};
// Shown in exactly this order. An id added here needs a name entry in the option table, since
// Display reads that entry without a test.
constexpr OptionId backupOptions[] = {
    activateKey, afsBackupMntPnt, archMc, archSymlinkAsFile, asNodeName, auditLogging, auditLogName,
    autoFsRename, backupRegistry, caseSensitiveAware, changingRetries, clientView, clusterDisksOnly,
    clusterNode, collocateByFilespec, compressAlways, compression, subfileBackup, subfileCachePath,
    subfileCacheSize, commRestartDuration, commRestartInterval, dateFormat, efsDecrypt, dfsBackupMntPnt,
    dirMc, diskBuffSize, diskCacheLocation, deduplication, enableDedupCache, dedupCachePath, dedupCacheSize,
    editor, enableArchiveRetentionProtection, enable8dot3NameSupport, encryptKey, encryptionType,
    errorLogMax, errorLogName, errorLogRetention, eventLogging, followSymbolic, frsPrimaryRestore, groups,
    guiTreeviewAfterBackup, hsmReparseTag, incrThreshold, language, largeCommBuffers, makeSparseFile,
    maxCmdRetries, mbObjRefreshThresh, mbPctRefreshThresh, memoryEfficientBackup, nasNodeName, nfsTimeout,
    nodeName, numberFormat, optionFormat, passwordAccess, quotesAreLiteral, replace, resetArchiveAttribute,
    resourceUtilization, schedLogMax, scrollLines, scrollPrompt, serverName, sessionInitiation, skipAcl,
    skipAclUpdateCheck, skipNtPermissions, skipNtSecurityCrc, subdir, timeFormat, tapePrompt, traceMax,
    traceSegSize, txnByteLimit,
};
// Apart from backupOptions because optShowOptions puts the line for the unit of the transaction
// limit between the two.
constexpr OptionId moreBackupOptions[] = {useDirectory, users, verbose, vssAltStagingDir, wildcardsAreLiteral};
constexpr OptionId spaceManagementOptions[] = {
    checkForOrphans, checkThresholds, defaultServer, errorProg, failoverDisabled, kernelMessages,
    maxRecallDaemons, maxReconcileProc, maxThresholdProc, minRecallDaemons, migFileExpiration, migrateServer,
    minMigFileSize, maxMigrators, maxCandProcs, overlapRecall, reconcileInterval, candidatesInterval,
    restoreMigState, skipMigrated, hsmDistributedRecall, afmSkipUncachedFiles, hsmMigZeroBlockFiles,
    hsmMaxRecallTapeDrives,
};
constexpr OptionId webOptions[] = {httpPort, webPorts, managedServices, tcpCadAddress, preserveLastAccessDate};
constexpr OptionId snapshotOptions[] = {
    snapshotPolicy, preSnapshotCmd, postSnapshotCmd, snapshotCacheSize, snapshotCacheLocation,
    snapshotFsIdleRetries, snapshotFsIdleWait,
};
// clang-format on

std::u16string_view unitName(OptionUnit unit) {
    constexpr std::pair<OptionUnit, std::u16string_view> names[] = {
        {OptionUnit::kilobytes, u"KB"}, {OptionUnit::megabytes, u"MB"},    {OptionUnit::gigabytes, u"GB"},
        {OptionUnit::seconds, u"sec"},  {OptionUnit::milliseconds, u"ms"},
    };
    // A unit that is not in the list shows as question marks instead of failing.
    return valueIn(names, unit, u"??");
}

// Compares the whole value, not single bits: an option that was set from two sources matches no
// entry and shows as "Multi". The labels are all padded to seven characters, which keeps the
// columns behind them straight.
std::string_view sourceLabel(std::uint16_t setBy) {
    constexpr std::pair<std::uint16_t, std::string_view> names[] = {
        {0, "Default"},
        {optionSource::file, "File   "},
        {optionSource::server, "Server "},
        {optionSource::serverForced, "SrvFrce"},
        {optionSource::application, "Appl   "},
        {optionSource::editor, "Editor "},
        {optionSource::userUpdate, "Upd Usr"},
        {optionSource::systemUpdate, "Upd Sys"},
    };
    return valueIn(names, setBy, "Multi  ");
}

// For reading only: the separators would spoil a value that is typed into an options file.
// plainNumber is for that.
std::u16string number(std::int64_t value) {
    return utInsertSeparators(std::to_string(value));
}
std::u16string plainNumber(std::int64_t value) {
    return toUtf16(std::to_string(value));
}
std::u16string_view yesNo(bool value) {
    return value ? u"Yes" : u"No";
}

// Writes the lines of one trace listing. It keeps a reference to the options, so they must outlive
// it, and remembers whether a heading has been written.
class Display {
public:
    // With origin, each option's line also tells who set it and whether a server may override it.
    Display(const clientOptions& options, bool withOrigin) : options_(options), withOrigin_(withOrigin) {}

    void heading(MessageNumber message) {
        // An empty line parts the sections, but not before the first one, and not at all in the
        // listing with origins.
        if (!withOrigin_ && !first_) traceLine("\n");
        first_ = false;
        traceLine(formatNarrow("%s\n", nlMsgTextW(message)));
    }

    // Uses the readable form, so numbers have separators and keywords appear by name.
    void option(OptionId id) { line(id, optShownValue(options_, id)); }
    void options(std::span<const OptionId> ids) {
        for (const OptionId id : ids) option(id);
    }

    // A value that no option of its own holds.
    void value(std::string_view label, std::u16string_view shown) {
        traceLine(formatNarrow("%21s %s\n", label, shown));
    }

private:
    void line(OptionId id, std::u16string_view shown) {
        // Not tested for null, so every id that reaches this point must have a name entry.
        const OptionRow* entry = optNameEntryOfId(id);
        std::u16string name(entry->name);
        StrLwrAscii(name);
        if (!withOrigin_) {
            traceLine(formatNarrow("%21s %s\n", name, shown));
            return;
        }
        // setBy has one place for each option, found by the number of its id. Zero there means
        // that nothing has set the option.
        const std::uint16_t setBy = options_.setBy[static_cast<std::size_t>(id)];
        // Only rows of the kind local are closed to the server.
        const char overridable = entry->kind == OptionRow::Kind::local ? 'N' : 'Y';
        traceLine(formatNarrow("SrvCanOvrRde(%c) Src(0x%02x=%s) %21s %s\n", overridable, setBy,
                               sourceLabel(setBy), name, shown));
    }

    const clientOptions& options_;
    bool withOrigin_;
    bool first_ = true;
};

// The method decides which details follow. For one that is not tested here, the line with its name
// is the whole section.
void showCommunication(Display& display, CommMethod method) {
    display.heading(9622);
    display.option(commMethod);
    if (method == CommMethod::tcpip || method == CommMethod::v6Tcpip) display.options(tcpipOptions);
    if (method == CommMethod::namedPipes) display.option(namedPipeName);
    if (method == CommMethod::sharedMem) {
        display.option(shmPort);
        display.option(shmQueueName);
    }
}

void showLanFree(Display& display, const clientOptions& options) {
    display.heading(11440);
    display.option(enableLanFree);
    display.option(lanFreeTcpServerAddress);
    // The switch and the address are shown even when LAN-free is off; the details below mean
    // something only when it is on.
    if (!options.enableLanFree) return;
    display.option(lanFreeCommMethod);
    if (options.lanFreeCommMethod == CommMethod::tcpip) {
        display.option(lanFreeTcpPort);
        display.option(lanFreeSsl);
    }
    if (options.lanFreeCommMethod == CommMethod::sharedMem) display.option(lanFreeShmPort);
}

// What other computers may not do with this one.
void showAccess(Display& display, const clientOptions& options) {
    // The place in this list is the number of the bit. A value of 5 has bits 0 and 2 set and so
    // gives ACCESS and POLICY.
    constexpr std::string_view rights[] = {"ACCESS", "OWNER", "POLICY", "SYSTEM"};
    const std::int64_t bits = optGetOptionRow(revokeRemoteAccess)->field->number(options);
    for (std::size_t i = 0; i < std::size(rights); ++i)
        if (bits >> i & 1) display.value("access auth", toUtf16(rights[i]));
    // Looks at the same four bits as the loop, so higher bits alone still give NONE.
    if ((bits & 0xF) == 0) traceLine("   NONE\n");
}

void showSnapshots(Display& display, const clientOptions& options) {
    display.heading(11442);
    display.options(snapshotOptions);
    // The option's own line shows only the wait itself; its minimum, the units and whether a
    // minimum was given are parts of the same record and need lines of their own.
    const SnapshotFsIdleWait& idle = options.snapshotFsIdleWait;
    display.value("SNAPSHOTFSIDLEWAITMIN", number(idle.minimum));
    display.value("fsIdleWaitUnit", unitName(idle.unit));
    display.value("fsIdleWaitMinUnit", unitName(idle.minimumUnit));
    display.value("bSetfsIdleWaitMin", yesNo(idle.minimumGiven));
    display.option(srvPrePostSnapDisabled);
    display.option(imageGapSize);
    display.value("imageGapSizeUnit", unitName(options.imageGapSizeUnit));
    display.value("bSetImageGapSize", yesNo(options.imageGapSizeGiven));
    display.value("srvPrePostSnapDisabled", yesNo(options.srvPrePostSnapDisabled));
}

// Keyword bits and the words for them. The order here is the order in every listing and in the
// typed DOMAIN value.
constexpr struct {
    std::uint32_t bit;
    std::string_view name;
} domainKeywords[] = {
    {domainKeyword::allLocal, "ALL-LOCAL"},        {domainKeyword::allNfs, "ALL-NFS"},
    {domainKeyword::allAutoNfs, "ALL-AUTO-NFS"},   {domainKeyword::allLofs, "ALL-LOFS"},
    {domainKeyword::allAutoLofs, "ALL-AUTO-LOFS"}, {domainKeyword::allNas, "ALL-NAS"},
};

// Calls show(label, value) for each line of the domain lists.
void forEachDomainLine(std::string_view label, const NameList& names, auto show) {
    // An empty list still gives one line, so the reader sees that it was looked at.
    if (names.empty()) show(label, notSpecified);
    for (const std::u16string& name : names) show(label, std::u16string_view(name));
}

// With quotes where readers need them; there are two kinds.
std::u16string asOneWord(std::u16string_view text) {
    // Plain means no blank or tab anywhere and no quote at the start. A quote further in does no
    // harm, so "it's" stays as it is, and an empty text gets no quotes either.
    const bool isPlain = text.find_first_of(u" \t") == text.npos && text.find_first_of(u"\"'") != 0;
    // Double quotes are preferred. A text with a blank that already holds a double quote, such as
    // 5" disk, is put in single ones.
    const std::u16string_view quote = isPlain ? u"" : text.find(u'"') == text.npos ? u"\"" : u"'";
    return std::u16string(quote).append(text).append(quote);
}

// Names as they are typed, one after the other.
void appendNames(std::u16string& list, std::span<const std::u16string> names, std::u16string_view before) {
    // Adds to what the list holds, with one blank between the names, so several calls can build
    // one value.
    for (const std::u16string& name : names) {
        const std::u16string typed = toUtf16(typedPathOf(name));
        if (!list.empty()) list += u' ';
        list += asOneWord(std::u16string(before) + typed);  // the quotes hold the minus, too
    }
}

// Keywords first, then names, then exclusions with a minus, in one line. With ALL-LOCAL, the names
// /a and /b of which one is explicit, and /c excluded, the result is "ALL-LOCAL /a -/c".
std::u16string shownDomain(const clientOptions& options) {
    const auto& domain = options.domain;
    std::u16string list;
    for (const auto& keyword : domainKeywords)
        if (domain.keywords & keyword.bit) appendNames(list, std::array{toUtf16(keyword.name)}, u"");
    // Only the names at the front of the list count as explicit; the rest is left out of the
    // value. explicitNames must not exceed the length of the list.
    appendNames(list, std::span(domain.names).first(domain.explicitNames), u"");
    appendNames(list, domain.excluded, u"-");
    return list;
}

std::u16string shownNames(std::span<const std::u16string> names) {
    std::u16string list;
    appendNames(list, names, u"");
    return list;
}

// The words that have been added.
std::u16string shownWords(const OptionRow& row, const clientOptions& options, std::u16string_view none) {
    std::u16string list;
    // Holds the bits that no word has covered yet.
    std::int64_t left = row.field->number(options);
    for (const OptionKeyword& keyword : row.reading.keywords) {
        if (left & keyword.value) list.append(list.empty() ? u"" : u" ").append(keyword.word);
        // With two words for the value 2, the first is added and clears the bit, so the second
        // finds nothing and the value is not named twice.
        left &= ~std::int64_t{keyword.value};  // some have two words
    }
    StrLwrAscii(list);
    return list.empty() ? std::u16string(none) : list;
}

// Of one of the options that together describe the replication servers.
std::u16string shownServers(const clientOptions& options, auto part) {
    // Takes one part from each server, in the order of replServers, so the same position in NAME,
    // address and port values belongs to the same server.
    std::vector<std::u16string> values;
    for (const ReplServer& server : options.replServers) values.push_back(part(server));
    return shownNames(values);
}

std::u16string typedMethod(CommMethod method) {
    std::u16string word(optCommMethodWord(method));
    StrLwrAscii(word);
    return word;
}

// Whole seconds are written as such: 5000 gives "5s", 1500 gives "1500ms", and 0 gives "0s".
std::u16string typedWait(std::uint32_t milliseconds) {
    return milliseconds % 1000 == 0 ? plainNumber(milliseconds / 1000) + u's'
                                    : plainNumber(milliseconds) + u"ms";
}

// Whether a text with blanks needs quotes to be read as one.
bool isOneWord(const OptionRow& row) {
    return row.reading.form != OptionForm::plainText && row.reading.form != OptionForm::slashText &&
           row.reading.callback != optVmListCallback;
}

// 30 days give "30", or "30,s" when pruned entries are saved. Keeping forever gives "n" alone,
// whatever savePruned says.
std::u16string typedDays(const LogRetention& kept) {
    if (kept.days == LogRetention::forever) return u"n";
    return toUtf16(std::to_string(kept.days) + (kept.savePruned ? ",s" : ""));
}

}  // namespace

// Options whose text does not follow from a single field are dealt with by id first; the others go
// by the kind of their field. An option without a row, or of the kind special without a case of
// its own, ends as an empty text, so a new special option needs a case here.
std::u16string optShownValue(const clientOptions& options, OptionId id) {
    const OptionRow* row = optGetOptionRow(id);
    switch (id) {
        case commMethod:
            return std::u16string(optCommMethodName(options.commMethod));
        case lanFreeCommMethod:
            return std::u16string(optCommMethodName(options.lanFreeCommMethod));
        case tcpAdminPort:
            // Zero means that no port of its own was given, and the server's ordinary port is
            // shown instead.
            return number(options.tcpAdminPort ? options.tcpAdminPort : options.tcpPort);
        case dirMc:
        case snapshotPolicy: {
            // These cases use the row before the test for null further down, so both options must
            // be in the table.
            std::u16string name = row->field->text(options);
            return name.empty() ? u"DEFAULT" : name;
        }
        case schedCmdException:
            return options.schedCmdExceptions.empty() ? std::u16string(notSpecified)
                                                      : shownNames(options.schedCmdExceptions);
        case domNode:
            return shownNames(options.domNodes);
        case managedServices:
            return shownWords(*row, options, u"none");
        case hsmLogEventFlags:
            return shownWords(*row, options, u"");
        case groups:
        case users:
            return u"None";
        case webPorts:
            return number(options.webPorts[0]) + u' ' + number(options.webPorts[1]);
        case quiet:  // is VERBOSE the other way round
            return std::u16string(yesNo(!options.verbose));
        case errorLogRetention:
            return number(options.errorLogRetention.days);
        case schedLogRetention:
            return number(options.schedLogRetention.days);
        case snapshotFsIdleWait:
            return number(options.snapshotFsIdleWait.wait);
        case OptionId::domain:
            return shownDomain(options);
        case domainImage:
            return shownNames(options.domain.image);
        case domainNas:
            return shownNames(options.domain.nas);
        case domainSnapshot:
            return shownNames(options.domain.snapshot);
        case replServerName:
            return shownServers(options, [](const ReplServer& server) { return server.name; });
        case replTcpServerAddress:
            return shownServers(options, [](const ReplServer& server) { return server.address; });
        case replTcpPort:
            return shownServers(options,
                                [](const ReplServer& server) { return plainNumber(server.tcpPort); });
        case replSslPort:
            return shownServers(options,
                                [](const ReplServer& server) { return plainNumber(server.sslPort); });
        case replServerGuid:
            return shownServers(options, [](const ReplServer& server) { return server.guid; });
        case myReplicationServer:
            return shownNames(options.myReplicationServers);
        default:
            break;
    }
    // Comes after the cases by id, as many of them read the record directly and need no row.
    if (!row) return {};
    switch (row->field->kind) {
        case OptionField::Kind::yesNo:
            return std::u16string(yesNo(row->field->number(options)));
        case OptionField::Kind::number:
            return number(row->field->number(options));
        case OptionField::Kind::keyword:
            return std::u16string(optKeywordToName(row->reading.keywords, row->field->number(options)));
        case OptionField::Kind::text:
        case OptionField::Kind::secret:
            return row->field->text(options);
        case OptionField::Kind::special:
            break;
    }
    return {};
}

// The form for an options file: no separators, numbers in the row's unit, quotes where they are
// needed. Whatever needs no other form than the readable one is taken from optShownValue.
std::u16string optTypedValue(const clientOptions& options, OptionId id) {
    switch (id) {
        case commMethod:
            return typedMethod(options.commMethod);
        case lanFreeCommMethod:
            return typedMethod(options.lanFreeCommMethod);
        case language:
            return options.languageCode.empty() ? u"ENU" : options.languageCode;
        case memoryEfficientBackup:
            // The disk cache method is kept in a field of its own, so the option's own field
            // cannot tell it. Otherwise the general way below applies.
            if (options.diskCacheMethod) return u"diskcachemethod";
            break;
        case errorLogRetention:
            return typedDays(options.errorLogRetention);
        case schedLogRetention:
            return typedDays(options.schedLogRetention);
        case snapshotFsIdleWait: {
            const SnapshotFsIdleWait& idle = options.snapshotFsIdleWait;
            // A wait of 5000 with a given minimum of 500 becomes "5s,500ms". A minimum that was
            // not given is left out, so reading the line again does not make it look given.
            return typedWait(idle.wait) + (idle.minimumGiven ? u',' + typedWait(idle.minimum) : u"");
        }
        default:
            break;
    }
    const OptionRow* const row = optGetOptionRow(id);
    if (row && row->field->kind == OptionField::Kind::text && isOneWord(*row))
        return asOneWord(toUtf16(typedPathOf(optShownValue(options, id))));
    if (!row || row->field->kind != OptionField::Kind::number) return optShownValue(options, id);
    // For these three the typed unit is fixed at 1024, whatever the row says.
    const bool isBuffer = id == tcpBuffSize || id == tcpSendBuffSize || id == tcpWindowSize;
    // Keeps to the same rule as optShownValue: an admin port of zero stands for TCPPORT.
    const bool isPortOfOther = id == tcpAdminPort && options.tcpAdminPort == 0;
    const std::int64_t unit = isBuffer ? 1024 : row->reading.unit,
                       stored = isPortOfOther ? options.tcpPort : row->field->number(options);
    // Rounds up, so that a small rest is not lost: 1500 with a unit of 1024 gives 2523 / 1024 = 2,
    // and 2048 gives exactly 2. The unit must not be zero.
    return plainNumber((stored + unit - 1) / unit);
}

// One line for each option that acts on the given way and has been set, in the order of the table.
// The tests for way and copy are those of optForget, so what that function would reset is what can
// be written here. Options at their default, with zero in setBy, give no line.
std::vector<std::u16string> optLinesOf(const clientOptions& options, std::uint8_t way) {
    std::vector<std::u16string> lines;
    for (const OptionRow& row : optionTable())
        if ((row.use.ways & way) != 0 && row.field->copy &&
            options.setBy[static_cast<std::size_t>(row.id)] != 0)
            lines.push_back(std::u16string(row.name) + u' ' + optTypedValue(options, row.id));
    return lines;
}

void optShowOptions(const clientOptions& options) {
    // The class is tested before anything is switched, so without it the trace stays untouched.
    if (!traceOn(TR_CONFIG)) return;
    // Remembered because the listing turns the trace on by itself and has to leave it as it was. A
    // return added between here and the end would leave it on.
    const bool wasEnabled = trIsEnabled();
    trEnable();
    // Origins are shown only when the trace was already running, and never for space management.
    Display display(options, wasEnabled && options.appType != ProgramType::spaceManagement);
    showCommunication(display, options.commMethod);
    display.heading(9614);
    display.options(scheduleOptions);
    display.heading(9615);
    display.options(backupOptions);
    display.value("maxTxnByteLimitUnit", unitName(options.txnByteLimitUnit));
    display.options(moreBackupOptions);
    display.value("ds_dir", options.configDir);
    display.heading(11439);
    display.value("fileSpaceList", notSpecified);
    // Writes its own heading and goes straight to the trace, past Display.
    optTraceDomains(options);
    display.heading(9619);
    display.options(spaceManagementOptions);
    display.heading(9620);
    display.options(webOptions);
    display.heading(9621);
    showAccess(display, options);
    showLanFree(display, options);
    showSnapshots(display, options);
    display.option(snapshotProviderFs);
    display.option(snapshotProviderImage);
    display.option(disableNqr);
    display.option(systemStateBackupMethod);
    // The classes and test flags are of interest only for a trace that was running before; one
    // that was turned on just for this listing is turned off again.
    if (wasEnabled) {
        trPrintEnabledClasses();
        trPrintEnabledTestFlags();
    } else {
        trDisable();
    }
}

// Shows the lists as they are stored, so names holds more than the explicit ones if others have
// been added. Each keyword has a line of its own under the same label.
void optTraceDomains(const clientOptions& options) {
    const auto& domain = options.domain;
    const auto show = [](std::string_view label, std::u16string_view value) {
        traceLine(formatNarrow("%21s %s\n", label, value));
    };
    traceLine(formatNarrow("%s\n", nlMsgTextW(9617)));
    if (!domain.keywords) show("domainKeywords", notSpecified);
    for (const auto& keyword : domainKeywords)
        if (domain.keywords & keyword.bit) show("domainKeywords", toUtf16(keyword.name));
    forEachDomainLine("domain", domain.names, show);
    forEachDomainLine("-domain", domain.excluded, show);
    forEachDomainLine("domain.image", domain.image, show);
    forEachDomainLine("domain.nas", domain.nas, show);
}

// For the screen: first what was specified, then what follows from it. The names come from
// optBackupDomain, while keywords, exclusions and the image, NAS and snapshot lists are taken over
// unchanged.
void optShowDomains(const clientOptions& options) {
    clientOptions shown;  // the options in force keep their own lists
    shown.domain = options.domain;
    shown.domain.names = optBackupDomain(options);
    const auto& domain = shown.domain;

    const auto print = [](std::string_view label, std::u16string_view value) {
        // Paths appear as people type them, unlike in the trace, which shows them as stored.
        pkWprintf(u"%-15s: %s\n", label, typedPathOf(value));
    };
    pkWprintf(u"Domain specifications:\n");
    if (!domain.keywords) pkWprintf(u"domain keywords: not specified\n");
    for (const auto& keyword : domainKeywords)
        if (domain.keywords & keyword.bit) pkWprintf(u"domain keywords: %s\n", keyword.name);
    // Exclusions stand with the specifications, above the domains in effect.
    forEachDomainLine("-domain", domain.excluded, print);
    pkWprintf(u"Domains in effect:\n");
    forEachDomainLine("domain", domain.names, print);
    forEachDomainLine("domain.image", domain.image, print);
    forEachDomainLine("domain.nas", domain.nas, print);
    forEachDomainLine("domain.snapshot", domain.snapshot, print);
}

}  // namespace zar
