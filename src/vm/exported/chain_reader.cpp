#include "vm/exported/chain_reader.h"

#include <algorithm>

#include "base/text/format.h"
#include "disks/vhdx/vhdx.h"
#include "platform/files/files.h"

namespace zar {

Areas joinedAreas(Areas areas) {
    std::ranges::sort(areas, {}, &vmExtent::start);
    Areas joined;
    for (const vmExtent& area : areas)
        if (!joined.empty() && area.start <= joined.back().end())
            joined.back().count = std::max(joined.back().end(), area.end()) - joined.back().start;
        else
            joined.push_back(area);
    return joined;
}

std::string ChainReader::idOf(const VhdxFile& file) {
    FILETIME written;
    static_cast<void>(GetFileTime(file.handle(), nullptr, nullptr, &written));
    return formatNarrow("%s-%llx-%08x%08x", file.facts().data.bracedText(), file.fileSize(),
                        written.dwHighDateTime, written.dwLowDateTime);
}

Rc ChainReader::read(std::uint64_t at, std::span<std::byte> bytes) {
    const std::lock_guard lock(mutex_);
    return chain_.read(at, {reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()});
}

std::optional<Areas> ChainReader::areas(const std::string& changeId) {
    const std::lock_guard lock(mutex_);
    Areas areas;
    for (const auto& file : chain_.files()) {
        if (idOf(*file) == changeId) return joinedAreas(std::move(areas));
        const std::unique_ptr<Vhdx> parts = OpenVhdxFile(file->path());
        if (!parts) return {};
        // What a file has unmapped reads as zeros, whatever its parent has.
        for (const auto* const extents : {&parts->GetPresentExtents(), &parts->GetUnmappedExtents()})
            for (const VhdxExtent& extent : *extents)
                areas.push_back({extent.start / diskSectorSize, extent.length / diskSectorSize});
    }
    if (changeId != "*") return {};
    return joinedAreas(std::move(areas));
}

}  // namespace zar
