/*
 * Turns a component record into the names under which its backup is kept at the server, and reads
 * such names back. Builders and parsers come in pairs: for the file space, for directory and name
 * of a group, and for the token in which these travel from a list to a restore. A restore splits
 * the token first, then vssParseCompGroupName takes the record from the parts, beginning with
 * vssParseFSName. Both directions rely on the same words for empty or awkward parts, so a change
 * to one side needs the same change to the other.
 */
#include "vss/component_record.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 1024;
// The parser drops empty segments, so an empty caption needs a word in its place; otherwise the
// segments, which are counted from the end, would shift by one.
constexpr std::u16string_view noCaption = u"null";  // in names at the server
constexpr std::u16string_view captionBegins = u"{_CCS_}", captionEnds = u"{_CCE_}";

struct TypeRow {
    VssBackupType type;
    std::u16string_view name;
};
constexpr TypeRow types[] = {
    {VssBackupType::full, u"Full"},         {VssBackupType::incremental, u"Incr"},
    {VssBackupType::differential, u"Diff"}, {VssBackupType::other, u"Othr"},
    {VssBackupType::log, u"Log"},           {VssBackupType::copy, u"Copy"},
};

// The path as the server's names have it. A tag replaces the path; below Exchange's store it goes
// under the store's name, followed by the last element if that is a GUID. With the tag DAG1, a
// path of the store that ends in \PC1\{guid} becomes the store's name with \DAG1\{guid}. An empty
// path becomes "null", which vssParseCompGroupName clears again.
std::u16string storedPathOf(const vssCompInfo& component) {
    const std::u16string& path = component.componentLogicalPath;
    const std::u16string& tag = component.vssTag;
    if (path.empty()) return u"null";
    if (tag.empty()) return path;
    if (path.find(exchangeStore) == npos) return tag;
    const std::u16string last = path.substr(path.rfind(u'\\') + 1);
    return std::u16string(exchangeStore) + u'\\' + tag + (utIsGuidString(last) ? u'\\' + last : u"");
}

// Which writers' files a component of the system's state has. The first that fits counts.
constexpr struct {
    std::u16string_view writer;
    std::uint32_t bit;
} stateWriters[] = {{u"Registry Writer", 0x08},
                    {u"Cluster Service Writer", 0x10},
                    {u"Cluster Database", 0x80},
                    {u"system writer", 0x04},
                    {u"frs writer", 0x40}};

constexpr std::size_t longestDestination = 9, longestType = 19, longestDate = 14;
constexpr std::u16string_view ofMachines = u"\\VMFULL-";

// A word of an id, written as a signed number.
bool readWord(std::string_view text, std::uint32_t& word) {
    std::int32_t number = 0;
    const bool good = readNumber(text, number);
    word = static_cast<std::uint32_t>(number);
    return good;
}

// Two signed words with a bar between them, the high one first: "0|1020" is 1020 and "1|-1" is
// 0x1FFFFFFFF. `id` is written only when both words could be read.
bool readId(std::u16string_view text, std::uint64_t& id) {
    const std::string digits = toUtf8(text);
    const std::size_t bar = digits.find('|');
    std::uint32_t high = 0, low = 0;
    if (bar == digits.npos || !readWord(digits.substr(0, bar), high) ||
        !readWord(digits.substr(bar + 1), low))
        return false;
    id = std::uint64_t{high} << 32 | low;
    return true;
}

}  // namespace

bool vssIsExchange(std::u16string_view writer) {
    return StriCmp(writer, writerName::exchange) == 0 || StriCmp(writer, writerName::exchangeReplica) == 0;
}

bool vssIsSqlServer(std::u16string_view writer) {
    return StriCmp(writer, writerName::msde) == 0 || StriCmp(writer, writerName::sqlServer) == 0;
}

std::u16string vssTitleOf(const vssCompInfo& component) {
    std::u16string title = component.writerName;
    if (!component.componentName.empty()) (title += u' ') += component.componentName;
    if (!component.componentCaption.empty()) (title += u": ") += component.componentCaption;
    return title;
}

