/*
 * Clears the archive bit in the attribute through which ntfs-3g shows a file's Windows attributes,
 * and writes the other bits back as they were.
 */
#include "platform/files/archive_bit.h"

#include <fcntl.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/names/path_map.h"

namespace zar {

DWORD resetArchiveBit(std::u16string_view name, bool& isThere) {
    const LinuxPath path(name);
    const Descriptor opened(path.error() ? -1 : path.open(O_PATH | O_NOFOLLOW));
    const ObjectRef object(opened.number(), true);
    DWORD attributes = 0;
    constexpr char where[] = "system.ntfs_attrib";
    isThere = opened.open() && object.attribute(where, &attributes, sizeof attributes) == sizeof attributes;
    // A file that can't be opened or lacks the attribute also ends here with 0, so only isThere
    // tells it apart.
    if (!isThere || !(attributes & FILE_ATTRIBUTE_ARCHIVE)) return 0;
    attributes &= ~DWORD{FILE_ATTRIBUTE_ARCHIVE};
    return object.setAttribute(where, &attributes, sizeof attributes) == 0 ? 0 : errorFromErrno(errno);
}

}  // namespace zar
