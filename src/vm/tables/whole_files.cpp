#include "vm/tables/whole_files.h"

#include "base/files/files.h"
#include "base/files/whole_file.h"
#include "base/trace/instrumentation.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "vm/tables/codes.h"

namespace zar {

Rc readWholeFile(std::u16string_view path, std::size_t limit, std::vector<std::uint8_t>& bytes) {
    const Rc rc = psReadWholeFile(path, bytes, limit);
    const bool isNone = rc == rc::notFound || rc == rc::pathNotFound || rc == rc::limitReached;
    return isNone ? rc::tablesDamaged : rc;
}

Rc writeWholeFile(std::u16string_view path, std::initializer_list<std::span<const std::uint8_t>> parts) {
    const InstrInterval timed(InstrCategory::vmControlFileIo);
    FileHandle file;
    if (Rc rc = psFileOpen(file, path, GENERIC_WRITE, 0, CREATE_ALWAYS); rc.failed()) return rc;
    for (const auto& part : parts)
        if (Rc rc = psFileWrite(file, part); rc.failed()) return rc;
    return file.close();
}

}  // namespace zar