// The last four segments are fixed: writer, its id, caption, component. What stands before them
// may hold backslashes itself, since the parser counts from the end. A caption "C:\data" becomes
// "{_CCS_}C:\data{_CCE_}", so that it is read as one segment. When the name is too long, `name`
// still has the full text.
Rc vssBuildFSName(const vssCompInfo& component, std::u16string& name) {
    const bool goesByTag = vssIsExchange(component.writerName) || vssIsSqlServer(component.writerName);
    name = goesByTag && !component.vssTag.empty() ? component.vssTag : component.fileSrvName;
    // The active and the passive copy of a database share one file space.
    (name += u'\\') += StriCmp(component.writerName, writerName::exchangeReplica) == 0
                           ? writerName::exchange
                           : std::u16string_view(component.writerName);
    (name += u'\\') += component.writerId;
    name += u'\\';
    const std::u16string& caption = component.componentCaption;
    if (caption.empty())
        name += noCaption;
    else if (caption.find(u'\\') == npos)
        name += caption;
    else
        ((name += captionBegins) += caption) += captionEnds;
    (name += u'\\') += component.componentName;
    return name.size() > longestName ? rc::systemError : rc::success;
}

// Splits at backslashes, with a tagged caption kept whole, and takes writer, id, caption and
// component from the end. "PC1\INST\SQLite\{id}\null\db" therefore has the machine "PC1\INST" and
// no caption. The record isn't changed unless there are enough segments.
Rc vssParseFSName(std::u16string_view name, vssCompInfo& component) {
    if (name.empty())
        return vssFailed("vssParseFSName", u"An invalid parameter was passed", rc::invalidParameter);
    if (name.size() > longestName) return rc::systemError;
    std::vector<std::u16string_view> parts;
    const std::size_t begins = name.find(captionBegins), ends = name.find(captionEnds);
    const bool tagged = begins != npos && ends != npos && begins < ends;
    for (std::size_t at = 0; at < name.size();) {
        // At the opening mark the segment runs to the end of the closing one, across the
        // backslashes between them. Elsewhere a missing backslash gives npos, and the end of the
        // name counts.
        const std::size_t end =
            tagged && at == begins ? ends + captionEnds.size() : std::min(name.find(u'\\', at), name.size());
        if (end > at) parts.push_back(name.substr(at, end - at));
        at = end + 1;
    }
    // Four from the end and at least one for the machine, so the writer doesn't begin at 0 and
    // `writerAt - 1` below can't wrap.
    if (parts.size() < 5) return rc::systemError;
    const auto last = parts.end() - 4;  // writer, its id, caption, name
    const std::size_t writerAt = static_cast<std::size_t>(last->data() - name.data());
    component.fileSrvName = name.substr(0, writerAt - 1);
    component.writerName = last[0];
    component.usage = last[0] == u"SystemState" ? VSS_UT_BOOTABLESYSTEMSTATE : VSS_UT_USERDATA;
    component.writerId = last[1];
    std::u16string_view caption = last[2];
    const bool inTags = caption.starts_with(captionBegins) && caption.ends_with(captionEnds);
    if (inTags)
        caption =
            caption.substr(captionBegins.size(), caption.size() - captionBegins.size() - captionEnds.size());
    else if (caption == noCaption)
        caption = {};
    // A tagged caption replaces what the record has. A plain one, and the component's name, fill
    // only an empty field, so whoever reuses a record has to clear it first.
    if (inTags || component.componentCaption.empty()) component.componentCaption = caption;
    if (component.componentName.empty()) component.componentName = last[3];
    return {};
}

Rc vssIsSystemStateFS(std::u16string_view name, bool& isSystemState) {
    isSystemState = false;
    if (name.find(u"\\VMFULL") != npos) return {};
    vssCompInfo component;
    const Rc rc = vssParseFSName(name, component);
    isSystemState = rc.ok() && component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    return rc;
}

std::u16string_view vssDestinationName(BackupDest destination) {
    return destination == BackupDest::local            ? u"LOCAL"
           : destination == BackupDest::server         ? u"KRV"
           : destination == BackupDest::virtualMachine ? u"KRVVM"
                                                       : u"UNKNOWN";
}

