/*
 * Turns the names, date and group ids of a backup into one text joined by "^" and back again, and
 * reads from the group names which component was saved and how. Building and parsing mirror each
 * other: ids are written as two signed halves and put together from them. The group name parser
 * works on its own and fills a component record step by step, so a failure can leave that record
 * partly filled.
 */
#include "vss/restore_token.h"

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vss/requestor.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// The most characters that the three leading segments of a group path may have.
constexpr std::size_t longestDestination = 9, longestType = 19, longestDate = 14;
constexpr std::u16string_view ofMachines = u"\\VMFULL-";

// A word of an id, written as a signed number.
bool readWord(std::string_view text, std::uint32_t& word) {
    std::int32_t number = 0;
    const bool good = readNumber(text, number);
    word = static_cast<std::uint32_t>(number);
    return good;
}

// "0|1020" gives 1020 and "1|-1" gives 0x1FFFFFFFF. The id is left alone when the bar is missing
// or either half is no number.
bool readId(std::u16string_view text, std::uint64_t& id) {
    const std::string digits = toUtf8(text);
    const std::size_t bar = digits.find('|');
    std::uint32_t high = 0, low = 0;
    if (bar == digits.npos || !readWord(digits.substr(0, bar), high) ||
        !readWord(digits.substr(bar + 1), low))
        return false;
    // The low half is unsigned here, so a negative text does not spread its sign into the high
    // half.
    id = std::uint64_t{high} << 32 | low;
    return true;
}

}  // namespace

Rc vssCreateRestRequestStr(const VssRestoreToken& parts, std::u16string& token) {
    // The parser splits at every "^", so one inside a name would shift all the fields behind it.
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
    // Empty fields are kept, since their position tells what they are: "a^^b" gives three. The
    // condition includes the end of the text, so a trailing "^" yields one more empty field.
    for (std::size_t at = 0; at <= token.size();) {
        const std::size_t end = std::min(token.find(u'^', at), token.size());
        fields.push_back(token.substr(at, end - at));
        at = end + 1;
    }
    const auto invalid = [] {
        return vssFailed("vssParseQueryTokenString", u"An invalid parameter was passed",
                         rc::invalidParameter);
    };
    // Path and name may be empty, the file space may not. Ids are optional, so four fields are
    // enough.
    if (fields.size() < 4 || fields[0].empty() || !vssIsDateText(fields[3])) return invalid();
    parts = {std::u16string(fields[0]),
             std::u16string(fields[1]),
             std::u16string(fields[2]),
             dateFromWString(fields[3]),
             {}};
    // The parts have already been replaced by now, so after a bad id the caller holds the new
    // names and date with an incomplete list of ids.
    for (std::size_t i = 4; i < fields.size(); ++i)
        if (!readId(fields[i], parts.ids.emplace_back())) return invalid();
    return {};
}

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
        // A bar at the very start would make the length below wrap around, and there would be no
        // file space in front of it.
        if (bar == npos || bar == 0)
            return failed(formatText(u"Unexpected group name '%s'", hl), rc::refused);
        // From "\PC1\x|\KRV\FULL\..." this takes "PC1\x" as the file space, and the path goes on
        // with "\KRV\FULL\...".
        fs = hl.substr(1, bar - 1);
        hl.remove_prefix(bar + 1);
    }
    if (const Rc rc = vssParseFSName(fs, component); rc.failed())
        return failed(formatText(u"vssParseFSName() returned '%d'", rc), rc);
    // "\KRV\FULL\date\logical path\component"
    std::u16string_view rest = hl.substr(std::min<std::size_t>(1, hl.size()));
    std::u16string_view segments[3];
    // Each segment must be closed by a backslash. "KRV\FULL\00000000000000\15\main" gives three
    // segments and leaves "15\main" for the component.
    for (std::u16string_view& segment : segments) {
        const std::size_t end = rest.find(u'\\');
        if (end == npos) return failed(formatText(u"Unexpected group name '%s'", hl), rc::invalidParameter);
        segment = rest.substr(0, end);
        rest.remove_prefix(end + 1);
    }
    if (segments[0].size() > longestDestination || segments[1].size() > longestType ||
        segments[2].size() > longestDate)
        return failed(formatText(u"Unexpected group name '%s'", hl), rc::invalidParameter);
    // A destination that is none of these three is no error: the record keeps the value it had.
    if (segments[0] == u"KRV") component.backupDest = BackupDest::server;
    if (segments[0] == u"LOCAL") component.backupDest = BackupDest::local;
    if (segments[0] == u"KRVVM") component.backupDest = BackupDest::virtualMachine;
    if (const Rc rc = vssGetBackupTypeFromStr(segments[1], component.backupType); rc.failed())
        return failed(
            formatText(u"vssGetBackupTypeFromStr() doesn't recognize backup type '%s'", segments[1]), rc);
    // "15\main" splits into path "15" and name "main". A path of "null" stands for none, so
    // "null\main" ends up with the full path "main".
    const std::size_t last = rest.rfind(u'\\');
    component.componentName = rest.substr(last == npos ? 0 : last + 1);
    component.componentLogicalPath = last == npos ? u"" : rest.substr(0, last);
    if (component.componentLogicalPath == u"null") component.componentLogicalPath.clear();
    component.componentFullPath = component.componentLogicalPath +
                                  (component.componentLogicalPath.empty() ? u"" : u"\\") +
                                  component.componentName;
    component.selectableForRestore = true;
    // For a machine's backup the low-level name is not read at all, and the caption stays as the
    // record has it, apart from "null".
    if (component.backupDest == BackupDest::virtualMachine) {
        if (component.componentCaption == u"null") component.componentCaption.clear();
        component.componentFullPath.insert(0, machine + u'\\');
        return {};
    }

    // "\caption", of the system's state "\caption\1\writer"
    std::u16string_view caption = ll.substr(std::min<std::size_t>(1, ll.size()));
    // In "caption\1\writer" the last backslash is at 9, the digit at 8, and the caption is the
    // first 7 characters. At least 2 is required so that the subtraction does not wrap. A digit of
    // 0 makes the component not selectable.
    const std::size_t slash = caption.rfind(u'\\');
    if (component.usage == VSS_UT_BOOTABLESYSTEMSTATE && slash != npos && slash >= 2) {
        component.writerName = caption.substr(slash + 1);
        component.selectableForRestore = caption[slash - 1] != u'0';
        caption = caption.substr(0, slash - 2);
    }
    component.componentCaption = caption == u"null" ? u"" : caption;
    return {};
}

}  // namespace zar
