/*
 * Builds a restored machine's folder under a second name and gives it its place only at the end,
 * so that the old machine stays until then. make() clears leftovers and creates the folder,
 * fileBelow() gives the paths of files below a folder, and complete() swaps the names. As long as
 * isMade_ is set, the destructor removes what lies under the second name.
 */
#include "vm/exported/new_folder.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/exchange.h"
#include "system/paths/file_removal.h"
#include "vm/described/folder_machines.h"

namespace zar {

NewFolder::NewFolder(std::u16string_view parent, std::u16string_view name)
    : place_(std::u16string(parent) + u'\\' + std::u16string(name)),
      beside_(std::u16string(parent) + u'\\' + std::u16string(unfinishedMachine) + std::u16string(name)),
      old_(beside_ + u"-old") {}

NewFolder::~NewFolder() {
    if (isMade_) static_cast<void>(psFileRemoveDirEx(beside_));
}

Rc NewFolder::make() {
    // A restore that was killed between the two names: the old machine has its own again.
    if (psFileExists(old_) && !psFileExists(place_))
        if (const Rc rc = psFileRename(old_, place_); rc.failed()) return rc;
    // An old_ that still exists here has a place_ next to it, so it is no longer the only copy.
    for (const std::u16string& left : {beside_, old_})
        if (psFileExists(left))
            if (const Rc rc = psFileRemoveDirEx(left); rc.failed()) return rc;
    const Rc rc = psFileCreateDir(beside_);
    isMade_ = rc.ok();
    return rc;
}

std::u16string fileBelow(std::u16string_view folder, std::u16string_view relative) {
    std::u16string path(folder);
    std::u16string_view rest = relative;
    while (const auto name = StrTok(rest, u"\\")) {
        if (*name == u"." || *name == u".." || name->find_first_of(u":/") != npos) return {};
        path.append(u"\\").append(*name);
    }
    if (path == folder) return {};
    return psFileCreateDirOK(path.substr(0, path.rfind(u'\\'))) ? path : std::u16string();
}

Rc NewFolder::complete() {
    if (!psFileExists(place_)) {
        const Rc rc = psFileRename(beside_, place_);
        isMade_ = rc.failed();
        return rc;
    }
    const DWORD error = exchangeNames(beside_, place_);
    if (error == 0) {
        // beside_ now names the old machine. If removing it fails, the next make() clears it.
        isMade_ = false;
        return psFileRemoveDirEx(beside_);
    }
    if (error != ERROR_NOT_SUPPORTED) return TransWin32RC(error, u"NewFolder::complete()");
    if (const Rc rc = psFileRename(place_, old_); rc.failed()) return rc;
    if (const Rc rc = psFileRename(beside_, place_); rc.failed()) {
        // If this fails too, the next make() does it: old_ is there and place_ is not.
        static_cast<void>(psFileRename(old_, place_));
        return rc;
    }
    isMade_ = false;
    return psFileRemoveDirEx(old_);
}

}  // namespace zar
