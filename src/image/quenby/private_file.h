// A file for another program, which goes with this object. Only its owner can read it.
#pragma once

#include <string>
#include <string_view>

#include "base/files/files.h"
#include "system/paths/file_removal.h"

namespace zar {

class PrivateFile {
public:
    PrivateFile() = default;
    ~PrivateFile() {
        if (!path_.empty()) (void)psFileRemove(path_);
    }
    PrivateFile(const PrivateFile&) = delete;
    PrivateFile& operator=(const PrivateFile&) = delete;

    Rc make(std::u16string_view directory, std::string_view content = {}) {
        FileHandle file;
        Rc rc = psCreateTempFile(file, path_, directory);
        if (rc.failed()) return rc;
        rc = psFileWrite(file, {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
        const Rc closed = file.close();
        return rc.failed() ? rc : closed;
    }
    const std::u16string& path() const { return path_; }

private:
    std::u16string path_;
};

}  // namespace zar
