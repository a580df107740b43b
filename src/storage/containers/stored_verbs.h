// Cuts a stored stream into the verbs that it was made of.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/digest.h"
#include "wire/header.h"

namespace zar {

class StoredVerbs {
public:
    // Reads the next bytes of the stream, all that the room takes.
    using Read = std::function<Rc(std::span<std::uint8_t> room)>;

    StoredVerbs(std::uint64_t length, Read read) : left_(length), read_(std::move(read)) {}

    bool atEnd() const { return left_ == 0 && ahead_ == 0; }
    // The next verb, at the start of the room. rc::ioFailure when there is none: the stream is damaged.
    Rc next(std::span<std::uint8_t> room, std::size_t& size);

private:
    Rc take(std::span<std::uint8_t> room);

    std::uint64_t left_;
    Read read_;
    std::array<std::uint8_t, extendedHeader> kept_{};  // of the verb behind, read with the last header
    std::size_t ahead_ = 0;
};

// Whether a verb that was read back is one that an object's data consists of.
bool isStoredVerb(const VerbView& verb);

// Where a piece belongs (pieces.h): a verb of hardly more than its header, which no client can send. The
// size of a file stands in front of its first piece; when that is all of it, the size is left out, so that
// what files have beside their pieces is the same for most.
void putPieceMark(std::vector<std::uint8_t>& stream, std::uint64_t pieceSize);
bool isPieceMark(const VerbView& verb);
void fillInSize(std::span<std::uint8_t> stream, std::uint64_t pieceSize);

// Compares the digest at the end of a stream with the data that the client has sent. A stream that holds
// metadata too, or travels compressed or enciphered, can only be checked by who restores it: it is taken.
class StreamDigest {
public:
    void begin();
    void add(const VerbView& verb);
    bool isThat(ByteView digest);

private:
    Digest md5_{DigestType::md5};
    bool isFirst_ = true, canTell_ = true;
};

}  // namespace zar
