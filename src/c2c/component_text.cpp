/*
 * Writes the description of a component as a text and reads it back. A head part carries the names
 * and numbers, and one "without" part follows for each excluded pattern. Numbers travel as decimal
 * text, the date as a time that does not depend on a machine's local clock.
 */
#include "c2c/component_text.h"

#include "base/text/dates.h"
#include "platform/snapshots/texts.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"

namespace zar {

std::string componentText(const ObjEnumRequest& request) {
    // The request must have a component: front() of an empty list is undefined.
    const objEnum& files = request.components.front();
    TextPart head;
    head.set("component", toUtf8(files.componentName));
    head.set("writer", toUtf8(files.writerName));
    head.set("space", toUtf8(request.fsName));
    head.set("number", std::to_string(request.fsID));
    head.set("group", std::to_string(files.groupId));
    head.set("parent", std::to_string(files.parentGroupId));
    head.set("former", std::to_string(files.serverGroupId));
    // Clocks of two machines may show different hours.
    head.set("taken", std::to_string(files.serverGroupId == 0 ? 0 : dateToTime(files.serverGroupDate)));
    std::string text = head.text();
    for (const VssFiledesc& excluded : files.excludeList) {
        TextPart part;
        part.set("without", toUtf8(excluded.path));
        part.set("names", toUtf8(excluded.filespec));
        part.set("below", excluded.recursive ? "yes" : "no");
        text += part.text();
    }
    return text;
}

std::optional<ObjEnumRequest> readComponent(std::string_view text) {
    const std::vector<TextPart> parts = readText(text, {"without"});
    const TextPart& head = parts.front();
    ObjEnumRequest request;
    objEnum files;
    std::int64_t taken = 0;
    const bool good =
        readNumber(head.get("number"), request.fsID) && readNumber(head.get("group"), files.groupId) &&
        readNumber(head.get("parent"), files.parentGroupId) &&
        readNumber(head.get("former"), files.serverGroupId) && readNumber(head.get("taken"), taken);
    request.fsName = toUtf16(head.get("space"));
    // A group and a file space are needed, while a missing component or writer name is not
    // refused.
    if (!good || files.groupId == 0 || request.fsName.empty()) return std::nullopt;
    files.componentName = toUtf16(head.get("component"));
    files.writerName = toUtf16(head.get("writer"));
    // Without a former group the date keeps its default, though "taken" must still be there as a
    // number; componentText writes 0.
    if (files.serverGroupId != 0) files.serverGroupDate = dateFromTime(taken);
    // Part 0 is the head. Anything but "yes" is read as not recursive.
    for (std::size_t i = 1; i < parts.size(); ++i)
        files.excludeList.push_back({toUtf16(parts[i].get("without")), toUtf16(parts[i].get("names")),
                                     parts[i].get("below") == "yes"});
    request.components.push_back(std::move(files));
    return request;
}

}  // namespace zar
