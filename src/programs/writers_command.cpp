/*
 * Lists what the VSS writers of this machine offer, and tells which of them are in trouble. The
 * command collects all entries from a requestor, prints those that fit the optional name, and asks
 * for the state of the writers last, so that one failing writer does not hide what the others
 * have.
 */
#include <algorithm>

#include "base/format.h"
#include "base/strings.h"
#include "platform/path_map.h"
#include "platform/text.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "vss/requestor.h"

namespace zar {
namespace {

// The wanted name may be that of the writer or the sysObjName of the entry; without one,
// everything fits.
bool isShown(const vssQueryEntry& entry, std::u16string_view wanted) {
    return wanted.empty() || StriCmp(entry.writerName, wanted) == 0 || StriCmp(entry.sysObjName, wanted) == 0;
}

std::string shownFile(const VssFiledesc& file) {
    // A recursive "*" means the whole folder, so the path alone is shown. Otherwise exactly one
    // backslash joins the two: "C:\Logs" and "*.log" become "C:\Logs\*.log" before the path is
    // turned into its typed form, and "C:\" gets no second one.
    const bool everything = file.recursive && file.filespec == u"*";
    const std::u16string separator = file.path.ends_with(u'\\') ? u"" : u"\\";
    return typedPathOf(everything ? file.path : file.path + separator + file.filespec);
}

void show(Console& console, const vssQueryEntry& entry) {
    const std::string indent(2 * std::size_t{entry.displayLevel}, ' ');
    const bool ofSystem = entry.usageType == VSS_UT_BOOTABLESYSTEMSTATE;
    const bool goesByCaption = ofSystem && entry.writerName == entry.componentName;  // the groups of them
    // A whole writer goes by its own name, and so does a component of the system state. Where that
    // component has the same name as its writer, the caption is the title instead. All other
    // components go by their component name.
    std::u16string title = entry.wholeWriter || (ofSystem && !goesByCaption) ? entry.writerName
                           : goesByCaption                                   ? entry.componentCaption
                                                                             : entry.componentName;
    if (title == writerName::fileSystem) title = u"File System Writer";
    // A caption that is the title already is not shown a second time.
    const bool hasCaption = !entry.wholeWriter && !goesByCaption && !entry.componentCaption.empty();
    console.say(indent + toUtf8(title) + (hasCaption ? ": " + toUtf8(entry.componentCaption) : ""));
    for (const VssFiledesc& file : entry.files) console.say(indent + "    " + shownFile(file));
}

}  // namespace

Rc queryWriters(Client&, Console& console, const CommandLine& line) {
    const std::u16string wanted = line.operands.empty() ? u"" : toUtf16(line.operands.front());
    VssRequestor requestor;
    std::vector<vssQueryEntry> entries;
    Rc rc = requestor.initializeForQuery();
    if (rc.ok()) rc = requestor.queryWriters(entries);
    if (rc.failed()) {
        console.fail("The writers of this machine can't be asked; the error log says more.");
        return rc;
    }
    std::size_t shown = 0;
    // The comma puts the printing and the counting under the same condition, so `shown` stays 0
    // when nothing fits.
    for (const vssQueryEntry& entry : entries)
        if (isShown(entry, wanted)) show(console, entry), ++shown;
    if (shown == 0) {
        console.failMissing("No writer of that name has anything here: " + toUtf8(wanted));
        return rc::notFound;
    }
    std::vector<VssWriterStatus> troubled;
    if (requestor.writersInTrouble(troubled).ok())
        for (const VssWriterStatus& one : troubled)
            if (wanted.empty() || StriCmp(one.writerName, wanted) == 0)
                console.fail(formatNarrow(one.failure == VSS_E_WRITERERROR_TIMEOUT
                                              ? "%s does not answer."
                                              : "%s could not list what it has: its command failed.",
                                          one.writerName));
    return troubled.empty() ? Rc() : rc::systemError;
}

}  // namespace zar
