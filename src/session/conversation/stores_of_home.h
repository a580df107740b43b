// What a home knows of the stores that it has used, in its file "known-stores". Disks go from hand to hand,
// and say of themselves what their last holder likes. Each line begins with the identity of a store:
//
//     3b4ce0ce93e61c64 at /mnt/disk/backups    this home had backups there
//     3b4ce0ce93e61c64 disk 4711 /mnt/disk     ... on the disk that was mounted there
//     3b4ce0ce93e61c64 own                     all of it was begun here
//     3b4ce0ce93e61c64 own ANNA-PC             ... or the backups of this node
//     3b4ce0ce93e61c64 seen 8 NAME             how far NAME in there had come
//     3b4ce0ce93e61c64 sealed NAME             NAME in there had a sealed note
//     3b4ce0ce93e61c64 unsealed NAME           ... and lost it to somebody
//     3b4ce0ce93e61c64 key 5f03a2c1            ... who has put one with this other key in its place; or the
//                                              home that changes what lies there, and has none
//     3b4ce0ce93e61c64 closed NAME             this home has changed NAME without the key of its note
//     3b4ce0ce93e61c64 rescue 0f3a... ANNA-PC  ... and has put these programs beside them (recovery_client.h)
//     3b4ce0ce93e61c64 changed NAME            somebody without the key has changed something there
//     3b4ce0ce93e61c64 anew NAME               this home has begun to make its catalogue anew
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// Small files that hold a note in each line. Throws std::system_error when the disk does not give one that is
// there.
std::string textOf(const std::string& path);

struct StoreFact {
    std::string store, kind, about;
    std::uint64_t number = 0;  // of "disk" and "seen"

    bool operator==(const StoreFact&) const = default;
    std::string line() const;
    // Then there is one of them: a folder has one store, and a place one disk.
    bool isAboutSame(const StoreFact& other) const;
};

class StoreFacts : public std::vector<StoreFact> {
public:
    const StoreFact* find(std::string_view kind, std::string_view about) const;
    bool knows(std::string_view store) const;
    // Whether this home has begun the backups of this node; without one, the whole store.
    bool isOwn(std::string_view store, std::u16string_view node = {}) const;
    // Whether it lies where this home has had another one, and was never used by it.
    bool isStrangeAt(std::string_view folder, std::string_view store) const;
    // Somebody has put an earlier state in the place of a store: what came since is not in it.
    bool isEarlier(std::string_view name, std::uint64_t next) const;
    void put(StoreFact fact);  // in the place of what was known of the same
};

class StoresOfHome {
public:
    explicit StoresOfHome(const std::string& home) : home_(home), file_(home + "/known-stores") {}

    // A store's key tells which one it is, and only to who has had it.
    static std::string identityOf(const std::string& store);
    static constexpr const char* withoutKey = "-";
    // Used by an earlier version, which has noted in the store alone what this home had written there.
    static constexpr const char* toBeAsked = "?";
    static StoreFact own(const std::string& store, std::u16string_view node = {});

    StoreFacts facts() const;  // throws as textOf does
    // Others who change it wait meanwhile. The file is the old one or the new one, whole.
    Rc change(const std::function<void(StoreFacts&)>& edit) const;
    const std::string& file() const { return file_; }

private:
    const std::string home_, file_;
};

}  // namespace zar
