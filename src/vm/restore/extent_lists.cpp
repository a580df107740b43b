/*
 * Works out a disk's objects from lists of extents, one list per backup, going from the newest
 * backup to the oldest. Covered remembers which sectors were handed out already, so of an older
 * extent only the parts that no later backup has are kept. The order of the groups is therefore
 * essential: whichever backup comes first keeps a sector.
 */
#include "vm/restore/extent_lists.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "base/text/bytes.h"
#include "vm/model/disk_reader.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_groups.h"

namespace zar {
namespace {

// The sectors that later backups have brought already.
class Covered {
public:
    // Hands on the parts of an extent that are not, and covers it.
    void add(const vmExtent& extent, auto&& take) {
        // With 100-200 and 300-400 covered, an extent from 150 to 350 hands on just 200-300, and
        // one range 100-400 remains.
        std::uint64_t at = extent.start;
        const std::uint64_t end = extent.end();
        auto next = ranges_.upper_bound(at);
        // The range before may reach into the extent or touch it, and then it has to be merged
        // too.
        if (next != ranges_.begin() && std::prev(next)->second >= at) --next;
        std::uint64_t first = at, last = end;
        while (next != ranges_.end() && next->first <= end) {
            if (next->first > at) take(vmExtent{at, next->first - at});
            at = std::max(at, next->second);
            first = std::min(first, next->first);
            last = std::max(last, next->second);
            next = ranges_.erase(next);
        }
        if (at < end) take(vmExtent{at, end - at});
        ranges_[first] = last;
    }

private:
    // The end is exclusive. No two ranges overlap or touch, because add() merges those that do;
    // its search relies on that.
    std::map<std::uint64_t, std::uint64_t> ranges_;  // from, to
};

bool readList(ByteView file, std::uint64_t sectors, std::vector<vmExtent>& extents) {
    constexpr std::size_t record = 16;
    constexpr std::uint16_t mark = 0xEDDE;
    if (file.size() < record || ByteReader(file).u16() != mark) return false;
    const std::uint64_t count = ByteReader(file.subspan(7)).u32();
    // The head is as long as a record: three extents make 64 bytes. A list that was cut off or has
    // something behind it is refused.
    if (file.size() != (count + 1) * record) return false;
    ByteReader in(file.subspan(record));
    for (std::uint64_t i = 0; i < count; ++i) {
        const std::uint64_t start = in.u64(), length = in.u64();
        // The length is tested first, so the subtraction cannot wrap; start + length could
        // overflow with a damaged list.
        if (length > sectors || start > sectors - length) return false;
        extents.push_back({start, length});
    }
    return true;
}

// One disk in one backup.
struct Job {
    // Both point into the list of members and are valid only as long as that is.
    const vmQueryEntry *data = nullptr, *list = nullptr;
};

}  // namespace

Rc VmGetNDFExtentInfo(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                      std::vector<DataObject>& objects) {
    std::vector<std::uint64_t> groups;
    if (const Rc rc = vmFindDiskGroups(api, backup, disk, groups); rc.failed()) return rc;
    const std::uint64_t sectors = disk.diskObjInfo.capacity / diskSectorSize;
    Covered covered;
    for (const std::uint64_t group : groups | std::views::reverse) {
        std::vector<vmQueryEntry> members;
        if (const Rc rc = vmMembersOf(api, backup.fs, group, members); rc.failed()) return rc;
        Job job;
        for (const vmQueryEntry& member : members) {
            if (member.ll.ends_with(u".NCTL")) job.list = &member;
            if (member.ll.ends_with(u".DAT") && !member.ll.ends_with(u"BITMAP.DAT")) job.data = &member;
        }
        if (!job.list && !job.data) continue;  // nothing had changed
        std::vector<std::uint8_t> bytes;
        std::vector<vmExtent> extents;
        // One without the other is of no use: the list alone has no data, and the data alone does
        // not say where it belongs.
        if (!job.list || !job.data) return rc::backupIncomplete;
        if (const Rc rc = readObject(api, job.list->objId, bytes); rc.failed()) return rc;
        if (!readList(bytes, sectors, extents)) return rc::backupIncomplete;
        DataObject object{job.data->objId, job.data->restoreOrder, {}};
        std::uint64_t offset = 0;
        for (const vmExtent& extent : extents) {
            covered.add(extent, [&](const vmExtent& part) {
                // For extents 100 + 50 and 400 + 20, of which 400-410 is covered, the second gives
                // sector 410 at byte (50 + 10) * 512 = 30720.
                object.extents.push_back(
                    {part.start, part.count, offset + (part.start - extent.start) * diskSectorSize});
            });
            // Moves on by the whole extent even if nothing of it was taken, since its bytes lie in
            // the data object all the same.
            offset += extent.count * diskSectorSize;
        }
        objects.push_back(std::move(object));
    }
    return {};
}

}  // namespace zar
