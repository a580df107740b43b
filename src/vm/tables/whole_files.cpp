#include "vm/tables/whole_files.h"

#include "base/files/files.h"
#include "platform/files/files.h"
#include "vm/tables/codes.h"

namespace zar {
namespace {

constexpr Rc pathMissing{105};  // a folder on the way

}  // namespace

Rc readWholeFile(std::u16string_view path, std::size_t limit, std::vector<std::uint8_t>& bytes) {
    FileHandle file;
    Rc rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    if (rc == rc::notFound || rc == pathMissing) return rc::tablesDamaged;
    if (rc.failed()) return rc;
    std::uint64_t size = 0;
    if (rc = psFileSeekEx(file, 0, SeekFrom::end, &size); rc.failed()) return rc;
    if (rc = psFileSeekEx(file, 0); rc.failed()) return rc;
    if (size > limit) return rc::tablesDamaged;
    bytes.resize(size);
    std::size_t read = 0;
    if (rc = psFileReadFull(file, bytes, read); rc.failed()) return rc;
    return read == size ? rc::success : rc::tablesDamaged;
}

Rc writeWholeFile(std::u16string_view path, std::initializer_list<std::span<const std::uint8_t>> parts) {
    FileHandle file;
    if (Rc rc = psFileOpen(file, path, GENERIC_WRITE, 0, CREATE_ALWAYS); rc.failed()) return rc;
    for (const auto& part : parts)
        if (Rc rc = psFileWrite(file, part); rc.failed()) return rc;
    return file.close();
}

}  // namespace zar
