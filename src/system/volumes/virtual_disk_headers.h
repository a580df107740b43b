// The headers of virtual disk files, for virtual_disks.h.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/bytes.h"
#include "system/volumes/virtual_disks.h"

namespace zar {

// A file of which parts are read where they stand.
class DiskFile {
public:
    Rc open(std::u16string_view path);
    std::uint64_t size() const { return size_; }

    // Nothing when the file does not hold all of it. Sizes that a file names are
    // refused above a megabyte: no header is that large.
    std::vector<std::uint8_t> read(std::uint64_t offset, std::uint64_t count) const;

private:
    FileHandle file_;
    std::uint64_t size_ = 0;
};

// Where a differencing disk says that its parent lies, the best guess first.
using ParentPaths = std::vector<std::u16string>;

// rc::ioFailure for a file of another format or a damaged one.
Rc readVhdHeader(const DiskFile& file, VirtualDiskDetails& details, ParentPaths& parents);
Rc readVhdxHeader(const DiskFile& file, VirtualDiskDetails& details, ParentPaths& parents);
Rc readIsoHeader(const DiskFile& file, VirtualDiskDetails& details);

// UTF-16 text as these formats keep it, without zeros at its end.
std::u16string textIn(std::span<const std::uint8_t> bytes, ByteOrder order);

}  // namespace zar
