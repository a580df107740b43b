// What files on the parallel cluster file system have besides what every file system knows: attributes that
// only its own library reads and sets, and a time at which they changed. The library is looked for once, when
// an object on such a file system is met.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "base/text/bytes.h"
#include "platform/processes/libraries.h"

namespace zar {

class ClusterAttributes : NoCopy {
public:
    ~ClusterAttributes();

    bool loadVorrelFunctions();

    // Empty for an object without any. -1 without the library; rc::accessDenied when the object is gone.
    Rc getVorrelAttrib(std::u16string_view object, std::vector<std::uint8_t>& attributes);
    Rc getVorrelChangeTime(std::u16string_view object, std::uint64_t& time);
    Rc psVorrelPutAttrib(const FileHandle& file, std::u16string_view name, ByteView attributes);

private:
    using Get = std::int32_t(HANDLE file, std::int32_t flags, void* buffer, std::int32_t size,
                             std::int32_t* needed);
    using Put = std::int32_t(HANDLE file, std::int32_t flags, void* buffer, const char* name);

    void load();

    std::once_flag tried_;
    HMODULE library_ = nullptr;
    Get* get_ = nullptr;
    Put* put_ = nullptr;
};

}  // namespace zar
