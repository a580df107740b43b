/*
 * Splits a path into the name of its file space and the rest, and notes how the two are to be
 * joined again. psParseLocalFS chooses the way by the beginning: a drive letter, two backslashes,
 * or neither; the helpers all fill the same ParsedPath, and a missing server name is added last.
 * The functions for fileSpec_t apply that result to a record and swap its volume alias in and out.
 * The ones for patterns and pipe names work on text alone.
 */
#include "system/paths/path_parsing.h"

#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/machine_names.h"
#include "system/paths/known_file_spaces.h"
#include "system/paths/unc_names.h"
#include "system/paths/volume_paths.h"

namespace zar {
namespace {

UINT driveType(char16_t letter) {
    // GetDriveTypeW wants the root with its closing backslash, and a terminated string.
    const WCHAR root[] = {letter, u':', u'\\', 0};
    return GetDriveTypeW(root);
}

// The first volume.length characters of `drivePath` are the mount point and become the file space.
// "C:\ClusterStorage\Volume1\Dir" gives the volume "c$\ClusterStorage\Volume1" and the remainder
// "\Dir". A volume that moves between nodes is named after the cluster, so its name doesn't depend
// on the node that holds it. No drive letter is stored.
void parseMountedVolume(std::u16string_view drivePath, const VolumeMount& volume, std::u16string_view host,
                        ParsedPath& parsed) {
    const std::u16string path =
        u"\\\\" + (volume.moves ? psGetClusterNameLower() : lowered(host)) + u"\\" + volume.share;
    static_cast<void>(psGetUncName(path, parsed.fs));  // answers the path where it has no other name
    parsed.remainder = drivePath.substr(volume.length);
    parsed.record.volume = volume.share;
    parsed.record.useVolumeName = true;
    parsed.record.useDriveLetter = true;
    parsed.record.isUncFs = true;
}

void parseDrivePath(std::u16string_view path, ParsedPath& parsed) {
    fmFsNameRec& record = parsed.record;
    // This comes before the drive itself, or a volume mounted in a directory would count as part
    // of the drive around it.
    if (const auto volume = mountedVolumeOf(path)) {
        const std::u16string node = optGetCurrentOptions()->asNodeName;
        parseMountedVolume(path, *volume, node.empty() ? computerName() : node, parsed);
        return;
    }
    const std::u16string_view drive = path.substr(0, 2);
    parsed.remainder = path.substr(2);
    // The letter is stored in upper case and the share in lower case: "c:" gives 'C' and "c$".
    record.driveLetter = CharToUpper(path[0]);
    record.useDriveLetter = true;
    record.isUncFs = true;
    switch (driveType(path[0])) {
        case DRIVE_FIXED:
            static_cast<void>(psGetUncName(drive, parsed.fs));
            record.volume = {CharToLower(path[0]), u'$'};
            return;
        case DRIVE_REMOTE:
            // Objects on a network drive go by server and share, not by the letter. If the share
            // can't be found, the file space is the bare drive and no UNC name.
            record.useDriveLetter = false;
            if (auto name = universalNameOf(drive)) {
                parsed.fs = std::move(*name);
                takeServerAndShare(parsed.fs, record);
                return;
            }
            record.isUncFs = false;
            break;
        case DRIVE_REMOVABLE:
        case DRIVE_CDROM:
            record.isUncFs = false;
            break;
        // A drive that isn't there ends here too: "Q:\x" keeps "Q:" as its file space.
        default:
            break;
    }
    parsed.fs = drive;
}

// A network drive of this machine may lead deeper than the share: then it names the file space.
void parseForeignShare(std::u16string_view path, ParsedPath& parsed) {
    // The lookup uses the lower-case path and the remainder is cut from the typed one, so both
    // must have the same length. With x: on \\otherhost\share\deep, "\\OtherHost\Share\deep\Dir"
    // gives that file space, the remainder "\Dir" and the letter X. On an early return the values
    // that parseShare has set remain.
    KnownFileSpaces* drives = current<KnownFileSpaces>();
    if (!drives || drives->load().failed()) return;
    const std::u16string lower = lowered(path);
    const KnownPrefix known = longestKnownPrefix(*drives, lower);
    if (known.length == 0) return;
    parsed.fs = lower.substr(0, known.length);
    parsed.remainder = path.substr(known.length);
    takeServerAndShare(parsed.fs, parsed.record);
    if (known.localForm.size() >= 2 && known.localForm[1] == u':')
        parsed.record.driveLetter = CharToUpper(known.localForm[0]);
}

void parseShare(std::u16string_view path, const UncParts& parts, ParsedPath& parsed) {
    fmFsNameRec& record = parsed.record;
    const std::u16string node = optGetCurrentOptions()->asNodeName;
    const char16_t drive = driveOfShare(parts.share);
    const bool isNode = !node.empty() && StriCmp(parts.server, node) == 0;
    const bool isCluster = psUseClusterNodeName() && StriCmp(parts.server, psGetClusterName()) == 0;
    const bool isHere = namesThisComputer(parts.server);

    // "\\pc1\c$\dir" is turned into "c:\dir" to look for a mounted volume, so that both spellings
    // end in the same file space.
    if (drive && (isHere || isNode || isCluster)) {
        const std::u16string drivePath = std::u16string{drive, u':'}.append(parts.rest);
        if (const auto volume = mountedVolumeOf(drivePath)) {
            // The node name replaces the server only where this computer was named; a typed node
            // or cluster name stays.
            parseMountedVolume(drivePath, *volume, isHere && !node.empty() ? node : parts.server, parsed);
            return;
        }
    }

    // Shares of drives are not looked up as distributed names. Elsewhere a distributed name sets
    // the length of the file space: "\\srv\root\deep\link\Dir" is cut before "\Dir", while an
    // ordinary share ends where parts.rest begins.
    const DfsPrefix dfs = drive ? DfsPrefix() : psResolveDfsPath(path);
    const std::size_t fsLength = dfs.length ? dfs.length : path.size() - parts.rest.size();
    parsed.fs = lowered(path.substr(0, fsLength));
    parsed.remainder = path.substr(fsLength);
    takeServerAndShare(parsed.fs, record);
    record.isUncFs = true;
    record.dfsForm = dfs.form;

    if (isHere) {
        record.useDriveLetter = true;
        // The drive letter is stored only for a fixed drive whose share passes this test.
        // Otherwise the name remains an ordinary share with an empty letter, as for a share called
        // "d$" where there is no drive D.
        if (!drive || driveType(drive) != DRIVE_FIXED || IsValidSharePath(parts.share)) return;
        record.driveLetter = drive;
        // The drive has one name on the server, however it was typed.
        static_cast<void>(psGetUncName(std::u16string{drive, u':'}, parsed.fs));
    } else if (psUseClusterNodeName()) {
        // A server that is neither the cluster nor the node gets no letter, even if its share
        // looks like a drive.
        record.driveLetter = isCluster || isNode ? drive : u'\0';
        record.useDriveLetter = record.driveLetter && driveType(drive) != DRIVE_REMOTE;
    } else if (isNode) {
        record.driveLetter = drive;
        record.useDriveLetter = true;
    } else if (dfs.form == DfsForm::none) {
        parseForeignShare(path, parsed);
    }
}

void parseServerPath(std::u16string_view path, ParsedPath& parsed) {
    // Device names also begin with two backslashes, so they are taken first; split as a server
    // path, "\\?\Volume{1}" would have the server "?".
    if (const std::size_t device = deviceNameLength(path)) {
        parsed.fs = path.substr(0, device);
        parsed.remainder = path.substr(device);
        takeServerAndShare(parsed.fs + u'\\', parsed.record);
        parsed.record.isUncFs = true;
        parsed.record.useDriveLetter = true;
    } else if (const auto parts = splitUncName(path); parts && !parts->share.empty()) {
        parseShare(path, *parts, parsed);
    } else {
        parsed.fs = lowered(path);  // a server alone: no file system answers to it
        parsed.record.isUncFs = true;
    }
}

bool isPatternOfThisComputer(std::u16string_view server) {
    // `server` is the pattern and the names of this computer are the text. An empty name is left
    // out, since "*" would match it.
    const auto matches = [&](std::u16string_view name) {
        return !name.empty() && StrWildMatch(name, server, u'*', u'?', true);
    };
    return matches(computerName()) || matches(optGetCurrentOptions()->asNodeName) ||
           (psUseClusterNodeName() && matches(psGetClusterName()));
}

}  // namespace

// A name without server and share leaves the record as it was.
void takeServerAndShare(std::u16string_view fs, fmFsNameRec& record) {
    if (const auto parts = splitUncName(fs)) {
        record.serverName = parts->server;
        record.volume = parts->share;
    }
}

ParsedPath psParseLocalFS(std::u16string_view typed) {
    // "\\?\C:\Dir" is read as "C:\Dir". An empty answer means that the prefix is part of the name,
    // as in "\\?\Volume{1}", and the typed path is used. `path` may point into `plain`, which
    // therefore has to live as long.
    const std::u16string plain =
        typed.starts_with(u"\\\\?\\") ? withoutLongPathPrefix(typed) : std::u16string();
    const std::u16string_view path = plain.empty() ? typed : plain;
    ParsedPath parsed;
    if (path.size() >= 2 && path[1] == u':') {
        parseDrivePath(path, parsed);
    } else if (path.starts_with(u"\\\\")) {
        parseServerPath(path, parsed);
    } else {
        parsed.remainder = path;
        parsed.record.isUncFs = true;
        parsed.record.useDriveLetter = true;
    }
    // This has to come last: a server found in the path wins, and the others, such as "C:\Dir" or
    // "\dir", get this computer.
    if (parsed.record.serverName.empty()) parsed.record.serverName = lowerComputerName();
    ZAR_TRACE(TR_FS, "psParseLocalFS(%s): '%s' and '%s'\n", typed, parsed.fs, parsed.remainder);
    return parsed;
}

void fmResolveVolume(fileSpec_t& spec) {
    if (!fmNeedsVolume(spec)) return;
    const ParsedPath parsed = psParseLocalFS(spec.fs);
    const bool actsForAnother = !optGetCurrentOptions()->asNodeName.empty();
    fmApplyFsNameRec(spec, parsed.fs, parsed.record, actsForAnother ? FsName::keep : FsName::replace);
}

fileSpec_t fmResolved(fileSpec_t spec) {
    fmResolveVolume(spec);
    return spec;
}

void fmSetSpecUseVolAlias(fileSpec_t& spec, bool use) {
    // The swap is its own inverse, so a second call with the same value would undo the first.
    if (use == spec.volAliasInUse) return;
    // The volume is worked out while spec.fs is the real file space: before the swap on the way
    // in, after it on the way out. In between it would be worked out from the snapshot.
    if (use) fmResolveVolume(spec);
    fmSwapVolAlias(spec);
    if (!use) fmResolveVolume(spec);
}

// The record must not be using an alias yet, since fmSetSpecUseVolAlias returns at once when it
// does.
void fmUseVolAlias(fileSpec_t& spec, std::u16string_view alias, std::uint32_t id) {
    FileSpaceFacts& space = spec.space.edit();
    space.volAlias = alias;
    space.volAliasId = id;
    fmSetSpecUseVolAlias(spec, true);
}

// On return `pattern` may point into `rewritten`, so the caller has to keep `rewritten` alive and
// unchanged while it uses the pattern. If nothing is replaced, `rewritten` is not touched.
Rc psSplitFileSpec(std::u16string_view& pattern, std::u16string& rewritten) {
    const std::size_t colon = pattern.find(u':');
    const bool isDrive = colon == 1 && pattern[0] != u'*' && pattern.substr(2).starts_with(u'\\');
    const bool hasNoVolume = colon == npos && !pattern.starts_with(u"\\\\");
    if (hasNoVolume || optGetCurrentOptions()->appType == ProgramType::api) return {};
    if (isDrive) {
        // A network drive's objects go by the name of the share.
        if (const auto share = universalNameOf(pattern.substr(0, 2))) {
            rewritten = *share + std::u16string(pattern.substr(2));
            pattern = rewritten;
        }
        return {};
    }
    const bool beginsWithDirectory = pattern.find(u'\\') < 2;
    if (colon != npos) {
        // A longer volume is left to the pattern compiler: "[a-d]:\x" has its colon at 5 and
        // passes. "ab:\x" has it at 2 and fails below with rc::patternDrive. The delimiter is
        // checked first, so "ab:x" gives rc::patternDelimiter.
        if (colon >= 3 && !beginsWithDirectory) return {};
        if (colon + 1 == pattern.size() || pattern[colon + 1] != u'\\') return rc::patternDelimiter;
        if (colon > 1) return rc::patternDrive;
        if (colon == 1 && pattern[0] == u'*') {
            rewritten = pattern;
            rewritten[0] = u'?';
            pattern = rewritten;
        }
        return {};
    }
    // "\\pc1\c$\dir\*" is "c:\dir\*".
    const auto parts = splitUncName(pattern);
    // Only two characters ending in "$" can be a drive, so "share" stays as typed. "\\*\*$\dir"
    // becomes "?:\dir", and "\\other\c$\dir" is not changed because the server is another one.
    if (!parts || parts->share.size() != 2 || parts->share[1] != u'$') return {};
    const bool anyDrive = parts->share[0] == u'*' || parts->share[0] == u'?';
    if ((!anyDrive && !driveOfShare(parts->share)) || !isPatternOfThisComputer(parts->server)) return {};
    rewritten = std::u16string{anyDrive ? u'?' : parts->share[0], u':'}.append(parts->rest);
    pattern = rewritten;
    return {};
}

Rc psParsePipeName(std::u16string_view pipe, std::u16string& server) {
    constexpr std::size_t longestServer = 14;
    if (pipe.size() < 10 || !pipe.starts_with(u"\\\\")) return rc::invalidParameter;
    // The dot has to be handled before the search below, which would take it for a server of one
    // character.
    if (pipe.starts_with(u"\\\\.\\")) {
        server = computerName();
        return {};
    }
    const std::size_t end = pipe.find(u'\\', 2);
    // The server needs 1 to 14 characters and a backslash behind it. `server` is written only
    // after this check.
    if (end == npos || end == 2 || end - 2 > longestServer) return rc::invalidParameter;
    server = pipe.substr(2, end - 2);
    return {};
}

bool psIsWindowsFsType(std::u16string_view typeName) {
    // While TEST_CASESENSITIVE is on, no type ignores case.
    return !testFlag(TEST_CASESENSITIVE) && typeName != u"API:KRVVM";
}

}  // namespace zar
