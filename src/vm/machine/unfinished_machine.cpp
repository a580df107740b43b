#include "vm/machine/unfinished_machine.h"

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "platform/files/files.h"
#include "system/paths/file_removal.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

constexpr std::u16string_view folder = u"\\unfinished";

}  // namespace

Rc UnfinishedMachine::begin(const clientOptions& options, std::u16string_view uuid) {
    const std::u16string place = options.vmBackDir + std::u16string(folder);
    if (const Rc rc = psFileCreateDir(place); rc.failed()) return rc;
    file_ = place + u'\\' + std::u16string(uuid);
    do {  // somebody who clears up may just take it away
        lock_.close();
        if (const Rc rc = lock_.open(file_); rc.failed()) return rc;
        if (const Rc rc = lock_.lock(psLockFile::Wait::tenSeconds); rc.failed()) return rc;
    } while (!lock_.isAt(file_));
    return {};
}

void UnfinishedMachine::end() {
    if (file_.empty()) return;
    (void)psFileRemove(file_);
    lock_.close();
    file_.clear();
}

void UnfinishedMachine::removeLeft(const clientOptions& options) {
    const std::u16string place = options.vmBackDir + std::u16string(folder);
    if (!psFileExists(place)) return;
    WIN32_FIND_DATAW found;
    const HANDLE search = FindFirstFileW((place + u"\\*").c_str(), &found);
    if (search == INVALID_HANDLE_VALUE) return;
    do {
        const std::u16string uuid = found.cFileName;
        if (uuid == u"." || uuid == u"..") continue;
        UnfinishedMachine left;
        if (left.lock_.open(place + u'\\' + uuid).failed() || left.lock_.lock(psLockFile::Wait::no).failed()) continue;
        Reference vm = nullptr;
        if (visdk()->visdkFindVmByUuid(vimP(), uuid, vm, false).ok() && vm &&
            visdk()->visdkDestroy(vimP(), vm).failed())
            continue;
        left.file_ = place + u'\\' + uuid;  // goes with it
    } while (FindNextFileW(search, &found));
    FindClose(search);
    (void)RemoveDirectoryW(place.c_str());
}

}  // namespace zar
