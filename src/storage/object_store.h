// One directory in which a storage server keeps everything:
//
//     catalogue.db   what there is, see catalogue.h
//     data\          the containers, see containers.h
//     key            see key_vault.h
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "storage/catalogue.h"
#include "storage/containers.h"
#include "storage/key_vault.h"

namespace zar {

class ObjectStore {
public:
    ObjectStore(std::u16string_view directory, std::uint64_t containerSize);

    // Makes what is missing, and cuts off what a server left unfinished that was killed.
    Rc open();
    void close();
    const std::u16string& directory() const { return directory_; }

    CataloguePool catalogues;
    ContainerStore containers;
    KeyVault vault;

private:
    const std::u16string directory_;
    std::mutex mutex_;
    bool open_ = false;
};

}  // namespace zar
