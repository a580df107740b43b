/*
 * Writes new content to a temporary file in the target's directory and renames it over the target
 * at commit. The order is begin, write, commit. Failures on the way are collected, and any of them
 * keeps the rename from happening. The destructor removes whatever was not committed.
 */
#include "base/files/file_replacement.h"

#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/files/unfinished_files.h"
#include "platform/security/changed_security.h"
#include "platform/security/security.h"
#include "platform/text/text.h"

namespace zar {

namespace {

constexpr SECURITY_INFORMATION protection =
    OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION;

// Gives the new file the owner and the readers of the old one.
Rc copyProtection(std::u16string_view from, const FileHandle& to) {
    FileHandle old;
    // Asks only for the right to read the descriptor and shares everything, so as not to disturb
    // others who have the old file open. A file that is missing has nothing to copy, which counts
    // as success.
    const Rc opened = psFileOpen(old, from, READ_CONTROL,
                                 FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING);
    if (opened.failed()) return opened == rc::notFound ? Rc() : opened;
    std::vector<BYTE> descriptor;
    DWORD needed = 0;
    // The first call has an empty buffer and learns the size needed. It is a loop because the
    // descriptor may grow between two calls.
    while (!GetKernelObjectSecurity(old.get(), protection, descriptor, &needed)) {
        const DWORD error = GetLastError();
        if (error != ERROR_INSUFFICIENT_BUFFER) return TransWin32RC(error, u"GetKernelObjectSecurity");
        descriptor.resize(needed);
    }
    // A program that runs with its owner's rights had them for what was in it.
    if (givesSpecialRights(descriptor)) descriptor = withoutSpecialRights(descriptor);
    // A file of another owner keeps at least its readers.
    if (SetKernelObjectSecurity(to.get(), protection, descriptor) ||
        SetKernelObjectSecurity(to.get(), DACL_SECURITY_INFORMATION, descriptor))
        return {};
    return TransWin32RC(GetLastError(), u"SetKernelObjectSecurity");
}

}  // namespace

FileReplacement::~FileReplacement() {
    discard();
}

void FileReplacement::discard() {
    static_cast<void>(file_.close());
    DWORD ignored = 0;
    // The name is emptied as it is used, so a second call deletes nothing.
    if (!beside_.empty()) uc_DeleteFile(std::exchange(beside_, {}), ignored);
}

Rc FileReplacement::begin(std::u16string_view name, Readers readers, Folder folder) {
    discard();
    failure_ = {};
    // A link stays: what it leads to gets the new content. One that another user has put there goes.
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(name, ignored);
    // What is written to a pipe or a device should not take its place.
    if (attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DEVICE) return rc::accessDenied;
    const bool isLink = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_REPARSE_POINT;
    // A rename over a link would replace the link itself, so the path it leads to is worked out
    // first.
    path_ = isLink ? fileToReplace(name) : std::u16string(name);
    const std::u16string_view path = path_;
    const std::size_t end = path.rfind(u'\\');
    // The new file must lie in the same directory, so that the rename does not have to cross
    // volumes. For "a\b.txt" this is "a", for "b.txt" it is ".".
    const std::u16string_view directory = end == path.npos ? u"." : path.substr(0, end);
    // A link that leads nowhere has no readers.
    const DWORD there = uc_GetFileAttributes(path, ignored);
    // Only a file that did not exist gets the usual access. Otherwise the new one starts out for
    // its owner alone and is opened to the old readers later, so it is not readable more widely in
    // between.
    const bool fresh = readers == Readers::asBefore &&
                       (there == INVALID_FILE_ATTRIBUTES || there & FILE_ATTRIBUTE_REPARSE_POINT);
    if (folder == Folder::anybodys) removeUnfinishedFiles(directory);
    const Rc rc =
        psCreateTempFile(file_, beside_, directory, fresh ? TempFileFor::asUsual : TempFileFor::owner);
    if (rc.ok() && folder == Folder::anybodys) {
        std::u16string named = std::u16string(directory) + u'\\' + toUtf16(unfinishedFileName());
        holdUnfinishedFile(file_.get());
        // If this rename fails, the file keeps its first name and the work goes on.
        if (uc_MoveFileEx(beside_, named, 0, ignored)) beside_ = std::move(named);
    }
    // A failure here is not returned but noted: it comes out at the next write or at commit, and
    // the old file stays.
    if (rc.ok() && !fresh && readers == Readers::asBefore) failure_.note(copyProtection(path, file_));
    return rc;
}

Rc FileReplacement::write(std::span<const std::uint8_t> bytes) {
    failure_.note(psFileWrite(file_, bytes));
    return failure_.result();
}

Rc FileReplacement::write(std::string_view text) {
    return write({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

Rc FileReplacement::commit() {
    // The content must be on the disk before the rename, or a crash could leave the new name with
    // incomplete data.
    if (failure_.result().ok()) failure_.note(psFileSync(file_));
    // Closed even after a failure, and before the rename; an error on closing also prevents the
    // rename.
    failure_.note(file_.close());
    if (failure_.result().ok()) {
        DWORD error = 0;
        if (uc_MoveFileEx(beside_, path_, MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH, error))
            beside_.clear();
        else
            failure_.note(TransWin32RC(error, u"FileReplacement::commit"));
    }
    // After a successful rename the name beside is empty, so this removes the temporary file only
    // when something failed.
    discard();
    return failure_.result();
}

Rc replaceFile(std::u16string_view path, std::span<const std::uint8_t> bytes,
               FileReplacement::Readers readers) {
    FileReplacement replacement;
    if (const Rc rc = replacement.begin(path, readers); rc.failed()) return rc;
    // An early return leaves the clearing up to the destructor of the replacement.
    if (const Rc rc = replacement.write(bytes); rc.failed()) return rc;
    return replacement.commit();
}

Rc replaceFile(std::u16string_view path, std::string_view text, FileReplacement::Readers readers) {
    return replaceFile(path, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, readers);
}

}  // namespace zar
