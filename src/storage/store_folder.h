// The folder of a store. It is opened once, and as long as it is open all that the store has is found in it:
// who may exchange its name meanwhile leads nobody to other backups.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/files/folder.h"

namespace zar {

// Whether its path leads elsewhere by now, or nowhere. One that can't be asked may still lead there.
bool hasLeft(const Folder& folder);

class StoreFolder {
public:
    explicit StoreFolder(std::u16string_view path) : path_(path) {}

    // Makes what is missing. One that was there already may be anybody's: who asks whose it is asks of what
    // is open now.
    Rc open();
    bool isNew() const { return isNew_; }
    void close() { folder_ = nullptr; }
    // Null while it is closed.
    const FolderPtr& opened() const { return folder_; }

    // For people.
    const std::u16string& path() const { return path_; }
    // For all calls: good as long as the folder is open. Before that it is found by its path.
    std::u16string nameOf(std::u16string_view name) const;

    std::string linuxName() const;  // the same of the folder itself, for the system

private:
    FolderPtr make(DWORD& error) const;

    std::u16string path_;
    FolderPtr folder_;
    bool isNew_ = false;
};

}  // namespace zar
