// Out of a stream back into the object: takes the stream in pieces of any size.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/sdb_vector.h"
#include "filedata/data_handle.h"

namespace zar {

class StreamWriter {
public:
    explicit StreamWriter(DataHandle& object) : object_(object) {}

    Rc write(ByteView bytes);

    // A main header comes next, or a stream data header that holds it. rc::writeFailed when
    // the part before it ended inside a block.
    Rc expectPart();

    // Bytes without any header follow: a piece of the file's data.
    Rc beginFileData(std::uint64_t size);

    // In place of the file's data, whose header has come: the first `size` bytes of another file.
    Rc copyFileData(const FileHandle& from, std::uint64_t size, const FileCopyNews& copied);

    // After the last byte. rc::writeFailed when the stream ends inside a block, or before
    // the data of a file that has some.
    Rc end();

private:
    Rc takeMainHeader(std::uint8_t version);
    Rc takeHeader(ByteView& bytes);
    std::size_t headerSize() const;
    Rc takeBlock(ByteView& bytes);
    Rc beginBlock(BlockType type, std::uint64_t size);
    Rc closeMechanism();
    bool lacksData() const;

    DataHandle& object_;
    std::uint8_t version_ = 0;
    bool mainHeaderDue_ = true;
    bool dataPart_ = false;  // the metadata ended, or the caller said so

    std::array<std::uint8_t, 12> header_{};  // being put together
    std::size_t headerLength_ = 0;

    const SdbRow* row_ = nullptr;
    std::unique_ptr<Mechanism> mechanism_;  // stays for blocks of the same kind
    std::uint64_t left_ = 0;                // bytes of the block in progress
    bool ended_ = false;                    // the stream's own end mark came
    bool fileDataSeen_ = false;
    bool dataSeen_ = false;  // of any kind
};

}  // namespace zar
