/*
 * Makes directories along with whatever is missing above them, and settles who may enter the new
 * ones. fioMkDirPath checks an object's path and fioMakeDirs finds where the fixed beginning of a
 * path ends; both leave the rest to PathMaker, which searches upwards for the part that exists and
 * then makes one level after another downwards. Each level goes through the fioMakeDirectory that
 * takes a path, with a descriptor chosen by securityFor. The one that takes an open folder stands
 * outside this chain and makes a single directory in it.
 */
#include "filedata/directory_creation.h"

#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/new_folder.h"
#include "platform/security/changed_security.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr std::size_t longestPath = 6000;
constexpr std::size_t longestName = 255;

// Makes what is missing of a path; its first `fixed` characters are never made.
class PathMaker {
public:
    PathMaker(std::u16string_view path, std::size_t fixed, DirectoryFor whom)
        : path_(path), fixed_(fixed), whom_(whom) {}

    // findExisting shortens `there` to the part that exists, then each round lengthens it by one
    // name. With "C:\a\b\c" and only "C:\a" present it goes 4, 6, 8: "C:\a\b" and "C:\a\b\c" are
    // made, both for the same `whom_`.
    Rc make() {
        std::size_t there = path_.size();
        if (const Rc rc = findExisting(there); rc.failed()) return rc;
        while (there < path_.size()) {
            // The search starts one behind `there`, or it would find the same backslash again.
            // After the last name npos becomes the path's length, which ends the loop.
            there = std::min(path_.find(u'\\', there + 1), path_.size());
            const std::u16string_view directory = path_.substr(0, there);
            const Rc rc = fioMakeDirectory(directory, whom_);
            // Somebody else may have made this level since findExisting looked, so that doesn't
            // stop the descent.
            if (rc.failed() && rc != rc::alreadyExists) {
                static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20523, rc, directory));
                return fail(rc == rc::accessDenied ? rc::directoryNotMade : rc, directory);
            }
        }
        return {};
    }
    std::u16string_view failedAt() const { return failedAt_; }

private:
    // Cuts the path down to the part that exists.
    Rc findExisting(std::size_t& end) {
        while (end > fixed_) {
            const std::u16string_view directory = path_.substr(0, end);
            DWORD error = 0;
            const DWORD attributes = uc_GetFileAttributes(directory, error);
            if (!error) return leadsToDirectory(directory, attributes) ? Rc() : fail(rc::notDirectory, path_);
            // Only these two codes mean that something is missing, here or further up. After
            // another one, such as a denied access, nobody knows what is there, so the search
            // stops.
            if (error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND)
                return fail(TransWin32RC(error, u"fioMkDirPath(): GetFileAttributes"), directory);
            const std::size_t cut = directory.rfind(u'\\');
            const std::size_t name = cut == directory.npos ? 0 : cut + 1;
            // Only missing names are measured, as an existing one has returned by now: 255
            // characters pass, 256 fail.
            if (end - name > longestName) return fail(rc::nameTooLong, directory.substr(name));
            end = cut == directory.npos ? 0 : std::max(cut, fixed_);
        }
        return {};
    }
    Rc fail(Rc rc, std::u16string_view where) {
        failedAt_ = where;
        return rc;
    }

    std::u16string_view path_, failedAt_;
    std::size_t fixed_;
    DirectoryFor whom_;
};

}  // namespace

// Each round takes one backslash and one name off the front. "\a\b" is used up after two rounds
// and passes, as does an empty path; "\a\\b" and "\a\" fail because a name comes out empty.
bool fioIsPlainPath(std::u16string_view path) {
    while (!path.empty()) {
        if (path[0] != u'\\') return false;
        path.remove_prefix(1);
        const std::u16string_view name = path.substr(0, path.find(u'\\'));
        // The length must be given: the first character is NUL, and without a length the view
        // would end before it and refuse nothing.
        constexpr std::u16string_view notInNames(u"\0/:", 3);
        if (name.empty() || name == u"." || name == u".." || name.find_first_of(notInNames) != name.npos)
            return false;
        path.remove_prefix(name.size());
    }
    return true;
}

