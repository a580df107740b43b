/*
 * Set arithmetic on runs of sectors: joined merges lists into one in ascending order without
 * touching runs, and without relies on that order in both of its arguments.
 */
#include "vm/model/disk_reader.h"

#include <algorithm>

namespace zar {

Areas joined(Areas areas, const Areas& others) {
    areas.insert(areas.end(), others.begin(), others.end());
    std::ranges::sort(areas, {}, &vmExtent::start);
    std::size_t count = 0;
    for (const vmExtent& area : areas)
        if (count > 0 && area.start <= areas[count - 1].end())
            areas[count - 1].count = std::max(areas[count - 1].end(), area.end()) - areas[count - 1].start;
        else
            areas[count++] = area;
    areas.resize(count);
    return areas;
}

// Take {0, 100} without {10, 20} and {50, 100}: {0, 10} is kept and the area shrinks to {30, 70};
// then {30, 20} is kept and nothing remains.
Areas without(const Areas& areas, const Areas& others) {
    Areas left;
    auto other = others.begin();
    for (vmExtent area : areas) {
        while (other != others.end() && other->end() <= area.start) ++other;
        // Walks with a copy of other, since one hole may reach into the next area too.
        for (auto hole = other; hole != others.end() && hole->start < area.end() && area.count > 0; ++hole) {
            if (hole->start > area.start) left.push_back({area.start, hole->start - area.start});
            const std::uint64_t next = std::min(hole->end(), area.end());
            area = {next, area.end() - next};
        }
        if (area.count > 0) left.push_back(area);
    }
    return left;
}

}  // namespace zar
