/*
 * Works out under which name a restored object is written. Names that a server supplies are tested
 * first; then they are kept as they are or rebuilt from the destination's hl and the part of the
 * source path that the selection keeps. The other two functions make a file spec of such a name
 * and tell whether letter case counts where the objects go.
 */
#include "restore/choosing/destination_names.h"

#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "filedata/directory_creation.h"
#include "object/file_names.h"
#include "platform/files/folder_kinds.h"
#include "platform/names/path_map.h"
#include "restore/choosing/selection.h"
#include "system/codes.h"

namespace zar {
namespace {

using View = std::u16string_view;

// A server's name must not lead anywhere but downwards.
bool isSound(const fileSpec_t& source, View hl, View ll) {
    const char16_t delimiter = source.space->dirDelimiter;
    if (ll.empty()) return hl.empty() || fioIsPlainPath(hl);
    // One name with its delimiter in front: with '/' as delimiter, "/a" passes, while "a" and
    // "/a/b" do not.
    if (ll.front() != delimiter || ll.find(delimiter, 1) != View::npos) return false;
    std::u16string path(hl);
    path += ll;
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
    // Without an ll the destination is a folder, and the kept part of hl goes below it. With one,
    // the object gets just the given name.
    const View kept = given.ll.empty() && spec.selection ? spec.selection->kept(hl).value_or(View()) : View();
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

fileSpec_t destinationSpec(const restoreSpec& spec, View hl, View ll) {
    fileSpec_t object = spec.destFileSpec ? *spec.destFileSpec : spec.srcFileSpec;
    object.hl = hl;
    object.ll = ll;
    object.fileListEntry = false;
    return object;
}

bool placesIgnoreCase(const restoreSpec& spec) {
    fileSpec_t top = spec.destFileSpec ? *spec.destFileSpec : spec.srcFileSpec;
    // Without a destination the objects return to their own place, so the selection's top is
    // looked at.
    if (!spec.destFileSpec && spec.selection) top.hl = spec.selection->top();
    const LinuxPath folder(fmGetPathName(top));
    return !folder.error() && ignoresLetterCase(std::string(folder.view()));
}

}  // namespace zar
