#include "object/file_names.h"

#include <algorithm>
#include <utility>

#include "base/text/strings.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

constexpr std::uint32_t dottedNames = 8;

bool isLetter(std::u16string_view text, char16_t letter) {
    return text.size() == 1 && text[0] == letter;
}

// The volume that a name begins with.
struct VolumeName {
    std::u16string_view fs, volume;
    char16_t driveLetter;
};
VolumeName current(const fileSpec_t& spec) {
    return {spec.fs, spec.volume, spec.driveLetter};
}
VolumeName real(const fileSpec_t& spec) {
    if (!spec.volAliasInUse) return current(spec);
    return {spec.realFs, spec.realVolume, spec.realDriveLetter};
}

// "C:\mnt\data" for "c$\mnt\data", a volume that its administrative share names; empty
// for any other name.
std::u16string drivePathOf(std::u16string_view volume) {
    const bool isDrive = volume.size() >= 2 && CharIsAlpha(volume[0]) && volume[1] == u'$' &&
                         (volume.size() == 2 || volume[2] == u'\\');
    return isDrive ? std::u16string{CharToUpper(volume[0]), u':'}.append(volume.substr(2)) : std::u16string();
}

std::u16string fileSpacePart(const fileSpec_t& spec, const VolumeName& volume) {
    if (spec.space->useVolumeName) {
        std::u16string path = drivePathOf(volume.volume);
        return path.empty() ? std::u16string(volume.volume) + u':' : path;
    }
    if (spec.space->useDriveLetter && volume.driveLetter) return {volume.driveLetter, u':'};
    return std::u16string(volume.fs);
}

// File space, path and name in one. A file space that is the delimiter alone
// stands for itself only, not in front of a path.
std::u16string compose(const fileSpec_t& spec, std::u16string fs, std::u16string_view hl,
                       std::u16string_view ll) {
    const char16_t delimiter = spec.space->dirDelimiter;
    if (isLetter(fs, delimiter) && !(hl.empty() && ll.empty())) fs.clear();
    fs.reserve(fs.size() + hl.size() + ll.size());
    return fs.append(hl).append(ll);
}

std::u16string fullName(const fileSpec_t& spec, std::u16string fs) {
    const bool anyDirectory = spec.hl == u"*" && !spec.ll.empty();
    return compose(spec, std::move(fs), anyDirectory ? std::u16string_view() : spec.hl.view(), spec.ll);
}

std::size_t lastDelimiter(std::u16string_view path, const FileSpaceFacts& space) {
    for (std::size_t at = path.size(); at-- > 0;)
        if (fmIsUnescapedDelimiter(path, at, space.dirDelimiter, space.escapeCharacter)) return at;
    return path.find(space.dirDelimiter);
}

void upperCaseName(SharedText& name) {
    std::u16string text = name.str();
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] >= 0xD800 && text[i] < 0xE000) continue;
        const char16_t upper = CharToUpper(text[i]);
        if (CharToLower(upper) == text[i]) text[i] = upper;
    }
    name = text;
}

}  // namespace

// --- Names ---

std::u16string fmGetFullName(const fileSpec_t& spec) {
    std::u16string name =
        fullName(spec, spec.volAliasInUse ? spec.fs.str() : fileSpacePart(spec, current(spec)));
    if (spec.space->nameType == dottedNames) return fmReverseDottedName(name);
    // The root of a volume in long-path form opens only with a delimiter at its end.
    const bool bareVolume = spec.hl.empty() && spec.ll.empty() && spec.fs.view().find(u"\\\\?\\") != npos;
    if (bareVolume) name += u'\\';
    return name;
}

std::u16string fmGetPathName(const fileSpec_t& spec) {
    return compose(spec, spec.volAliasInUse ? spec.fs.str() : fileSpacePart(spec, current(spec)), spec.hl,
                   {});
}

std::u16string fmGetUncName(const fileSpec_t& spec) {
    const SharedText& fs = fmGetRealFsName(spec);
    const std::u16string name = compose(spec, fs.str(), spec.hl, spec.ll);
    return name.starts_with(u"\\\\") ? name : spec.space->serverName + u'\\' + name;
}

