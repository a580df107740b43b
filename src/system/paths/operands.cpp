#include "system/paths/operands.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/sys_info.h"
#include "system/paths/path_parsing.h"
#include "system/paths/restore_source.h"
#include "system/paths/system_state_names.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

constexpr std::size_t longestJoinedPath = 6255;
constexpr std::size_t longestBackupName = 255;
constexpr std::size_t longestRestoreName = 511;
constexpr std::size_t longestRestorePath = 6000;
constexpr std::size_t longestDestination = 7278;
constexpr std::size_t longestComponent = 255;

bool isRelative(std::u16string_view path) {
    return !path.starts_with(u'\\') && !path.starts_with(u'{') && (path.size() < 2 || path[1] != u':');
}

// From the current directory; false when it can't be had.
bool makeAbsolute(std::u16string& path) {
    const std::u16string here = windowsPathOf(".");
    if (isRelative(here)) return false;
    path.insert(0, here.ends_with(u'\\') ? here : here + u'\\');
    return true;
}

// How much of a path stays whatever ".." says: the drive, server and share, or braces.
std::size_t rootLength(std::u16string_view path) {
    if (path.starts_with(u'{')) return std::min(path.find(u'}'), path.size() - 1) + 1;
    if (path.size() > 1 && path[1] == u':') return 2;
    if (!path.starts_with(u"\\\\")) return 0;
    const std::size_t server = path.find(u'\\', 2);
    return server == npos ? path.size() : std::min(path.find(u'\\', server + 1), path.size());
}

std::u16string normalized(std::u16string_view path) {
    const std::size_t root = rootLength(path);
    std::u16string clean(path.substr(0, root));
    for (const std::u16string_view name : namesOfPath(path.substr(root), u'\\')) {
        if (!clean.empty() || path.starts_with(u'\\')) clean += u'\\';
        clean += name;
    }
    const bool open = path.size() > root && path.ends_with(u'\\');
    if (open) clean += u'\\';
    return clean;
}

// Path and name below the file space. False for a name that is too long.
bool splitRemainder(std::u16string_view remainder, std::size_t longest, fileSpec_t& spec) {
    const std::size_t last = remainder.rfind(u'\\');
    const std::u16string_view name = last == npos ? remainder : remainder.substr(last + 1);
    if (name.size() > longest) return false;
    if (remainder.empty()) return true;
    spec.ll = std::u16string(1, u'\\').append(name);
    std::u16string path(last == npos ? std::u16string_view() : remainder.substr(0, last));
    if (path.ends_with(u'\\')) path.pop_back();
    if (!path.empty() && !path.starts_with(u'\\')) path.insert(0, 1, u'\\');
    spec.hl = path;
    return true;
}

// A directory stands for all that is in it, and "*.*" for "*" where each name has a dot, written or not.
void settleWildcards(fileSpec_t& spec, bool dotsCount = testFlag(TEST_CASESENSITIVE)) {
    std::u16string name = spec.ll.str();
    if (name == u"\\") name = u"\\*";
    if (const std::size_t at = dotsCount ? npos : name.find(u"*.*", 1);
        at != npos && name.find_first_not_of(u'*', at + 2) == npos)
        name.resize(at + 1);
    spec.ll = name;
}

void applyRecord(const fmFsNameRec& record, std::u16string_view fs, fileSpec_t& spec) {
    spec.fs = fs == u"\\" ? std::u16string_view() : fs;
    fmSetVolume(spec, record.volume);
    fmSetDriveLetter(spec, record.driveLetter);
    FileSpaceFacts& space = spec.space.edit();
    space.serverName = record.serverName;
    space.targetService = record.targetService;
    space.connection = record.connection;
    space.tsaType = record.tsaType;
    space.nameType = record.nameType;
    space.isUncFs = record.isUncFs;
    space.useDriveLetter = record.useDriveLetter;
    space.useVolumeName = record.useVolumeName;
    space.dfsForm = record.dfsForm;
    space.bIsFSCaseSensitive = testFlag(TEST_CASESENSITIVE);
}

