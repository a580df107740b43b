// Folders that one run gives up while another one stores something in them. Clients look for files only in
// folders that the server has: such a folder is there again once a run has ended, and the next one finds it
// to be gone with all that is in it. The server ends nothing that no client has looked for.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class LeftFolders {
public:
    explicit LeftFolders(SqlDatabase& sql) : sql_(sql) {}

    // Inside the transaction that ends the folder. What is in it may be about to follow.
    Rc noteEnded(const ObjectKey& folder);
    // Something changes in the directory of this object, or comes into it.
    Rc noteUsed(const ObjectKey& object, std::int64_t directory);
    // When a run has ended. Answers with the versions that are active again: their containers tell it.
    Rc bringBack(std::uint32_t fileSpace, std::vector<std::uint64_t>& versions);

private:
    struct Folder {
        std::uint64_t version = 0;  // the newest; 0: the server has never had one
        bool isEnded = false;
        std::vector<std::uint8_t> above;  // the path where it lies
    };
    Rc findFolder(std::uint32_t fileSpace, ByteView path, Folder& folder);
    bool hasActive(std::int64_t directory, Rc& rc);
    Rc note(std::uint32_t fileSpace, std::int64_t directory);
    Rc bringBackAbove(std::uint32_t fileSpace, std::int64_t directory, std::vector<std::uint64_t>& versions);

    SqlDatabase& sql_;
};

}  // namespace zar
