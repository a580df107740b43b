#include "filespace/writers.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/current.h"
#include "platform/system_info.h"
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

std::u16string ownMark() {
    const MachineGuid& guid = psGetSysInfo().guid;
    return toUtf16(
        formatNarrow("%016llx", shortDigestOf({reinterpret_cast<const char*>(guid.data()), guid.size()})));
}

}  // namespace

bool fsIsOwnDrive(std::u16string_view fsName) {
    const auto parts = splitUncName(fsName);
    return parts && driveOfShare(parts->share) && StriCmp(parts->server, computerName()) == 0;
}

FsWriters::FsWriters(const FileSpaceRecord& drive) {
    const std::u16string own = ownMark();
    for (std::u16string_view rest = drive.macAddress; !rest.empty();) {
        const std::u16string_view mark = takePart(rest, u' ');
        isLast = mark.starts_with(own);
        isKnown |= isLast;
        areOthers |= !isLast;
        isOtherUnsure |= !isLast && mark.ends_with(unsure);
    }
}

Rc fsNoteWriter(SessionObject& session, const FileSpaceRecord& drive) {
    constexpr std::size_t most = 8;
    // Who backs up for another node has its files, and none of his own.
    if (session.attr.names.proxy || !fsIsOwnDrive(drive.fsName) ||
        !sessTestFuncMap(session, ServerFunction::macAddress))
        return {};
    std::u16string own = ownMark();
    const bool isLast = FsWriters(drive).isLast;
    std::vector<std::u16string_view> marks;
    for (std::u16string_view rest = drive.macAddress; !rest.empty();) {
        const std::u16string_view mark = takePart(rest, u' ');
        // A copy that has not come back has a name of its own by now.
        const bool isGone = isLast && mark.ends_with(unsure);
        if (!mark.starts_with(own) && !isGone) marks.push_back(mark);
    }
    if (const auto* home = current<ComputersOfHome>(); home && home->isUnsure()) own += unsure;
    marks.push_back(own);
    std::u16string text;
    for (std::size_t i = marks.size() - std::min(marks.size(), most); i < marks.size(); ++i)
        (text += text.empty() ? u"" : u" ") += marks[i];
    if (text == drive.macAddress) return {};
    return cuFSUpdEnhanced(session, {.fsID = drive.fsID,
                                     .actions = fsUpdate::macAddress,
                                     .unicode = drive.isUnicode(),
                                     .macAddress = text});
}

}  // namespace zar
