// Whether files hold what the server has of them. Sizes and dates don't tell: two files of one archive that
// swap their names have the same. Restores answer it (restore/writing/content_comparison.h) for backups,
// which stand beside them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/rc.h"
#include "object/file_spec.h"

namespace zar {

class SessionObject;

class StoredContents {
public:
    virtual ~StoredContents() = default;

    struct File {
        const fileSpec_t* spec = nullptr;
        std::uint64_t mark = 0;  // of the file that is meant, see depAttrib_t::changeMark
        bool isSame = false;     // as the active version; also false where nobody can tell
    };
    // Fails with the session only.
    virtual Rc compare(const std::shared_ptr<SessionObject>& session, std::span<File> files) = 0;
};

}  // namespace zar
