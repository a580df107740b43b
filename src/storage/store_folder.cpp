/*
 * Opens a store's folder, making it when its path isn't found, and keeps it open, so that names
 * are then built from the open folder. Until open() succeeds, and again after close(), nameOf()
 * and linuxName() build on the path instead.
 */
#include "storage/store_folder.h"

#include "base/files/files.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/file_identity.h"
#include "platform/files/new_folder.h"
#include "platform/names/path_map.h"
#include "platform/security/security.h"

namespace zar {

bool hasLeft(const Folder& folder) {
    const Folder::Identity own = folder.identity();
    return FileIdentity{own.volume, own.number}.hasLeft(LinuxPath(folder.path() + u'\\').c_str());
}

// Held from the moment when it is made. What lies in it was protected where it came from.
FolderPtr StoreFolder::make(DWORD& error) const {
    const std::size_t name = path_.rfind(u'\\') + 1;
    (void)psFileCreateDir(path_.substr(0, name - 1));
    const FolderPtr above = Folder::open(path_.substr(0, name), Folder::Links::follow, error);
    return above ? makeFolder(*above, path_.substr(name), ownerOnlyDirectorySecurity(), error) : nullptr;
}

Rc StoreFolder::open() {
    DWORD error = 0;
    for (int tries = 0; !folder_ && tries < 2; ++tries) {  // another process may be quicker
        folder_ = Folder::open(path_, Folder::Links::follow, error);
        // If make() fails because another process was quicker, the second try opens that folder
        // and isNew_ is false again.
        isNew_ = !folder_ && error == ERROR_PATH_NOT_FOUND;
        if (isNew_) folder_ = make(error);
    }
    return folder_ ? rc::success : TransWin32RC(error, u"store");
}

std::u16string StoreFolder::nameOf(std::u16string_view name) const {
    std::u16string whole = folder_ ? folder_->nameOf(name) : path_ + u'\\' + std::u16string(name);
    if (name.empty()) whole.pop_back();
    return whole;
}

std::string StoreFolder::linuxName() const {
    return folder_ ? folder_->directory().path() : typedPathOf(path_);
}

}  // namespace zar
