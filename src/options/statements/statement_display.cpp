#include "options/statements/statement_display.h"

#include <algorithm>
#include <vector>

#include "base/current.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/codes.h"
#include "options/statements/image_options.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_row.h"
#include "options/table/option_text.h"
#include "platform/names/path_map.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view notEntered = u"<not entered>";

// A value of a statement, with its names in the query and in the trace.
struct ValueLine {
    std::u16string_view shown, traced;
    std::u16string value;
};

std::u16string_view providerName(SnapshotProvider provider) {
    constexpr std::pair<SnapshotProvider, std::u16string_view> names[] = {
        {SnapshotProvider::none, u"NONE"}, {SnapshotProvider::ruru, u"RURU"},
        {SnapshotProvider::vss, u"VSS"},   {SnapshotProvider::linuxLvm, u"LINUX_LVM"},
        {SnapshotProvider::jfs2, u"JFS2"},
    };
    return valueIn(names, provider, u"Unknown");
}

void addImageValues(const ieImageOptions& own, std::vector<ValueLine>& lines) {
    using enum OptionId;
    const clientOptions& values = own.values;
    const auto add = [&](OptionId id, std::u16string_view shown, std::u16string_view traced,
                         std::u16string value) {
        lines.push_back({shown, traced, own.given(id) ? std::move(value) : std::u16string(notEntered)});
    };
    const auto command = [](bool blocked, const std::u16string& text) {
        return blocked ? std::u16string(u"<blocked>") : text;
    };
    add(snapshotProviderFs, u"SNAPSHOT PROVIDER FS", u"Snapshot Provider Fs",
        std::u16string(providerName(values.snapshotProviderFs)));
    add(snapshotProviderImage, u"SNAPSHOT PROVIDER IMAGE", u"Snapshot Provider Image",
        std::u16string(providerName(values.snapshotProviderImage)));
    add(dynamicImage, u"DYNAMIC IMAGE", u"Dynamic Image", u"NO");
    add(imageGapSize, u"IMAGEGAPSIZE", u"ImageGapSize", formatText(u"%u", values.imageGapSize));
    add(preSnapshotCmd, u"PRESNAPSHOTCMD", u"PreSnapshotCmd",
        command(values.preSnapshotCleared, values.preSnapshotCmd));
    add(postSnapshotCmd, u"POSTSNAPSHOTCMD", u"PostSnapshotCmd",
        command(values.postSnapshotCleared, values.postSnapshotCmd));
    add(snapshotCacheSize, u"SNAPSHOTCACHESIZE", u"SnapshotCacheSize",
        formatText(u"%d", values.snapshotCacheSize));
    add(snapshotCacheLocation, u"SNAPSHOTCACHELOCATION", u"SnapshotCacheLocation",
        values.snapshotCacheLocation);
    add(snapshotFsIdleRetries, u"SNAPSHOTFSIDLERETRIES", u"SnapshotFsIdleRetries",
        formatText(u"%u", values.snapshotFsIdleRetries));
    const SnapshotFsIdleWait& idle = values.snapshotFsIdleWait;
    add(snapshotFsIdleWait, u"SNAPSHOTFSIDLEWAIT", u"SnapshotFsIdleWait   ", formatText(u"%u", idle.wait));
    add(snapshotFsIdleWait, u"SNAPSHOTFSIDLEWAIT MIN", u"SnapshotFsIdleWaitMin",
        formatText(u"%u", idle.minimum));
    add(snapshotFsIdleWait, u"MINIMUM GIVEN", u"FsIdleWaitMinSet     ", idle.minimumGiven ? u"1" : u"0");
}

std::u16string_view tocName(IeToc toc) {
    return toc == IeToc::no ? u"no" : toc == IeToc::yes ? u"yes" : u"preferred";
}

std::u16string_view objTypeName(IeObjType type) {
    constexpr std::u16string_view names[] = {u"FILE", u"IMAGE", u"SYSTEMSTATE", u"SYSTEMOBJECT", u"ASR"};
    return names[static_cast<std::size_t>(type)];
}

