/*
 * Writes the tables of a qcow2 file in one pass from front to back. Layout first works out how
 * many clusters each part takes, because the tables hold the places of parts that come after them;
 * LayoutFile then collects the bytes and pads each part to whole clusters. The data clusters are
 * not written: the file is just stretched over them at the end, where an earlier failure is also
 * reported.
 */
#include "vm/host/disks/disk_layout.h"

#include <cerrno>
#include <concepts>
#include <vector>

#include "base/codes.h"
#include "vm/host/libvirt/libvirt.h"

namespace zar {
namespace {

constexpr std::uint64_t clusterBits = 16, clusterSize = 1 << clusterBits;
constexpr std::uint64_t perTable = clusterSize / qcow2::entrySize, perCounts = clusterSize / 2;

constexpr std::uint64_t parts(std::uint64_t all, std::uint64_t size) {
    return (all + size - 1) / size;
}

// In clusters.
struct Layout {
    explicit Layout(std::uint64_t size)
        : data(parts(size, clusterSize)), tables(parts(data, perTable)), topTable(parts(tables, perTable)) {
        // The counts also cover the clusters they lie in themselves, so this repeats until the sum
        // stands still. For 1 TiB there are 16777216 data clusters, 2048 tables and 1 top table,
        // with the header 16779266. That needs 513 clusters of counts and 1 for their table; the
        // second round finds the same numbers and ends.
        for (std::uint64_t before = 0; before != all();) {
            before = all();
            counts = parts(before, perCounts);
            countsTable = parts(counts, perTable);
        }
    }
    std::uint64_t all() const { return 1 + countsTable + counts + topTable + tables + data; }

    std::uint64_t data, tables, topTable;
    std::uint64_t countsTable = 0, counts = 0;  // how often each cluster is used
};

// One part after the other, each from a new cluster on.
class LayoutFile {
public:
    explicit LayoutFile(const Descriptor& file) : file_(file), isWell_(file.resize(0)) {}

    // Numbers begin with their highest byte.
    template <std::unsigned_integral Number>
    void put(Number number) {
        for (std::size_t i = sizeof number; i-- > 0;)
            room_.push_back(static_cast<unsigned char>(number >> (8 * i)));
        constexpr std::size_t most = 1 << 20;
        if (room_.size() >= most) write();
    }
    void endPart() {
        // Fills up with zeros. Parts longer than 1 MiB have been written in pieces of exactly 16
        // clusters, so rounding up the rest alone still ends on a cluster's edge.
        room_.resize(parts(room_.size(), clusterSize) * clusterSize);
        write();
    }
    bool end(std::uint64_t size) { return isWell_ && file_.resize(size); }

private:
    void write() {
        DWORD count = 0;
        // After one failure nothing more is written, and a later success can't hide it.
        isWell_ = isWell_ && file_.write(room_, count);
        room_.clear();
    }

    const Descriptor& file_;
    bool isWell_;
    std::vector<unsigned char> room_;
};

void putHeader(LayoutFile& file, const Layout& layout, std::uint64_t size) {
    constexpr std::uint32_t version = 3, length = 104, bitsOfCounts = 4;  // 2 to the power of 4
    constexpr std::uint64_t none = 0;
    file.put(qcow2::magic);
    file.put(version);
    file.put(none);  // what it lies upon
    file.put(std::uint32_t{0});
    file.put(static_cast<std::uint32_t>(clusterBits));
    file.put(size);
    file.put(std::uint32_t{0});  // cipher
    // Here the number of entries in the top table is wanted, not its clusters.
    file.put(static_cast<std::uint32_t>(layout.tables));
    file.put((1 + layout.countsTable + layout.counts) * clusterSize);
    file.put(clusterSize);
    file.put(static_cast<std::uint32_t>(layout.countsTable));
    file.put(std::uint32_t{0});  // snapshots
    file.put(none);
    for (int features = 0; features < 3; ++features) file.put(none);
    file.put(bitsOfCounts);
    file.put(length);
    file.endPart();
}

void putPlaces(LayoutFile& file, std::uint64_t first, std::uint64_t count, std::uint64_t flags) {
    for (std::uint64_t i = 0; i < count; ++i) file.put(((first + i) * clusterSize) | flags);
    file.endPart();
}

}  // namespace

Rc layOutDisk(const Descriptor& opened, const std::string& name, std::uint64_t size) {
    const Layout layout(size);
    LayoutFile file(opened);
    putHeader(file, layout, size);
    // `next` is the cluster that the part being written points to, not the one it lies in. For 1
    // TiB the counts begin at cluster 2, the tables at 2 + 513 + 1 = 516 and the data at 516 +
    // 2048 = 2564. The calls must keep the order of the parts in the file.
    std::uint64_t next = 1 + layout.countsTable;
    putPlaces(file, next, layout.counts, 0);
    for (std::uint64_t i = 0; i < layout.all(); ++i) file.put(std::uint16_t{1});
    file.endPart();
    next += layout.counts + layout.topTable;
    putPlaces(file, next, layout.tables, qcow2::usedOnce);
    next += layout.tables;
    putPlaces(file, next, layout.data, qcow2::usedOnce);
    if (file.end(layout.all() * clusterSize)) return {};
    return failure(errno == ENOSPC ? rc::diskFull : rc::writeFailed, name + " can't be written");
}

}  // namespace zar
