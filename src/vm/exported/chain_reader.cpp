#include "vm/exported/chain_reader.h"

#include <algorithm>

#include "base/text/format.h"
#include "disks/vhdx/vhdx.h"
#include "platform/files/files.h"

namespace zar {

namespace {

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

// What lies in `areas` and not in `others`.
Areas without(const Areas& areas, const Areas& others) {
    Areas left;
    auto other = others.begin();
    for (vmExtent area : areas) {
        while (other != others.end() && other->end() <= area.start) ++other;
        for (auto each = other; area.count && each != others.end() && each->start < area.end(); ++each) {
            if (each->start > area.start) left.push_back({area.start, each->start - area.start});
            const std::uint64_t start = std::min(std::max(each->end(), area.start), area.end());
            area = {start, area.end() - start};
        }
        if (area.count) left.push_back(area);
    }
    return left;
}

void add(Areas& areas, const Areas& more) {
    areas.insert(areas.end(), more.begin(), more.end());
    areas = joinedAreas(std::move(areas));
}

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
        data = joinedAreas(std::move(data));
        zeros = joinedAreas(std::move(zeros));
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
            add(before, its.data);
            continue;
        }
        add(changed, wantsAll ? without(its.data, zeros) : its.data);
        add(zeros, wantsAll ? without(its.zeros, changed) : its.zeros);
    }
    if (wantsAll) return changed;
    if (!isBefore) return {};
    add(changed, without(zeros, without(zeros, before)));
    return changed;
}

}  // namespace zar