std::u16string vssGetBackupTypeStr(VssBackupType type) {
    const auto row = std::ranges::find(types, type, &TypeRow::type);
    return row == std::end(types) ? formatText(u"Unknown '%d'", static_cast<std::uint32_t>(type))
                                  : std::u16string(row->name);
}

std::u16string_view vssBackupTypeForReport(VssBackupType type) {
    switch (type) {
        case VssBackupType::full:
            return u"Full";
        case VssBackupType::copy:
            return u"Copy";
        case VssBackupType::incremental:
            return u"Incremental";
        case VssBackupType::differential:
            return u"Differential";
        case VssBackupType::log:
            return u"Log";
        default:
            return u"undefined";
    }
}

// Sorting puts a path before those that begin with it, so the holders of a component have their
// levels when its turn comes. The search goes back to the nearest holder and adds one. "Top",
// "Top\DB1", "Top\DB10" get 1, 2, 2: DB1 doesn't hold DB10, and the search goes on to Top. The
// caller's own list is reordered.
void vssSetAncestry(std::vector<vssCompInfo>& components) {
    std::ranges::sort(components, {}, &vssCompInfo::componentFullPath);
    for (std::size_t i = 0; i < components.size(); ++i) {
        components[i].ancestryLevel = 1;
        for (std::size_t above = i; above-- > 0;) {
            const std::u16string &holder = components[above].componentFullPath,
                                 &path = components[i].componentFullPath;
            if (holder == path || !vssHolds(holder, path)) continue;  // two databases may have one name
            components[i].ancestryLevel = static_cast<std::uint8_t>(components[above].ancestryLevel + 1);
            break;
        }
    }
}

Rc vssGetBackupTypeFromStr(std::u16string_view name, VssBackupType& type) {
    const auto row =
        std::ranges::find_if(types, [&](const TypeRow& one) { return StriCmp(one.name, name) == 0; });
    if (row == std::end(types)) return rc::invalidParameter;
    type = row->type;
    return {};
}

bool vssIsDateText(std::u16string_view text) {
    return text.size() == 14 && StrSpn(text, u"0123456789") == text.size();
}

// blankDate doesn't count for an incremental backup: its name keeps the date, so that those of
// different times stay apart. The other types get an empty date instead, and their versions share
// one name.
VssObjectNames vssBuildHLLLNames(const VssObjectOf& object) {
    const vssCompInfo& component = object.component;
    const bool incremental = component.backupType == VssBackupType::incremental;
    const dsDate date = object.blankDate && !incremental ? dsDate() : component.backupTime;
    std::u16string type = vssGetBackupTypeStr(component.backupType);
    StrUpr(type);
    VssObjectNames names;
    names.hl = formatText(u"\\%s\\%s\\", vssDestinationName(component.backupDest), type);
    // For expiring, "*" stands for every date, but just where the name would have a real one: for
    // incremental backups, and for others without blankDate. An empty date is the same for all
    // versions already and stays.
    names.hl += object.toExpire && (incremental || !object.blankDate) ? u"*" : dateToWString(date);
    names.hl += u'\\' + storedPathOf(component) + u'\\' + component.componentName;
    names.ll = u'\\' + std::u16string(component.componentCaption.empty()
                                          ? noCaption
                                          : std::u16string_view(component.componentCaption));
    if (object.ofWriter)
        names.ll += (component.selectableForRestore ? u"\\1\\" : u"\\0\\") + component.writerName;
    return names;
}

bool vssHolds(std::u16string_view path, std::u16string_view below) {
    return below.starts_with(path) && (below.size() == path.size() || path.empty() || path.ends_with(u'\\') ||
                                       below[path.size()] == u'\\');
}

std::u16string vssPlaceOfDrive(std::u16string_view name) {
    return name.starts_with(u'/') ? windowsPathOf(toUtf8(name)) : std::u16string(name);
}

