// Files that the file system itself enciphers. Nobody needs their key to back them up: the system gives their
// raw form, one run of bytes that holds data, named streams and who may read them, and makes a file of it
// again. Only an object with FILE_ATTRIBUTE_ENCRYPTED has one, so most machines are never asked.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "base/codes.h"
#include "base/text/bytes.h"

namespace zar {

// A file's raw form while it is read or written. What the system refuses is told here.
class RawEncryptedFile {
public:
    enum class For : std::uint32_t { reading = 0, making = 1 };

    RawEncryptedFile() = default;
    ~RawEncryptedFile();
    RawEncryptedFile(const RawEncryptedFile&) = delete;
    RawEncryptedFile& operator=(const RawEncryptedFile&) = delete;

    // rc::encryptionMissing where the system has no such files.
    Rc open(const std::u16string& name, For purpose);

    // All of it, in pieces. A failure of the caller's ends it and is the result.
    using Take = std::function<Rc(ByteView piece)>;
    Rc read(const Take& take);
    // Until there are no more bytes to give.
    using Give = std::function<Rc(std::span<std::uint8_t> room, std::size_t& count)>;
    Rc write(const Give& give);

private:
    std::u16string name_;
    void* context_ = nullptr;
};

// --- The raw form as an ordinary file ---

// Hears of every piece that was copied; a failure of it, such as rc::abortedByUser, ends the work.
using RawCopyNews = std::function<Rc(std::size_t bytes)>;

// Replaces the target, and leaves there what came before a failure.
Rc copyRawEfsToFile(const std::u16string& encrypted, const std::u16string& raw, std::uint64_t& size,
                    const RawCopyNews& news = {});
// There is no such file when `news` ended it.
Rc recreateEfsFileFromRaw(const std::u16string& raw, const std::u16string& encrypted,
                          const RawCopyNews& news = {});

}  // namespace zar