std::u16string fmGetServerFormName(const fileSpec_t& spec) {
    return u'{' + fileSpacePart(spec, current(spec)) + u'}' + spec.hl.str() + spec.ll.str();
}

std::u16string fmGetRealFullName(const fileSpec_t& spec) {
    return spec.volAliasInUse ? compose(spec, fileSpacePart(spec, real(spec)), spec.hl, spec.ll)
                              : fmGetFullName(spec);
}

std::u16string fmGetRealPathName(const fileSpec_t& spec) {
    return spec.volAliasInUse ? compose(spec, fileSpacePart(spec, real(spec)), spec.hl, {})
                              : fmGetPathName(spec);
}

const SharedText& fmGetRealFsName(const fileSpec_t& spec) {
    return spec.volAliasInUse ? spec.realFs : spec.fs;
}

std::u16string fmGetRealVolume(const fileSpec_t& spec) {
    const VolumeName volume = real(spec);
    if (!spec.space->useVolumeName)
        return volume.driveLetter ? std::u16string{CharToUpper(volume.driveLetter), u':'} : std::u16string();
    // An administrative share is named after its drive: "\\host\c$" is C:.
    const std::size_t share = volume.fs.starts_with(u"\\\\") ? volume.fs.find(u'\\', 2) : npos;
    std::u16string path = share == npos ? std::u16string() : drivePathOf(volume.fs.substr(share + 1));
    return path.empty() ? std::u16string(volume.fs) : path;
}

// --- Edits ---

void fmAppendToName(fileSpec_t& spec, std::u16string_view text, NamePart part) {
    const auto append = [&](SharedText& name) { name = name.str().append(text); };
    switch (part) {
        case NamePart::fs:
            append(spec.fs);
            break;
        case NamePart::hl:
            append(spec.hl);
            break;
        case NamePart::ll:
            append(spec.ll);
            break;
        case NamePart::altHl:
            spec.extras.edit().altHl += text;
            break;
        case NamePart::altLl:
            spec.extras.edit().altLl += text;
            break;
        case NamePart::serverInFs: {
            const FileSpaceFacts& space = *spec.space;
            spec.fs = space.dirDelimiter + space.serverName + space.fsDelimiter + spec.fs.str();
            break;
        }
    }
}

void fmSplitLastComponent(fileSpec_t& spec) {
    const bool dotted = spec.space->nameType == dottedNames;
    const std::u16string path = dotted ? fmReverseDottedName(spec.hl) : spec.hl.str();
    const std::size_t at = lastDelimiter(path, *spec.space);
    if (at == npos) return;
    spec.ll = path.substr(at);
    spec.hl = dotted ? fmReverseDottedName(path.substr(0, at)) : path.substr(0, at);
}

void fmSwapAltNames(fileSpec_t& spec) {
    ObjectExtras& extras = spec.extras.edit();
    const std::u16string hl = spec.hl.str(), ll = spec.ll.str();
    spec.hl = std::exchange(extras.altHl, hl);
    spec.ll = std::exchange(extras.altLl, ll);
}

void fmUpperCaseNames(fileSpec_t& spec) {
    upperCaseName(spec.hl);
    upperCaseName(spec.ll);
}

std::u16string fmReverseDottedName(std::u16string_view name) {
    const auto beginsComponent = [&](std::size_t at) {
        if (name[at] != u'.') return false;
        const bool escaped = at > 1 && name[at - 1] == u'\\' && name[at - 2] != u'\\';
        return !escaped;
    };
    std::u16string reversed;
    for (std::size_t end = name.size(), at = end; at-- > 0;) {
        if (!beginsComponent(at)) continue;
        reversed += name.substr(at, end - at);
        end = at;
    }
    return reversed;
}

bool fmIsUnescapedDelimiter(std::u16string_view text, std::size_t at, char16_t delimiter, char16_t escape) {
    if (text[at] != delimiter) return false;
    const bool escaped = escape && at > 1 && text[at - 1] == escape && text[at - 2] != escape;
    return !escaped;
}