DirectoryFor fioDirectoryFor(const fileSpec_t& spec) {
    constexpr std::uint32_t securedObjects =
        0x20 | 0x40 | 0x80 | 0x100 | 0x800 | 0x8000 | 0x20000 | 0x40000 | 0x200000;
    return spec.objType & securedObjects ? DirectoryFor::owner : DirectoryFor::everybody;
}

Rc fioMkDirPath(const fileSpec_t& spec, std::u16string* failedAt) {
    if (spec.hl.size() < 2) return {};  // the root of the file space
    const std::u16string path = fmGetPathName(fmResolved(spec));
    ZAR_TRACE(TR_FILEOPS, "fioMkDirPath(): Making path %s\n", path);
    std::u16string_view where = path;
    Rc rc;
    if (!fioIsPlainPath(spec.hl)) {
        rc = rc::invalidParameter;
    } else if (path.size() > longestPath) {
        rc = rc::pathTooLong;
    } else {
        // `hl` counts as the tail of the path: of 10 characters with an `hl` of 4, the first 6 are
        // fixed.
        PathMaker maker(path, path.size() - spec.hl.size(), fioDirectoryFor(spec));
        rc = maker.make();
        where = maker.failedAt();
    }
    // `where` looks into the local `path`, so it is copied while that still lives.
    if (rc.failed() && failedAt) *failedAt = where;
    return rc;
}

// Makes something only after rc::notFound. With `hl` "\a" and `ll` "\b", a directory needs "\a\b",
// any other object just "\a".
Rc fioMakeObjectPath(const fileSpec_t& spec, const attrib_t& attrib) {
    const Rc found = fioCheckFileAccess(spec);
    if (found != rc::notFound) return found;
    fileSpec_t parent = spec;
    if (objectType::isDirectory(attrib.type)) parent.hl = spec.hl.str().append(spec.ll);
    return fioMkDirPath(parent);
}

Rc fioMakeDirs(std::u16string_view path) {
    const bool drive = path.size() > 1 && path[1] == u':';
    // In "\\host\share\x" the fixed part ends at index 6, behind the host; without a backslash
    // there the path is refused.
    const std::size_t host = path.starts_with(u"\\\\") ? path.find(u'\\', 2) : 0;
    if (path.empty() || host == path.npos) return rc::refused;
    return PathMaker(path, drive ? 2 : host, DirectoryFor::everybody).make();
}

// Empty means no descriptor of its own: the fioMakeDirectory for paths then passes null, and
// Windows applies its default rights.
static std::vector<BYTE> securityFor(DirectoryFor whom) {
    if (whom == DirectoryFor::everybody) return {};
    return whom == DirectoryFor::owner ? ownerOnlyDirectorySecurity() : unfinishedFolderSecurity();
}

Rc fioMakeDirectory(std::u16string_view path, DirectoryFor whom) {
    const std::vector<BYTE> descriptor = securityFor(whom);
    const SECURITY_ATTRIBUTES security{descriptor, true};
    DWORD error = 0;
    const bool made = uc_CreateDirectory(path, error, descriptor.empty() ? nullptr : &security);
    ZAR_TRACE(TR_FILEOPS, "fioMakeDirectory():  Exit, dwRC '%d'\n", error);
    return made ? Rc() : TransWin32RC(error, u"fioMakeDirectory:uc_CreateDirectory");
}

Rc fioMakeDirectory(const Folder& in, std::u16string_view name, DirectoryFor whom, FolderPtr& made) {
    DWORD error = 0;
    made = makeFolder(in, name, securityFor(whom), error);
    // FAT refuses the sticky bit, and where its folders are their owner's alone that one can't be made.
    if (error == ERROR_PRIVILEGE_NOT_HELD && whom == DirectoryFor::restore)
        made = makeFolder(in, name, securityFor(DirectoryFor::owner), error);
    // Success is judged by `made`, so a privilege error left from the first attempt does no harm.
    if (error == ERROR_FILE_INVALID) return rc::folderExchanged;
    return made ? Rc() : TransWin32RC(error, u"fioMakeDirectory:makeFolder");
}

}  // namespace zar