// Names that mean an object in any spelling take the one on disk.
void spellAsOnDisk(fileSpec_t& spec) {
    fileSpec_t root = spec;
    root.hl = root.ll = SharedText();
    const bool isPattern = clmHasWildcards(spec.ll);
    const std::u16string path = isPattern ? spec.hl.str() : spec.hl.str().append(spec.ll);
    std::u16string spelled;
    const Rc rc = psFileCheckPathCase(fmGetFullName(root), path, spelled);
    if ((rc.failed() && rc != rc::spelledOtherwise) || spelled.size() != path.size()) return;
    if (!isPattern) spec.ll = spelled.substr(spec.hl.size());
    spec.hl = spelled.substr(0, spec.hl.size());
}

// The system partition has no file system that the engine could ask.
bool isEfiSystemPartition(const fileSpec_t& spec, std::u16string_view operand) {
    const std::u16string& partition = psGetSysInfo().szSystemPartition;
    return spec.space->serverName == u"?" && !partition.empty() && operand.find(u"\\EFI\\") != npos &&
           spec.fs.view().starts_with(u"\\\\?\\GLOBALROOT" + partition);
}

Rc askFileSystem(fileSpec_t& spec, const fileSpec_t* last) {
    constexpr std::uint32_t unknown = 65535;
    if (last && last->fs == spec.fs && last->space->fsBasicType != unknown) {
        FileSpaceFacts& space = spec.space.edit();
        space.fsBasicType = last->space->fsBasicType;
        space.bIsFSCaseSensitive = last->space->bIsFSCaseSensitive;
        return rc::success;
    }
    fsStatInfo_t info;
    const Rc rc = fioStatFS(spec, info);
    FileSpaceFacts& space = spec.space.edit();
    if (info.valid) {
        space.fsBasicType = static_cast<std::uint32_t>(info.fsKind);
        space.bIsFSCaseSensitive = info.isCaseSensitive;
    } else {
        ZAR_TRACE(TR_FS, "parseBackOperand(): type of the file system(%s) is unknown!\n", spec.fs);
    }
    return rc == rc::invalidFileSystem ? rc : rc::success;
}

bool startsWith(std::u16string_view text, std::u16string_view word) {
    return StriCmp(text.substr(0, word.size()), word) == 0;
}

// An object of the system state: "\\component|" and its path.
void settleSystemState(fileSpec_t& spec) {
    const std::u16string_view path = spec.hl;
    if (!path.starts_with(u"\\\\") || path.find(u'|') != npos || spec.ll == u"\\*") return;
    spec.hl = spec.hl.str().append(spec.ll) + u'|';
    spec.ll = u"\\*";
}

Rc refuseLongDestination(std::u16string_view path, std::u16string_view name) {
    nlPrintf(14031, u"", path, name);
    return rc::pathTooLong;
}

Rc parseOperand(std::u16string_view operand, fileSpec_t& spec, OperandParsing parsing,
                const fileSpec_t* last) {
    spec = {};
    std::u16string path(operand);
    if (isRelative(path)) {
        if (!makeAbsolute(path)) return rc::unmappedError;
        if (path.size() > longestJoinedPath) return rc::pathTooLong;
    }
    path = normalized(path);
    if (path.size() > longestJoinedPath) return rc::pathTooLong;
    const ParsedPath parsed = psParseLocalFS(path);
    if (parsed.remainder.size() > longestJoinedPath) return rc::pathTooLong;

    std::u16string_view fs = parsed.fs;
    if (fs.starts_with(u"\\\\?\\")) fs.remove_prefix(4);
    if (clmHasWildcards(fs)) return rc::patternDrive;
    applyRecord(parsed.record, parsed.fs, spec);
    if (!splitRemainder(parsed.remainder, longestBackupName, spec)) return rc::nameTooLong;
    settleWildcards(spec);

    if (isEfiSystemPartition(spec, operand)) {
        ZAR_TRACE(TR_FS, "parseBackOperand(): EFI special case");
        spec.space.edit().serverName.clear();
        fmSetVolume(spec, spec.fs);
        return rc::success;
    }
    if (parsing == OperandParsing::lite) return rc::success;
    if (!testFlag(TEST_CASESENSITIVE)) spellAsOnDisk(spec);
    return askFileSystem(spec, last);
}

}  // namespace

Rc parseBackOperand(std::u16string_view operand, fileSpec_t& spec, OperandParsing parsing) {
    return parseOperand(operand, spec, parsing, nullptr);
}

