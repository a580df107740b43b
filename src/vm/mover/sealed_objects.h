// Objects of machines that are enciphered before they leave the computer. A disk in use is read in small
// parts, so its data is sealed in pieces of one size, which are not packed, behind the usual header
// (reduction/sealing/seal_format.h). The server takes all of that for plain data.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/sealing/seal_format.h"
#include "reduction/sealing/sealed_names.h"
#include "reduction/sealing/sealer.h"
#include "wire/restore_verbs.h"

namespace zar {

class SessionObject;

// Those that the server has told of in this process. One session asks for them, and others read them.
class SealedObjects {
public:
    using Header = std::array<std::uint8_t, SealHeader::size>;
    struct Object {
        std::u16string node, fs, hl, ll;
        std::uint64_t size = 0;  // of its plain data
        std::optional<Header> header = std::nullopt;
    };

    void add(std::uint64_t id, Object object);
    void setHeader(std::uint64_t id, const Header& header);
    std::optional<Object> find(std::uint64_t id) const;

private:
    mutable std::mutex mutex_;
    std::map<std::uint64_t, Object> objects_;
};

// Whether the options want objects to be enciphered.
bool VmIsEncryptionEnabled(const SessionObject& session);
// Empty for data that stays readable. rc::enciphered where the server keeps the keys,
// rc::encryptionKeyMissing when nobody has chosen one.
Rc VmKeyForNewData(const SessionObject& session, Secret& key);
// The key of the object that begins with this header: one that is known here, or that somebody types.
// rc::encryptionKeyMissing, rc::encryptionKeyWrong, or rc::sealedElsewhere for what was another object.
Rc findKeyOf(SessionObject& session, const SealedObjects::Object& object, SealedKey& key);

class ObjectSealer {
public:
    using Output = std::function<Rc(ByteView)>;

    ObjectSealer() = default;
    ~ObjectSealer() { wipe(key_.data(), key_.size()); }
    ObjectSealer(const ObjectSealer&) = delete;
    ObjectSealer& operator=(const ObjectSealer&) = delete;

    static std::uint64_t sealedSize(std::uint64_t plain);

    Rc begin(const Secret& text, const ObjectPlaceNames& names, const Output& output);
    Rc put(ByteView bytes, const Output& output);
    Rc end(const Output& output);

private:
    Rc seal(Piece piece, const Output& output);

    SealedKey key_{};
    std::uint64_t number_ = 0;
    std::vector<std::uint8_t> held_;  // it may be the last one
    std::vector<std::uint8_t> sealed_;
};

// Makes the wanted parts of an object out of the pieces that they lie in.
class SealedParts {
public:
    SealedParts() = default;
    ~SealedParts() { wipe(key_.data(), key_.size()); }
    SealedParts(const SealedParts&) = delete;
    SealedParts& operator=(const SealedParts&) = delete;

    // The next bytes of what was asked for, whatever part they are in.
    using Fill = std::function<Rc(std::span<std::uint8_t>)>;

    // What has to be asked for, and comes in this order.
    std::vector<ObjectPart> begin(const SealedKey& key, std::uint64_t size,
                                  std::span<const ObjectPart> wanted);
    // False when there is no other.
    bool nextPart();
    std::uint64_t left() const { return left_; }  // of the part
    Rc read(std::span<std::uint8_t> room, const Fill& fill);

private:
    struct Run {
        std::uint64_t first = 0, last = 0;  // pieces
    };
    Rc load(std::uint64_t piece, const Fill& fill);
    std::uint64_t plainSize(std::uint64_t piece) const;

    std::uint64_t size_ = 0;
    std::vector<ObjectPart> wanted_;
    std::size_t next_ = 0;
    std::uint64_t at_ = 0, left_ = 0;
    std::vector<Run> runs_;
    std::size_t run_ = 0;
    SealedKey key_{};
    Unsealer unsealer_;
    std::optional<std::uint64_t> loaded_;
    std::vector<std::uint8_t> sealed_, plain_;
};

}  // namespace zar
