/*
 * Turns a server's object name into the name it gets on the restoring machine. rpBuildOneFile()
 * checks the name, cuts its path as the request says and puts it below the destination;
 * rcCheckDirScope() then takes that result to decide whether a directory belongs to the request.
 * The cuts work by character positions in the source path, not by comparing names.
 */
#include "restore/destination_names.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "filedata/directory_creation.h"
#include "filedata/object_names.h"
#include "system/codes.h"

namespace zar {
namespace {

using View = std::u16string_view;

View tail(View text, std::size_t from) {
    // The start is clamped because substr() throws beyond the end. An npos from a failed search
    // thus gives an empty tail.
    return text.substr(std::min(from, text.size()));
}

// What of the server's path comes below the destination.
View keptPath(const restoreSpec& spec, View hl) {
    if (!spec.subdir) return spec.preservePath == PreservePath::complete ? hl : View();
    const View source = spec.srcFileSpec.hl;
    const char16_t delimiter = spec.srcFileSpec.space->dirDelimiter;
    // For "\a\b" this is 2, the position of "\b". Subtree cuts there, so "\a\b\x" leaves "\b\x".
    const std::size_t lastLevel = source.empty() ? 0 : std::min(source.rfind(delimiter), source.size());
    switch (spec.preservePath) {
        case PreservePath::none:
            return {};
        case PreservePath::subtree:
            return tail(hl, lastLevel);
        case PreservePath::complete:
            return hl;
        case PreservePath::noBase:
            break;
    }
    // The search starts behind the delimiter of the last level: for "\a\b" at 3, which finds "\x"
    // in "\a\b\x" and nothing in "\a\b" itself. The end is sought in hl, so a last level of
    // another length than in the source is cut correctly.
    return source.empty() ? hl : tail(hl, hl.find(delimiter, lastLevel + 1));
}

// A server's name must not lead anywhere but downwards.
bool isSound(const fileSpec_t& source, View hl, View ll) {
    const char16_t delimiter = source.space->dirDelimiter;
    if (ll.empty()) return hl.empty() || fioIsPlainPath(hl);
    // The last part must be one name with its delimiter in front; a second delimiter would bring
    // in another level.
    if (ll.front() != delimiter || ll.find(delimiter, 1) != View::npos) return false;
    std::u16string path(hl);
    path += ll;
    // A lone delimiter adds no name, so only the path before it is checked.
    return ll.size() == 1 ? hl.empty() || fioIsPlainPath(hl) : fioIsPlainPath(path);
}

}  // namespace

Rc rpBuildOneFile(const restoreSpec& spec, View hl, View ll, RestoredName& destination) {
    if (spec.bringsObjects && !isSound(spec.srcFileSpec, hl, ll)) return rc::nameInvalid;
    if (!spec.destFileSpec) {
        destination.hl = hl;
        destination.ll = ll;
        return {};
    }
    const fileSpec_t& given = *spec.destFileSpec;
    // A destination with a name of its own renames the object, and then nothing of the server's
    // path is kept.
    const View kept = given.ll.empty() ? keptPath(spec, hl) : View();
    // The last name is not part of this length. On failure the caller's destination stays as it
    // was.
    if (kept.size() + given.hl.size() > longestRestorePath) {
        ZAR_TRACE(TR_RESTORE,
                  "rpBuildOneFile(): If restored to the designated destination, the object '%s%s%s' would "
                  "exceed a maximum allowed length. Skipping object ...\n",
                  spec.srcFileSpec.fs, hl, ll);
        return rc::pathTooLong;
    }
    destination.hl = given.hl.view();
    destination.hl += kept;
    destination.ll = given.ll.empty() ? ll : given.ll.view();
    return {};
}

bool rcCheckDirScope(const restoreSpec& spec, View hl, View ll, const RestoredName& destination) {
    // The root of a file space goes to a root only.
    if (hl.size() < 2 && ll.size() < 2 && (destination.hl.size() > 1 || destination.ll.size() > 1))
        return false;
    if (spec.dirsOnly && spec.preservePath == PreservePath::none) return true;

    const fileSpec_t& source = spec.srcFileSpec;
    const std::size_t size = hl.size() + ll.size();
    // With a destination, only the directory that was named itself belongs here, compared by the
    // rules for case of its file space.
    if (spec.objectsOnly()) {
        if (!spec.destFileSpec) return true;
        const NameOrder order(source);
        return order.compare(ll, source.ll) == 0 && order.compare(hl, source.hl) == 0;
    }
    // Longer than the source folder means below it: for "\a\b" of 4 units, "\a\b\x" has 6 and
    // passes. The folder itself has just 4 and is left to the lines below, unless the complete
    // path is wanted.
    if (spec.preservePath != PreservePath::none &&
        (size > source.hl.size() || spec.preservePath == PreservePath::complete))
        return true;
    if (!spec.destFileSpec) return destination.hl.size() + destination.ll.size() > spec.destExistingLen;
    // Subtree keeps the source folder as a level of the destination, so that folder belongs too;
    // with noBase it does not.
    return spec.preservePath == PreservePath::subtree && size == source.hl.size();
}

fileSpec_t destinationSpec(const restoreSpec& spec, View hl, View ll) {
    // Everything but the names, such as the file space, comes from the destination if there is
    // one, else from the source.
    fileSpec_t object = spec.destFileSpec ? *spec.destFileSpec : spec.srcFileSpec;
    object.hl = hl;
    object.ll = ll;
    object.fileListEntry = false;
    return object;
}

}  // namespace zar