// Empty when the statement has taken no option words.
std::vector<ValueLine> optionValues(const ieEntry& entry) {
    std::vector<ValueLine> lines;
    const ieDetails& details = entry.details();
    if (details.imageOptions) addImageValues(*details.imageOptions, lines);
    if (details.toc) lines.push_back({u"TOC", u"TOC", std::u16string(tocName(*details.toc))});
    if (details.objType)
        lines.push_back({u"IEOBJTYPE", u"IEOBJTYPE", std::u16string(objTypeName(*details.objType))});
    return lines;
}

bool takesOptionWords(IeKind kind) {
    return kind == IeKind::fs || kind == IeKind::image || kind == IeKind::nas || kind == IeKind::dedup;
}

void showLine(std::FILE* output, std::u16string_view label, std::u16string_view value) {
    pkFwprintf(output, u"%24s: %s\n", label, value);
}

// A machine lies in no folder, though its name is compiled like one's.
std::u16string typedName(const ieEntry& entry) {
    constexpr std::u16string_view anywhere = u"*\\...\\";
    const std::u16string text = mxEntryText(entry);
    const bool isMachine = entry.kind == IeKind::vmDisk && text.starts_with(anywhere);
    return isMachine ? text.substr(anywhere.size()) : text;
}

std::u16string wordsBehind(const ieEntry& entry) {
    const ieDetails& details = entry.details();
    std::u16string words = entry.kind == IeKind::vmDisk ? utQuoteIfBlank(details.name) : std::u16string();
    for (const std::u16string* const next : {&details.mgmtClass, &details.words})
        if (!next->empty()) words.append(words.empty() ? u"" : u" ").append(*next);
    return words;
}

// The system leaves out places of its own, and most machines have few of them.
bool isHere(std::u16string_view pattern) {
    std::string path = mxTypedPattern(pattern);
    const std::size_t variable = std::min(path.find("/..."), path.find_first_of("*?["));
    if (variable != path.npos) path.resize(path.rfind('/', variable) + 1);
    return path.empty() || psFileExists(windowsPathOf(path));
}

void showStatement(const clientOptions& options, std::FILE* output, std::u16string_view mode,
                   std::u16string_view kind, std::u16string_view text, std::uint32_t sourceId,
                   std::uint16_t sourceBits = 0) {
    if (sourceId == static_cast<std::uint32_t>(StatementOrigin::system) && !isHere(text)) return;
    std::u16string source = mxGetSourceName(options, sourceId, sourceBits);
    if (source.starts_with(u'"')) source = source.substr(1, source.size() - 2);
    pkFwprintf(output, u"%-7s %-9s %-30s %s\n", mode, kind, mxTypedPattern(text), typedPathOf(source));
}

void showEntries(const clientOptions& options, const StatementList<ieEntry>& list, EntryDetails details,
                 std::FILE* output) {
    for (const auto& entry : list) {
        if (!entry.partOf.empty()) continue;
        showStatement(options, output, mxModeName(entry.mode), mxFuncName(entry.kind), mxEntryText(entry),
                      entry.sourceId, entry.sourceBits);
        if (details == EntryDetails::yes) mxShowEntryOptions(entry, output);
    }
}

}  // namespace

std::u16string_view mxModeName(IeMode mode) {
    return mode == IeMode::include ? u"Include" : mode == IeMode::exclude ? u"Exclude" : u"????";
}

std::u16string_view mxFuncName(IeKind kind) {
    constexpr std::u16string_view names[] = {
        u"unknown",      u"All",   u"Archive",        u"Backup",          u"HSM",
        u"HSM Impl",     u"Dir",   u"File",           u"File.Backup",     u"File.Spacemgmt",
        u"FS",           u"Image", u"Encrypt",        u"Compress",        u"Subfile",
        u"SystemObject", u"NAS",   u"Restore",        u"SystemState",     u"SystemService",
        u"Symlink",      u"Size",  u"Dedup",          u"KRV VSS",         u"VmDisk",
        u"VM",           u"VAPP",  u"Snapshot Retry", u"VMSystemService",
    };
    const auto number = static_cast<std::size_t>(kind);
    return names[number < std::size(names) ? number : 0];
}

