// The type and abilities of the file system that an object lies on. They decide which
// parts of an object its stream has.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>

#include "base/codes.h"
#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

struct FsType {
    FsCode code = FsCode::unknown;
    std::uint32_t flags = 0;  // FILE_NAMED_STREAMS and the rest, platform/volumes/volumes.h
};

// What was learned of each drive and file space, for the process. The engine holds one
// in place; without it every question goes to the file system. Any thread may ask.
class FsTypes {
public:
    std::optional<FsType> find(const std::u16string& volume) const;
    void set(const std::u16string& volume, FsType type);

private:
    mutable std::shared_mutex mutex_;
    std::unordered_map<std::u16string, FsType> types_;
};

// rc::systemError for a file space that names no volume, else what fioStatFS answers.
// Only answers are kept, never failures.
Rc FioGetFsType(const fileSpec_t& spec, FsType& type);
Rc FioSetFsType(const fileSpec_t& spec, FsType type);

}  // namespace zar
