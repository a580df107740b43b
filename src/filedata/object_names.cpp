/*
 * Decides how two names of a file space compare and looks up how a name is spelled on disk.
 * NameOrder settles the question of case once, when it is made, and compares by that from then on.
 * The spelling comes from NameCase(), which reads the directory entry of a single path;
 * fioPathCase() calls it for each component of the path, fioNameCase() for the last name.
 */
#include "filedata/object_names.h"

#include "base/files/long_path.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "system/machine/file_subsystem.h"

namespace zar {

bool fioFsIsCaseSensitive(const fileSpec_t& spec) {
    // Either one is enough: the test flag overrides a file space that ignores case.
    return testFlag(TEST_CASESENSITIVE) || spec.space->bIsFSCaseSensitive;
}

NameOrder::NameOrder(const fileSpec_t& spec) : caseSensitive_(fioFsIsCaseSensitive(spec)) {}

int NameOrder::compare(std::u16string_view a, std::u16string_view b) const {
    return caseSensitive_ ? a.compare(b) : StriCmp(a, b);
}

int fioNameCompare(const NameOrder& order, std::optional<std::u16string_view> a,
                   std::optional<std::u16string_view> b) {
    if (a && b) return order.compare(*a, *b);
    // A list that has ended sorts behind any name. 0 also comes back when both have ended, so a
    // merge has to check for its end itself.
    return a ? -1 : b ? 1 : 0;
}

Rc checkSpelling(std::u16string_view path, std::u16string_view found) {
    if (testFlag(TEST_CASESENSITIVE) || !psGetCaseSensitiveAware()) return {};
    // Without a backslash find_last_of() gives npos, and adding 1 makes it 0: the whole path is
    // the name.
    const std::u16string_view wanted = path.substr(path.find_last_of(u'\\') + 1);
    if (wanted == found) return {};
    ZAR_TRACE(TR_FILEOPS, "Case sensitive naming conflict: '%s' and '%s'\n", wanted, found);
    return rc::caseConflict;
}

Rc NameCase(std::u16string_view path, std::u16string& name) {
    DirectoryEntry entry;
    const DWORD error = readEntry(w32AddLongPathPrefix(path), entry);
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) {
        ZAR_TRACE(TR_FILEOPS, "NameCase(): file '%s' not found.\n", path);
        return rc::pathNotFound;
    }
    if (error) return TransWin32RC(error, u"NameCase(): FindFirstFile");
    name = std::move(entry.name);
    return {};
}

Rc fioPathCase(fileSpec_t& spec) {
    const std::u16string_view hl = spec.hl;
    if (hl.size() < 2) return {};
    const std::u16string path = fmGetPathName(spec);
    std::u16string spelled;
    for (std::size_t end = 0; end < hl.size();) {
        // For "\Data\Sub" on "C:", end goes 0, 5, 9, and the lookups are "C:\Data" and
        // "C:\Data\Sub". Searching from end + 1 skips the delimiter that begins the component.
        const std::size_t next = std::min(hl.find(spec.space->dirDelimiter, end + 1), hl.size());
        std::u16string name;
        const Rc rc = NameCase(std::u16string_view(path).substr(0, path.size() - hl.size() + next), name);
        if (rc.failed()) {
            ZAR_TRACE(TR_FILEOPS, "fioPathCase: Failed: '%s %s', rc = %d (dec)\n", spec.fs, hl, rc);
            return rc;
        }
        (spelled += spec.space->dirDelimiter) += name;
        end = next;
    }
    // Set after the last component was found, so a failure half way leaves the record as it was.
    spec.hl = spelled;
    return {};
}

Rc fioNameCase(fileSpec_t& spec) {
    const std::u16string_view ll = spec.ll;
    // These succeed without a look at the disk, as no single entry there has such a name.
    if (ll.size() < 2 || ll == u"\\." || ll == u"\\.." || ll.find_first_of(u"*?") != ll.npos) return {};
    std::u16string name;
    const Rc rc = NameCase(fmGetFullName(spec), name);
    if (rc.ok()) spec.ll = spec.space->dirDelimiter + name;
    return rc;
}

}  // namespace zar