std::u16string mxGetSourceName(const clientOptions& options, std::uint32_t sourceId,
                               std::uint16_t sourceBits) {
    constexpr auto firstFile = static_cast<std::uint32_t>(StatementOrigin::files);
    if (sourceId >= firstFile) {
        const auto statements = statementsOf(options);
        const std::size_t file = sourceId - firstFile;
        if (file >= statements->inclExclFiles.size()) return {};
        return u'"' + statements->inclExclFiles[file] + u'"';
    }
    switch (static_cast<StatementOrigin>(sourceId)) {
        case StatementOrigin::server:
            return nlMsgTextW(15082);
        case StatementOrigin::system:
            return nlMsgTextW(11567);
        case StatementOrigin::generated:
            return nlMsgTextW(15640);
        default:
            return sourceBits & optionSource::application ? nlMsgTextW(26350) : options.optionsFilePath;
    }
}

std::u16string mxEntryText(const ieEntry& entry) {
    if (!entry.partOf.empty()) return entry.partOf;
    switch (entry.kind) {
        case IeKind::systemObject:
        case IeKind::systemState:
            return std::u16string(mxSysObjName(entry.systemObject));
        case IeKind::vapp: {
            std::u16string text = entry.details().name;
            for (int separator = 0; separator < 2; ++separator)
                if (const std::size_t at = text.find(u"&&"); at != npos) text.replace(at, 2, u"::");
            return text;
        }
        case IeKind::systemService:
        case IeKind::krvVss:
        case IeKind::vm:
        case IeKind::snapshotRetry:
            return entry.details().name;
        default:
            return mxDisplayPattern(entry.pattern);
    }
}

std::vector<std::u16string> mxStatementLines(const clientOptions& options) {
    const auto statements = statementsOf(options);
    std::vector<std::u16string> lines;
    const auto add = [&](const ieEntry& entry) {
        const auto makes = [&](const OptionRow& row) {
            return row.reading.callback == mxIECallBack &&
                   row.reading.minimum == static_cast<int>(entry.mode) &&
                   row.reading.maximum == static_cast<int>(entry.kind);
        };
        const auto row = std::ranges::find_if(optionTable(), makes);
        if (row == optionTable().end() || (row->use.ways & optionBy::reader) == 0) return;
        if (!entry.partOf.empty()) return;
        const ieDetails& details = entry.details();
        std::u16string line(row->name);
        line.append(u" \"").append(mxEntryText(entry)).append(u"\" ").append(details.mgmtClass);
        if (details.objType) line.append(u" IEOBJTYPE=").append(objTypeName(*details.objType));
        if (details.size != 0) line.append(u" SIZE=").append(toUtf16(std::to_string(details.size)));
        lines.push_back(std::move(line));
    };
    for (const ieEntry& entry : statements->fileList) add(entry);
    for (const ieEntry& entry : statements->sizeList) add(entry);
    for (const ieDirEntry& entry : statements->dirList)
        if (entry.partOf.empty()) lines.push_back(u"EXCLUDE.DIR \"" + mxDisplayPattern(entry.pattern) + u'"');
    std::ranges::reverse(lines);  // the last one read decides first
    return lines;
}

std::vector<std::string> mxTypedStatements(const clientOptions& options, IeMode mode, IeKind kind) {
    const auto statements = statementsOf(options);
    std::vector<std::string> typed;
    const auto add = [&](std::uint32_t sourceId, std::u16string_view pattern, std::u16string_view behind) {
        const auto origin = static_cast<StatementOrigin>(sourceId);
        if (origin == StatementOrigin::system || origin == StatementOrigin::generated) return;
        std::u16string text = utQuoteIfBlank(toUtf16(mxTypedPattern(pattern)));
        if (!behind.empty()) (text += u' ') += behind;
        typed.push_back(toUtf8(text));
    };
    if (kind == IeKind::dir)
        for (const ieDirEntry& entry : statements->dirList)
            if (entry.partOf.empty()) add(entry.sourceId, mxDisplayPattern(entry.pattern), {});
    if (kind == IeKind::fs && mode == IeMode::exclude)
        for (const ieFsEntry& entry : statements->fsList) add(entry.sourceId, entry.fs, {});
    for (const ieEntry& entry : kind == IeKind::size ? statements->sizeList : statements->fileList)
        if (entry.mode == mode && entry.kind == kind && entry.partOf.empty())
            add(entry.sourceId, typedName(entry), wordsBehind(entry));
    std::ranges::reverse(typed);  // the last one read decides first
    return typed;
}