Rc parseNextOperand(std::u16string_view operand, const fileSpec_t* last, fileSpec_t& spec) {
    return parseOperand(operand, spec, OperandParsing::full, last);
}

Rc parseRestOperand(std::u16string_view operand, KnownFileSpaces& server, fileSpec_t& spec) {
    spec = {};
    std::u16string path(operand);
    if (startsWith(operand, u"SYSTEMO") || startsWith(operand, u"SYSTEMST")) {
        path = startsWith(operand, u"SYSTEMO") ? u"SYSTEM OBJECT" : psGetSystemStateFsName();
        spec.systemObject = true;
    } else if (isRelative(path) && !makeAbsolute(path)) {
        return rc::unmappedError;
    }
    const bool systemState = path.find(u"\\SystemState\\NULL\\") != npos;
    if (!systemState) path = normalized(path);

    RestoreSource source;
    if (const Rc rc = psParseFileSpecPattern(path, server, source); rc.failed()) return rc;
    if (clmHasWildcards(source.localName)) return rc::patternDrive;
    if (source.remainder.size() >= longestRestorePath) return rc::pathTooLong;
    applyRecord(source.record, source.localName, spec);
    if (const auto known = server.find(source.fsName)) {
        spec.fsID = known->fsID;
        spec.space.edit().fsCSType = known->csType;
    }
    if (!splitRemainder(source.remainder, longestRestoreName, spec)) return rc::nameTooLong;
    settleWildcards(spec);
    if (systemState) settleSystemState(spec);
    return rc::success;
}

Rc parseDestOperand(std::u16string_view operand, const fileSpec_t* source, fileSpec_t& spec) {
    spec = {};
    if (operand.size() > longestDestination) return refuseLongDestination({}, operand);
    if (clmHasWildcards(operand) && !operand.starts_with(u"\\\\?\\Volume")) return rc::invalidParameter;
    std::u16string path(operand);
    const auto program = static_cast<int>(optGetCurrentOptions()->appType);
    const bool takesPathsAsTheyAre = program == 7 || program == 12;
    if (!takesPathsAsTheyAre && isRelative(path) && !makeAbsolute(path)) return rc::unmappedError;

    ParsedPath parsed = psParseLocalFS(normalized(path));
    if (parsed.fs.empty()) {  // on the drive of the current directory
        std::u16string here;
        if (!makeAbsolute(here)) return rc::unmappedError;
        ParsedPath current = psParseLocalFS(here);
        parsed.fs = std::move(current.fs);
        parsed.record = std::move(current.record);
    }
    applyRecord(parsed.record, parsed.fs, spec);
    if (source) {
        FileSpaceFacts& space = spec.space.edit();
        space.nameType = source->space->nameType;
        space.srvNameType = source->space->srvNameType;
    }
    if (!splitRemainder(parsed.remainder, longestRestoreName, spec)) return rc::nameTooLong;
    if (spec.hl.size() > longestRestorePath) return refuseLongDestination(spec.hl, {});
    for (const std::u16string& name : parsePath(spec.hl))
        if (name.size() > longestComponent) return refuseLongDestination({}, name);
    return rc::success;
}

Rc parseFullQName(std::u16string_view name, fileSpec_t& spec) {
    spec = {};
    const ParsedPath parsed = psParseLocalFS(name);
    applyRecord(parsed.record, parsed.fs, spec);
    return splitRemainder(parsed.remainder, longestRestoreName, spec) ? rc::success : rc::nameTooLong;
}

Rc ParseTqkOperand(std::u16string_view operand, fileSpec_t& spec) {
    spec = {};
    spec.fs = u"TARROCK";
    if (!splitRemainder(operand, longestRestoreName, spec)) return rc::nameTooLong;
    settleWildcards(spec, false);
    return rc::success;
}

std::vector<std::u16string> parsePath(std::u16string_view path, char16_t escape) {
    std::vector<std::u16string> names;
    if (path.empty()) return names;
    const char16_t delimiter = path.front();
    for (std::size_t begin = 1; begin < path.size();) {
        std::size_t end = begin;
        while (end < path.size() && (path[end] != delimiter || (escape && path[end - 1] == escape))) ++end;
        names.emplace_back(path.substr(begin, end - begin));
        begin = end + 1;
    }
    return names;
}

}  // namespace zar
