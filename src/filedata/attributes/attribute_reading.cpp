/*
 * Builds the attribute record of one object from its path. The resolved name is looked up first,
 * and a failure there becomes a return code in one of two ways, for roots and for other objects.
 * What was found then goes to a RecordMaker, which fills in the rest, and roots get the facts of
 * their share on top. The old security sizes are read apart, for records whose comparison needs
 * them.
 */
#include "filedata/attributes/attribute_reading.h"

#include <string>

#include "base/files/long_path.h"
#include "base/messages/print.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/blocks/shares.h"
#include "filedata/codes.h"
#include "filedata/object_names.h"
#include "filedata/open_names.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// The test flags FAILEDFILE and FAILEDRC make reading the attributes of some files fail.
Rc injectedFailure(const fileSpec_t& spec) {
    if (!testFlag(TEST_FAILEDFILE) || !testFlag(TEST_FAILEDRC)) return {};
    const std::string pattern = testFlagText(TEST_FAILEDFILE);
    std::u16string_view name = spec.ll;
    // The pattern is held against ll without its first character, and the directory isn't looked
    // at: objects with the same ll elsewhere fail too.
    if (!name.empty()) name.remove_prefix(1);
    if (StriCmp(name, pattern) != 0) return {};
    const Rc rc = testFlagNumber(TEST_FAILEDRC);
    pkWprintf(u"fioGetAttrib(%s): Inject error <%d>\n", spec.ll, rc);
    ZAR_TRACE(TR_FILEOPS, "fioGetAttrib(%s): TESTFLAG FAILEDFILE return error <%d> for pattern <%s>\n",
              spec.ll, rc, pattern);
    return rc;
}

// A root that does not answer is a volume that is not there, whatever its directory says.
Rc rootFailure(std::u16string_view root, DWORD error) {
    const auto report = [&](std::string_view format) { traceErrorMsg(TR_FILEOPS, format, root, error); };
    switch (error) {
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
            report("GetRootAttrib(): Root directory %s not found\n");
            return rc::pathNotFound;
        case ERROR_NOT_READY:
            report("GetRootAttrib(): The volume %s is not ready\n");
            break;
        case ERROR_FILE_CORRUPT:
            report("GetRootAttrib(): The volume %s is corrupted and unreadable\n");
            break;
        default:
            report("GetRootAttrib(): for root directory %s, Win32 rc=%d\n");
    }
    return rc::fileSystemUnusable;
}

Rc lookupFailure(const fileSpec_t& spec, std::u16string_view name, DWORD error) {
    if (error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND)
        traceErrorMsg(TR_FILEOPS, "fioGetAttrib(%s) failed.\n", name);
    if (error == ERROR_DIRECTORY) return rc::directoryExpected;
    if (error == ERROR_NOT_READY) return rc::notMounted;
    return TransWin32RC(error, u"fioGetAttrib():FindFirstFile", snapshotErrorsOf(spec));
}

}  // namespace

Rc fioGetAttrib(const fileSpec_t& spec, attrib_t& attrib) {
    // Cleared first, so that an early return leaves nothing of an object read before.
    attrib = {};
    fileSpec_t held = fmResolved(spec);
    const std::u16string name = fmGetFullName(held), open = fioOpenName(held);
    ZAR_TRACE(TR_FILEOPS, "fioGetAttrib(%s): Entry.\n", name);
    if (const Rc rc = injectedFailure(spec); rc.failed()) return rc;

    DirectoryEntry entry;
    const DWORD error = readEntry(w32AddLongPathPrefix(open), entry);
    if (fmIsRootName(spec)) {
        if (error) return rootFailure(name, error);
    } else if (error) {
        // Set for whatever error, so the return code has to tell a missing object from one that
        // can't be read.
        attrib.type = objectType::notFound;
        return lookupFailure(spec, name, error);
    } else if (const Rc rc = open == name ? checkSpelling(name, entry.name) : Rc(); rc.failed()) {
        // The spelling is held against the entry's just when the object was opened under its own
        // name, as open may be another.
        return rc;
    }

    RecordMaker maker;
    // make relies on the file system type, options and start time that begin stores, so begin has
    // to succeed first.
    if (const Rc rc = maker.begin(spec); rc.failed()) return rc;
    const Rc rc = maker.make(name, entry, attrib, open);
    if (rc.failed())
        ZAR_TRACE(TR_FILEOPS, "fioGetAttrib(): getFileSecurityInfo(%s) failed, rc = %d\n", name, rc);
    // Done even if make failed: the record is filled as far as possible, and rc still tells of the
    // failure.
    if (fmIsRootName(spec)) readShareFacts(spec, attrib.dep);
    return rc;
}

// Goes the same way to the entry as fioGetAttrib, but checks no spelling and leaves the error
// untranslated.
DWORD fioReadEntry(const fileSpec_t& spec, DirectoryEntry& entry) {
    fileSpec_t held = fmResolved(spec);
    return readEntry(w32AddLongPathPrefix(fioOpenName(held)), entry);
}

bool fioGetAttribByName(std::u16string_view path) {
    const ParsedPath parsed = psParseLocalFS(path);
    fileSpec_t spec = fmNewFileSpec(parsed.fs, parsed.remainder, u"");
    fmSplitLastComponent(spec);
    attrib_t attrib;
    // An object that can't be read counts as no link.
    return fioGetAttrib(spec, attrib).ok() && attrib.dep.bVolMountPoint;
}

Rc fioGetLegacyAcl(const fileSpec_t& spec, attrib_t& attrib) {
    const std::u16string name = fmGetFullName(fmResolved(spec));
    ZAR_TRACE(TR_FILEOPS, "fioGetLegacyAcl(): Enter with file '%s'\n", name);
    LegacySecurityFacts facts;
    const Rc rc = GetFileSecurityInfo(name, facts);
    // Written even when the call failed, so look at the result before comparing. The other fields
    // stay as they were.
    attrib.dep.legacySecurityCRC = facts.crc;
    attrib.dep.SDSizes = {facts.sizes[0], facts.sizes[1], facts.sizes[2], facts.sizes[3]};
    return rc;
}

}  // namespace zar