std::size_t fmCountDelimiters(std::u16string_view text, char16_t delimiter, char16_t escape) {
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); ++at)
        count += fmIsUnescapedDelimiter(text, at, delimiter, escape);
    return count;
}

std::optional<std::size_t> fmFindNthDelimiter(std::u16string_view text, std::size_t n, char16_t delimiter,
                                              char16_t escape) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (n == 0 ? text[at] != delimiter : !fmIsUnescapedDelimiter(text, at, delimiter, escape)) continue;
        if (n <= 1) return at;
        --n;
    }
    return std::nullopt;
}

// --- Volumes ---

bool fmNeedsVolume(const fileSpec_t& spec) {
    return !spec.systemObject && !spec.volAliasInUse && spec.volume.empty() && !spec.fs.empty();
}

void fmApplyFsNameRec(fileSpec_t& spec, std::u16string_view fs, const fmFsNameRec& record, FsName name) {
    if (record.volume.empty()) return;
    if (name == FsName::replace) spec.fs = fs;
    fmSetVolume(spec, record.volume);
    fmSetDriveLetter(spec, record.driveLetter);
    FileSpaceFacts& space = spec.space.edit();
    space.serverName = record.serverName;
    space.isUncFs = record.isUncFs;
    space.useDriveLetter = record.useDriveLetter;
    space.useVolumeName = record.useVolumeName;
    space.dfsForm = record.dfsForm;
}

void fmSwapVolAlias(fileSpec_t& spec) {
    spec.volAliasInUse = !spec.volAliasInUse;
    if (spec.volAliasInUse) {
        spec.realFs = std::exchange(spec.fs, spec.space->volAlias);
        spec.realVolume = std::exchange(spec.volume, {});
        spec.realDriveLetter = std::exchange(spec.driveLetter, u'\0');
    } else {
        spec.fs = std::exchange(spec.realFs, {});
        spec.volume = std::exchange(spec.realVolume, {});
        spec.driveLetter = std::exchange(spec.realDriveLetter, u'\0');
    }
}

// --- Fileset snapshots ---

void fmSetIsVorrelFilesetSnapRoot(fileSpec_t& spec, std::u16string_view snapshotRootHl) {
    // ".../fileset/.snapshots" and the snapshot's own name: the fileset lies two levels up.
    std::u16string_view fileset = snapshotRootHl;
    for (int level = 0; level < 2; ++level) {
        const std::size_t end = fileset.rfind(u'/');
        if (end == npos || end == 0) return;
        fileset = fileset.substr(0, end);
    }
    const std::u16string_view hl = spec.hl;
    const bool below = hl.starts_with(fileset) && (hl.size() == fileset.size() ||
                                                   hl[fileset.size()] == u'/' || hl[fileset.size()] == u'\\');
    if (!below) return;
    ZAR_TRACE(TR_SNAPSHOT, "fileset snapshot root: '%s' is above '%s'\n", fileset, spec.hl);
    spec.space.edit().fsetSnapRootDiffHl = fileset;
    fmSetFsetSnapRootLocAndSrvHl(spec);
    spec.bIsVorrelFilesetSnapRoot = true;
}

void fmSetFsetSnapRootLocAndSrvHl(fileSpec_t& spec) {
    ObjectExtras& extras = spec.extras.edit();
    extras.fsetSnapRootSrvHl = spec.hl.str();
    const std::size_t fileset = std::min(spec.space->fsetSnapRootDiffHl.size(), spec.hl.size());
    extras.fsetSnapRootLocHl = spec.hl.view().substr(fileset);
}

void fmUseFsetSnapRootLocHl(fileSpec_t& spec) {
    spec.hl = spec.extras->fsetSnapRootLocHl;
}
void fmUseFsetSnapRootSrvHl(fileSpec_t& spec) {
    spec.hl = spec.extras->fsetSnapRootSrvHl;
}

}  // namespace zar