std::string mxTypedPattern(std::u16string_view quoted) {
    const std::u16string pattern = mxUnquoteBrackets(quoted);
    // "*\" is any drive.
    return pattern.starts_with(u"*\\") ? typedPathOf({}, std::u16string_view(pattern).substr(1), {})
                                       : typedPathOf(pattern);
}

// --- The query ---

void mxShowInclExcl(const clientOptions& options, InclExclQuery what, EntryDetails details,
                    std::FILE* output) {
    const auto statements = statementsOf(options);
    if (what != InclExclQuery::writerExcludes) {
        nlFprintf(output, 11424);
        nlFprintf(output, 11425);
        nlFprintf(output, 11426);
        if (statements->dirList.empty()) nlFprintf(output, 11437);
        for (const auto& entry : statements->dirList)
            if (entry.partOf.empty())
                showStatement(options, output, u"Exclude", u"Directory", mxDisplayPattern(entry.pattern),
                              entry.sourceId);
        for (const auto& entry : statements->fsList)
            showStatement(options, output, u"Exclude", mxFuncName(IeKind::fs), entry.fs, entry.sourceId);
        if (statements->fileList.empty())
            nlFprintf(output, 11428);  // 11427 is about a list that is never filled
        showEntries(options, statements->fileList, details, output);
        showEntries(options, statements->sizeList, details, output);
    }
    WriterExcludes* writers = current<WriterExcludes>();
    if (what == InclExclQuery::statements || !writers) return;
    std::uint32_t files = 0;
    nlFprintf(output, 12205);
    writers->forEach([&](const WriterExcludes::File& file) {
        pkFwprintf(output, u"%s\n", typedPathOf(file.name));
        ++files;
    });
    nlFprintf(output, 12206, files);
}

void mxShowPattern(std::u16string_view pattern, std::FILE* output) {
    mxCompiledPattern compiled;
    if (const Rc rc = mxCompile(optTypedPattern(pattern), compiled); rc.failed())
        mxTellOfPattern(rc);
    else
        nlFprintf(output, 11438, mxTypedPattern(mxDisplayPattern(compiled)));
}

void mxShowEntryOptions(const ieEntry& entry, std::FILE* output) {
    if (entry.mode == IeMode::include && entry.kind != IeKind::dedup)
        showLine(output, u"MC NAME",
                 entry.details().mgmtClass.empty() ? notEntered : entry.details().mgmtClass);
    if (entry.kind == IeKind::size) showLine(output, u"SIZE", utFormatUInt64(entry.details().size));
    if (entry.kind == IeKind::vmDisk) showLine(output, u"DISK", entry.details().name);
    const std::vector<ValueLine> values = optionValues(entry);
    if (values.empty() && takesOptionWords(entry.kind)) showLine(output, u"OPTIONS", u"<not entered>.");
    for (const ValueLine& line : values) showLine(output, line.shown, line.value);
}

void mxShowProtectedFiles(std::FILE* output) {
    WriterExcludes* writers = current<WriterExcludes>();
    if (!writers) return;
    std::uint32_t files = 0;
    writers->forEach([&](const WriterExcludes::File& file) {
        if (!file.isProtected || file.name.empty()) return;
        pkFwprintf(output, u"%s\n", file.name);
        ++files;
    });
    pkFwprintf(output, u"   Protected files found on this machine:     %6u\n", files);
}

