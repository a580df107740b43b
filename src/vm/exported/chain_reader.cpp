#include "vm/exported/chain_reader.h"

#include "base/text/format.h"
#include "disks/vhdx/vhdx.h"
#include "platform/files/files.h"

namespace zar {

namespace {

// What one file says of its disk: where it has data, and where there are zeros whatever its parent has.
struct FileAreas {
    Areas data, zeros;

    explicit FileAreas(const Vhdx& file) {
        const auto sectors = [](const VhdxExtent& extent) {
            return vmExtent{extent.start / diskSectorSize, extent.length / diskSectorSize};
        };
        for (const VhdxExtent& extent : file.GetPresentExtents())
            (extent.fileOffset ? data : zeros).push_back(sectors(extent));
        for (const VhdxExtent& extent : file.GetUnmappedExtents()) zeros.push_back(sectors(extent));
        data = joined(std::move(data));
        zeros = joined(std::move(zeros));
    }
};

}  // namespace

std::string ChainReader::idOf(const VhdxFile& file) {
    FILETIME written;
    static_cast<void>(GetFileTime(file.handle(), nullptr, nullptr, &written));
    return formatNarrow("%s-%llx-%08x%08x", file.facts().data.bracedText(), file.fileSize(),
                        written.dwHighDateTime, written.dwLowDateTime);
}

Rc ChainReader::read(std::uint64_t at, std::span<std::byte> bytes) {
    return chain_.read(at, {reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()});
}

// Zeros count only where they have taken the place of data: disks of some programs consist of them.
std::optional<Areas> ChainReader::areas(const std::string& changeId) {
    const bool wantsAll = changeId == "*";
    Areas changed, zeros, before;  // the last: data of the files that were there at that moment
    bool isBefore = false;
    for (const auto& file : chain_.files()) {
        isBefore = isBefore || idOf(*file) == changeId;
        if (isBefore && zeros.empty()) return changed;
        const std::unique_ptr<Vhdx> parts = OpenVhdxFile(file->path());
        if (!parts) return {};
        const FileAreas its(*parts);
        if (isBefore) {
            before = joined(std::move(before), its.data);
            continue;
        }
        changed = joined(std::move(changed), wantsAll ? without(its.data, zeros) : its.data);
        zeros = joined(std::move(zeros), wantsAll ? without(its.zeros, changed) : its.zeros);
    }
    if (wantsAll) return changed;
    if (!isBefore) return {};
    changed = joined(std::move(changed), without(zeros, without(zeros, before)));
    return changed;
}

}  // namespace zar
