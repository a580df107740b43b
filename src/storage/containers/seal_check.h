// Whether what clients have enciphered still opens with their keys, where those are known: then it is what
// they have sent, and lies where they have sent it. Checksums tell only what this store was given.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "reduction/sealing/sealed_note.h"
#include "reduction/sealing/sealer.h"
#include "reduction/sealing/strange_salts.h"
#include "storage/catalogue/catalogue.h"
#include "storage/containers/containers.h"

namespace zar {

class SealCheck {
public:
    SealCheck(const ContainerStore& containers, ObjectCatalogue& catalogue, const std::vector<Secret>& keys)
        : containers_(containers), catalogue_(catalogue), texts_(keys) {}

    // Of a version whose stream is sound. 0 also for what is not sealed, or with a key that is not known
    // here.
    Rc check(std::uint64_t version);
    // Whether the one that was looked at last lies readable, and its client enciphers such files. Once.
    bool takeExposed() { return std::exchange(isExposed_, false); }
    // Whether something was sealed when its file space had a note, and it has none.
    bool isNoteLost() const { return isNoteLost_; }
    // Asks the newest files of these file spaces for that alone. Needs no key.
    Rc findLostNote(const std::set<std::uint32_t>& fileSpaces);
    // So many are enciphered with a key that is not known here, or in the older form.
    std::uint64_t unopened() const { return unopened_; }

private:
    // Gives the data as it came, until rc::finished is answered.
    Rc readData(const StoredVersion& version, const std::function<Rc(ByteView)>& take);
    Rc begin(ByteView header, const StoredVersion& version, bool& isSealed);
    Rc noteReadable(const StoredVersion& version);
    bool findKey(const SealHeader& header, SealingKey& key);

    const ContainerStore& containers_;
    ObjectCatalogue& catalogue_;
    const std::vector<Secret>& texts_;
    SealingKeys keys_;
    StrangeSalts strange_;
    ContainerStore::Reader reader_;
    Unsealer unsealer_;
    std::uint64_t unopened_ = 0;
    bool isExposed_ = false, isNoteLost_ = false;
    std::map<std::uint32_t, EncipheredNames> notes_;  // by file space
    bool wasEnciphered_ = false;                      // as the version's attributes tell
    std::uint64_t mark_ = 0;
    std::vector<std::uint8_t> room_, verbs_;
};

}  // namespace zar