void TraceIEOptValue(TraceClass traceClass, const ieEntry& entry) {
    if (!traceOn(traceClass)) return;
    const std::vector<ValueLine> values = optionValues(entry);
    const bool speaks = takesOptionWords(entry.kind) || entry.kind == IeKind::snapshotRetry ||
                        entry.kind == IeKind::vmSystemService;
    if (!speaks) return;
    ZAR_TRACE(traceClass, "TraceIEOptValue(): %s %s\n", mxModeName(entry.mode), mxFuncName(entry.kind));
    if (values.empty()) ZAR_TRACE(traceClass, "TraceIEOptValue(): No Option=Value found.\n");
    for (const ValueLine& line : values)
        ZAR_TRACE(traceClass, "TraceIEOptValue(): %s = %s\n", line.traced, line.value);
}

bool mxTellOfPattern(Rc rc) {
    if (rc == rc::patternUnusable || rc == rc::patternTooLong)
        nlPrintf(1039);
    else if (rc == rc::patternOpen || rc == rc::patternUnclosed)
        nlPrintf(1040);
    else if (rc == rc::patternDirsOpen)
        nlPrintf(1041);
    else if (rc == rc::patternDelimiter || rc == rc::patternDrive)
        nlPrintf(1042);
    else
        return false;
    return true;
}

// --- Lines of an options file ---

namespace {

OptFileLine lineOfOtherOption(std::u16string_view word) {
    if (std::u16string_view(u"SERVERNAME").find(word) != npos) return OptFileLine::stanza;
    return word.starts_with(u"INCLEXCL") ? OptFileLine::near : OptFileLine::other;
}

// "EXCLUDE" also finds the lines of its forms for files and backups.
bool namesKind(std::u16string_view word, std::u16string_view name, LineMatch match) {
    // INCLUDE and EXCLUDE differ in their first two letters only.
    const std::size_t skipped = match == LineMatch::kindOnly ? 2 : 0;
    word.remove_prefix(skipped);
    name.remove_prefix(std::min(skipped, name.size()));
    if (!word.starts_with(name)) return false;
    const std::u16string_view form = word.substr(name.size());
    return form.empty() || form == u".FILE" || form == u".FILE.BACKUP" || form == u".BACKUP";
}

std::u16string_view patternOfLine(std::u16string_view rest) {
    const std::size_t begin = std::min(rest.find_first_not_of(u" \t"), rest.size());
    rest.remove_prefix(begin);
    const bool quoted = rest.starts_with(u'"');
    if (quoted) rest.remove_prefix(1);
    rest = rest.substr(0, quoted ? rest.find(u'"') : rest.find_first_of(u" \t\r\n"));
    return rest.substr(0, rest.find_last_not_of(u" \t\"") + 1);
}

}  // namespace

OptFileLine mxCheckOptFileLine(std::u16string_view line, std::u16string_view name,
                               std::u16string_view pattern, LineMatch match) {
    std::u16string word(StrGetToken(line));
    StrUpr(word);
    if (word.empty() || word.starts_with(u'*')) return OptFileLine::other;
    if (word.find(u"CLUDE") != 2) return lineOfOtherOption(word);
    if (!namesKind(word, name, match)) return OptFileLine::other;

    std::u16string_view written = patternOfLine(line);
    const bool anyDrive = written.starts_with(u"*:") || written.starts_with(u"?:");
    if (std::u16string_view(u"EXCLUDE.DIR \"").find(name) != npos && pattern.starts_with(u'*') && anyDrive) {
        written.remove_prefix(2);
        pattern.remove_prefix(1);
    }
    if (StriCmp(written, pattern) == 0) return OptFileLine::statement;
    if (match == LineMatch::kindOnly) return OptFileLine::near;
    // The query shows such patterns in another form than people write them.
    const bool changes =
        written.find(u"...") != npos || (written.find(u'[') != npos && written.find(u']') != npos);
    mxCompiledPattern compiled;
    const bool same =
        changes && mxCompile(written, compiled).ok() && StriCmp(mxDisplayPattern(compiled), pattern) == 0;
    return same ? OptFileLine::statement : OptFileLine::other;
}

}  // namespace zar