// The full path as it stands is tried first. After that, slashes are evened out, and the name is
// compared with the end of the path and then with its beginning, at whole elements. For
// "Shop\PC1\orders", "orders" and "PC1/orders" are byName, "Shop" is byGroup, and "PC1" alone is
// no.
VssCalled vssHowCalled(const vssCompInfo& component, std::u16string_view name, VssLetters letters) {
    if (!name.empty() && component.componentFullPath == name) return VssCalled::byName;
    std::u16string wanted(name);
    std::ranges::replace(wanted, u'/', u'\\');
    while (wanted.ends_with(u'\\')) wanted.pop_back();
    if (wanted.starts_with(u'\\')) wanted.erase(0, 1);
    const std::u16string_view path = component.componentFullPath;
    if (wanted.empty()) return VssCalled::byGroup;
    if (wanted.size() > path.size()) return VssCalled::no;
    const auto isWanted = [&](std::u16string_view part) {
        return letters == VssLetters::asTyped ? part == wanted : StriCmp(part, wanted) == 0;
    };
    const std::size_t before = path.size() - wanted.size();
    if (isWanted(path.substr(before)) && (before == 0 || path[before - 1] == u'\\')) return VssCalled::byName;
    // The index stays inside the path: with equal lengths this comparison is the one that has just
    // failed above, and && stops before the index is read.
    return isWanted(path.substr(0, wanted.size())) && path[wanted.size()] == u'\\' ? VssCalled::byGroup
                                                                                   : VssCalled::no;
}

// ".." becomes ".._", "C:" becomes "C._" and an empty name "_", so the result is neither a way up
// nor a path of several elements. Different names may meet in one: "a/b" and "a_b" both give
// "a_b".
std::u16string vssPathElement(std::u16string_view name) {
    std::u16string element(name);
    for (char16_t& unit : element)
        if (unit == u':')
            unit = u'.';
        else if (unit == u'\\' || unit == u'/' || unit < u' ' || unit == 0x7F)
            unit = u'_';
    if (element.empty() || element.ends_with(u'.')) element += u'_';
    return element;
}

// The parser splits at "^" and knows no way to escape it, so a part that holds one is refused, and
// `token` stays as it was. Each id goes as two signed words: 0x80000000 becomes "0|-2147483648".
Rc vssCreateRestRequestStr(const VssRestoreToken& parts, std::u16string& token) {
    for (const std::u16string* name : {&parts.fs, &parts.hl, &parts.ll})
        if (name->find(u'^') != npos)
            return vssFailed("vssCreateRestRequestStr", u"An invalid parameter was passed",
                             rc::invalidParameter);
    token = parts.fs + u'^' + parts.hl + u'^' + parts.ll + u'^' + dateToWString(parts.date);
    for (const std::uint64_t id : parts.ids)
        token += formatText(u"^%d|%d", static_cast<std::int32_t>(id >> 32), static_cast<std::int32_t>(id));
    return {};
}

Rc vssParseQueryTokenString(std::u16string_view token, VssRestoreToken& parts) {
    std::vector<std::u16string_view> fields;
    // `<=` lets a "^" at the end add one more, empty field. Unlike in file space names, empty
    // fields count here, because the place of a field says what it is.
    for (std::size_t at = 0; at <= token.size();) {
        const std::size_t end = std::min(token.find(u'^', at), token.size());
        fields.push_back(token.substr(at, end - at));
        at = end + 1;
    }
    const auto invalid = [] {
        return vssFailed("vssParseQueryTokenString", u"An invalid parameter was passed",
                         rc::invalidParameter);
    };
    // Directory and name may be empty, and there may be no ids at all; a caller who needs one has
    // to check for it.
    if (fields.size() < 4 || fields[0].empty() || !vssIsDateText(fields[3])) return invalid();
    parts = {std::u16string(fields[0]),
             std::u16string(fields[1]),
             std::u16string(fields[2]),
             dateFromWString(fields[3]),
             {}};
    for (std::size_t i = 4; i < fields.size(); ++i)
        if (!readId(fields[i], parts.ids.emplace_back())) return invalid();
    return {};
}

