// Takes back what the sender did to the data of an object: enciphered it, compressed it, and
// said so in front.
//
//     DataTransformer transformer(restObj, [&](ByteView plain) { return write(plain); });
//     transformer.begin(entry);                     for each object
//     rc = transformer.put(bytes);                  as they arrive, in pieces of any size
//     rc = transformer.finish();                    after the last one
//
//   data flag   1 byte   0 plain, 1 to 127 compressed, from 128 on a header follows:
//   version     1        2 to 5; of 6 seal_format.h tells the rest
//   compression 1        0 and 3: none, any other: LZW
//   encryption  1        a cipher's bit; 0x80: the key can be tested
//   writer      2        build, modification
//   check       4        big-endian, in version 2 little-endian. From version 5 on the key's
//                        check value, before that a hash of the first 10 bytes
//   chunks      1        in versions 4 and 5
//
// Plain bytes are handed on where they lie.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "base/secret.h"
#include "base/text/bytes.h"
#include "filedata/codes.h"
#include "reduction/cipher.h"
#include "reduction/sealing/sealer.h"
#include "restore/codes.h"
#include "restore/receiving/decryption_key.h"
#include "restore/restore_object.h"

namespace zar {

enum class Expansion : bool { now, later };

class DataTransformer {
public:
    using Output = std::function<Rc(ByteView)>;

    DataTransformer(restoreObj& restObj, Output output);

    // The entry stays until the object ends. `ownKey`: it came with the password of its key. With
    // Expansion::later compressed data is handed on as it is, and isCompressed() tells.
    void begin(const restListEntry& entry, Secret ownKey = {}, Expansion expansion = Expansion::now);
    // The object comes without anything in front.
    void beginPlain();

    // Nothing of an object comes out before its key is known to fit, where that can be told, and of a sealed
    // one nothing that is not proven: rc::sealBroken, or rc::sealedElsewhere for what belongs to another.
    // rc::streamUnknown for a header that nobody knows, rc::cipherUnknown, the failures of
    // DecryptionKeys::find, those of expander and cipher, and what the output answers.
    Rc put(ByteView bytes);

    // The data ends here, or one of its parts: the rest comes out. Another part may bring a
    // header of its own.
    Rc finish();

    // The bytes that follow are a chunk, treated by itself.
    Rc beginChunk(bool compressed);

    bool isCompressed() const { return compressed_; }
    // Some of the object came readable.
    bool wasReadable() const { return wasReadable_; }

private:
    enum class Expect : std::uint8_t { header, headerOrData, data };

    std::size_t headerSize() const;
    Rc takeHeader(ByteView& bytes);
    Rc useHeader();
    Rc unseal();
    Rc decrypt(Piece piece, ByteView bytes);
    Rc expand(ByteView bytes);
    Rc endExpanding();
    Rc putHole(std::uint64_t size);

    restoreObj& restObj_;
    const Output output_;
    DecryptionKeys keys_;

    Expect expect_ = Expect::data;
    std::array<std::uint8_t, SealHeader::size> header_{};  // being put together
    std::size_t held_ = 0;

    bool compressed_ = false;
    bool expanding_ = false;  // the expander holds a stream
    Expansion expansion_ = Expansion::now;
    Secret ownKey_;
    KeyCheck check_;
    std::unique_ptr<Crypto> cipher_;
    const restListEntry* entry_ = nullptr;
    bool sealed_ = false;
    bool wasReadable_ = false;
    bool hasParts_ = false, isWhole_ = false;  // a sealed object is one part, and nothing follows it
    Unsealer unsealer_;
    bool encrypted_ = false;
    bool keyFound_ = false;
    bool keyProven_ = false;
    std::vector<std::uint8_t> decrypted_;
};

}  // namespace zar
