/*
 * Turns the file descriptors that worthlessFiles yields into exclusions, each either a whole
 * folder or a name or pattern inside one. Event logs add nothing.
 */
#include "vss/writer_exclusions.h"

#include "base/text/strings.h"
#include "options/statements/patterns.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

std::vector<SystemExclusions::Exclusion> WriterExclusions::writerExclusions() {
    std::vector<Exclusion> exclusions;
    for (const VssFiledesc& file : worthlessFiles({})) {
        if (file.fullName().find(u'"') != npos) continue;  // no statement can name it
        const std::u16string folder = mxQuotePath(file.path);
        // A filespec with * or ? goes in as it stands; a plain one passes through mxQuotePath, as
        // the folder does.
        const bool isPattern = file.filespec.find_first_of(u"*?") != npos;
        const std::u16string name = isPattern ? file.filespec : mxQuotePath(file.filespec);
        exclusions.push_back(file.isFolder() ? Exclusion{folder, true}
                                             : Exclusion{folder + u'\\' + name, false});
    }
    return exclusions;
}

Rc WriterExclusions::eventLogFiles(std::vector<std::u16string>&) {
    return {};
}

}  // namespace zar