// Reads three sources in order: the file space gives machine, writer and usage, the directory
// gives destination, type, path and name, and `ll` the caption and, for the system's state, the
// writer. Later ones replace what earlier ones have set, such as the component's name. After a
// failure the record may be partly filled.
Rc vssParseCompGroupName(std::u16string_view fs, std::u16string_view hl, std::u16string_view ll,
                         vssCompInfo& component) {
    const auto failed = [](const std::u16string& text, Rc rc) {
        return vssFailed("vssParseCompGroupName", text, rc);
    };
    // The file space of a machine says nothing of the database; its own stands in the path.
    std::u16string machine;
    if (const std::size_t at = fs.find(ofMachines); at != npos) {
        machine = fs.substr(at + ofMachines.size());
        const std::size_t bar = hl.find(u'|');
        // The directory has the form "\PC1\...\orders|\KRVVM\FULL\...", with the database's file
        // space before the bar. With a bar at 0, `bar - 1` would wrap.
        if (bar == npos || bar == 0)
            return failed(formatText(u"Unexpected group name '%s'", hl), rc::refused);
        fs = hl.substr(1, bar - 1);
        hl.remove_prefix(bar + 1);
    }
    if (const Rc rc = vssParseFSName(fs, component); rc.failed())
        return failed(formatText(u"vssParseFSName() returned '%d'", rc), rc);
    // "\KRV\FULL\date\logical path\component"
    std::u16string_view rest = hl.substr(std::min<std::size_t>(1, hl.size()));
    std::u16string_view segments[3];
    for (std::u16string_view& segment : segments) {
        const std::size_t end = rest.find(u'\\');
        if (end == npos) return failed(formatText(u"Unexpected group name '%s'", hl), rc::invalidParameter);
        segment = rest.substr(0, end);
        rest.remove_prefix(end + 1);
    }
    if (segments[0].size() > longestDestination || segments[1].size() > longestType ||
        segments[2].size() > longestDate)
        return failed(formatText(u"Unexpected group name '%s'", hl), rc::invalidParameter);
    if (segments[0] == u"KRV") component.backupDest = BackupDest::server;
    if (segments[0] == u"LOCAL") component.backupDest = BackupDest::local;
    if (segments[0] == u"KRVVM") component.backupDest = BackupDest::virtualMachine;
    if (const Rc rc = vssGetBackupTypeFromStr(segments[1], component.backupType); rc.failed())
        return failed(
            formatText(u"vssGetBackupTypeFromStr() doesn't recognize backup type '%s'", segments[1]), rc);
    const std::size_t last = rest.rfind(u'\\');
    component.componentName = rest.substr(last == npos ? 0 : last + 1);
    component.componentLogicalPath = last == npos ? u"" : rest.substr(0, last);
    if (component.componentLogicalPath == u"null") component.componentLogicalPath.clear();
    component.componentFullPath = component.componentLogicalPath +
                                  (component.componentLogicalPath.empty() ? u"" : u"\\") +
                                  component.componentName;
    component.selectableForRestore = true;
    // Such a component keeps the caption from its file space: `ll` isn't read, and isSystemState
    // isn't touched.
    if (component.backupDest == BackupDest::virtualMachine) {
        if (component.componentCaption == u"null") component.componentCaption.clear();
        component.componentFullPath.insert(0, machine + u'\\');
        return {};
    }

    // "\caption", of the system's state "\caption\1\writer"
    std::u16string_view caption = ll.substr(std::min<std::size_t>(1, ll.size()));
    // For "null\1\Registry Writer" the last backslash is at 6, the digit at 5, and the caption is
    // the first 4 characters. With `slash` below 2 there would be no room for the digit and the
    // backslash before it. Captions of other components keep their backslashes.
    const std::size_t slash = caption.rfind(u'\\');
    if (component.usage == VSS_UT_BOOTABLESYSTEMSTATE && slash != npos && slash >= 2) {
        component.writerName = caption.substr(slash + 1);
        component.selectableForRestore = caption[slash - 1] != u'0';
        caption = caption.substr(0, slash - 2);
    }
    component.componentCaption = caption == u"null" ? u"" : caption;
    component.isSystemState = component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    if (!component.isSystemState) return {};
    component.sysStateRestoreBits = 0x01;
    // The writer's name has just come from `ll`, so this can't move up: the file space has
    // "SystemState" in its place.
    const auto its = std::ranges::find_if(
        stateWriters, [&](const auto& one) { return StriCmp(one.writer, component.writerName) == 0; });
    if (its != std::end(stateWriters) && !(its->bit == 0x04 && testFlag(TEST_RESTORESFPFILESINPLACE)))
        component.sysStateRestoreBits |= its->bit;
    return {};
}

}  // namespace zar
