/*
 * Keeps a list of marks in a drive's record at the server, one for each home that has written
 * there, and reads it to find out whether others write under the same name. A mark begins with a
 * digest of the machine's GUID and a text of the home, so a home recognizes its own by computing
 * them again. The list runs from the oldest writer to the latest: noting takes out this home's
 * marks and puts a new one at the end, and reading draws its conclusions from that order.
 */
#include "filespace/writers.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/current.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/this_computer.h"
#include "reduction/digest.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "system/machine/sys_info.h"
#include "system/paths/unc_parts.h"

namespace zar {
namespace {

constexpr char16_t unsure = u'!';

std::u16string markOf(std::string_view computer) {
    const MachineGuid& guid = psGetSysInfo().guid;
    std::string text(reinterpret_cast<const char*>(guid.data()), guid.size());
    // The number is filled up with zeros to 16 digits, so a comparison of beginnings covers a
    // whole digest.
    return toUtf16(formatNarrow("%016llx", shortDigestOf(text.append(computer))));
}

// A computer that was copied as a whole has the home's number, too, and another network card or machine-id.
// Earlier versions have noted the number alone, or the card with it.
struct OwnMark {
    const ComputersOfHome* home = current<ComputersOfHome>();
    const std::u16string now = markOf(home ? home->mark() : "");
    const std::u16string earlier = markOf(""), withCard = markOf(home ? home->card() : "");

    bool is(std::u16string_view mark) const {
        // Only the beginning is compared, because "=" and the system's name follow the digest.
        // Without a home all three marks are the same.
        return mark.starts_with(now) || mark.starts_with(earlier) || mark.starts_with(withCard);
    }
    bool was(std::u16string_view mark) const {
        const auto isOf = [&](const std::string& computer) { return mark.starts_with(markOf(computer)); };
        return home && std::ranges::any_of(home->knownMarks(), isOf);
    }
};

}  // namespace

bool fsIsOwnDrive(std::u16string_view fsName) {
    const auto parts = splitUncName(fsName);
    return parts && driveOfShare(parts->share) && StriCmp(parts->server, computerName()) == 0;
}

FsWriters::FsWriters(const FileSpaceRecord& drive) {
    const OwnMark own;
    // The marks come oldest first, and isLast, isFormer and other are overwritten on the way, so
    // they end up describing the latest. When this home's mark is followed by a stranger's,
    // isKnown is true, isLast false and others 1.
    for (std::u16string_view rest = drive.macAddress; !rest.empty();) {
        std::u16string_view mark = takePart(rest, u' ');
        const bool asks = mark.ends_with(unsure);
        if (asks) mark.remove_suffix(1);
        isUnsure |= asks;
        isLast = own.is(mark);
        isKnown |= isLast;
        if (isLast) continue;
        ++others;
        // A mark that still asks does not count as a former one, even if this home knows its card.
        isFormer = !asks && own.was(mark);
        const std::size_t name = mark.find(u'=');
        other = name == mark.npos ? u"" : mark.substr(name + 1);
    }
}

Rc fsNoteWriter(SessionObject& session, const FileSpaceRecord& drive, bool isUnsure) {
    constexpr std::size_t most = 8, longestName = 20;
    // Who backs up for another node has its files, and none of his own.
    if (session.attr.names.proxy || !fsIsOwnDrive(drive.fsName) ||
        !sessTestFuncMap(session, ServerFunction::macAddress))
        return {};
    const OwnMark own;
    // Who has written before and is sure by now has said that the others are gone, or go by other names.
    const bool isAnswered = !isUnsure && FsWriters(drive).isKnown;
    std::vector<std::u16string_view> marks;
    for (std::u16string_view rest = drive.macAddress; !rest.empty();) {
        std::u16string_view mark = takePart(rest, u' ');
        // The own mark is dropped in whatever form it has and added anew below, so this home is in
        // the list once.
        if (own.is(mark)) continue;
        if (isAnswered && mark.ends_with(unsure)) mark.remove_suffix(1);
        marks.push_back(mark);
    }
    std::u16string now = own.now + u'=';
    // A space would split the mark in two, and a "!" at the end would make it unsure; neither gets
    // through.
    for (const char letter : systemName().substr(0, longestName))
        if (isAsciiLetterOrDigit(letter) || letter == '-' || letter == '.') now += letter;
    if (isUnsure) now += unsure;
    // The list holds views, so `now` must be complete here and stay unchanged until the text is
    // joined.
    marks.push_back(now);
    std::u16string text;
    // The oldest marks fall out: with ten of them i starts at 2, with three at 0. The min keeps
    // the unsigned subtraction from wrapping.
    for (std::size_t i = marks.size() - std::min(marks.size(), most); i < marks.size(); ++i)
        (text += text.empty() ? u"" : u" ") += marks[i];
    if (text == drive.macAddress) return {};
    return cuFSUpdEnhanced(session, {.fsID = drive.fsID,
                                     .actions = fsUpdate::macAddress,
                                     .unicode = drive.isUnicode(),
                                     .macAddress = text});
}

}  // namespace zar
