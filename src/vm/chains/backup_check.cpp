/*
 * Checks that a backup still has every part its disks need, without reading the disks' data. For
 * each disk the bitmap names the tables, the tables name the places of the blocks, and from these
 * follows how long each data object has to be. What is lacking is told through the callbacks in
 * SnapshotNews as it is found, and the search goes on, so one run names as much as it can. Damage
 * ends up as partsMissing; a failure to reach the server stops the whole check with its own code.
 */
#include "vm/chains/backup_check.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/codes.h"
#include "session/codes.h"
#include "vm/backup/codes.h"
#include "vm/chains/disk_objects.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_plan.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/codes.h"
#include "vm/tables/lookup_table.h"
#include "vm/tables/megablock_bitmap.h"

namespace zar {
namespace {

// Serves one disk and one run(): covered_, whole_ and the two sets gather over the run and are not
// reset. It holds references, so what it is given must outlive it.
class DiskCheck {
public:
    DiskCheck(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
              const SnapshotNews& news)
        : api_(api),
          backup_(backup),
          disk_(disk),
          news_(news),
          names_(static_cast<MegablockNames>(backup.info.mblkNameLength)) {}

    Rc run() {
        if (geometryOf(disk_.diskObjInfo, geometry_).failed())
            return miss(u"\\" + diskName(disk_.diskNumber));
        if (const Rc rc = list(); rc.failed()) return rc;
        MegablockBitmap bitmap;
        std::vector<std::uint8_t> bytes;
        // A bitmap id of 0 means that the listing found none, which is treated like a damaged one.
        // Without the bitmap the tables to look for are unknown, so the disk's check ends here.
        Rc rc = objects_.bitmap == 0 ? rc::tablesDamaged : readObject(api_, objects_.bitmap, bytes);
        if (rc.ok()) rc = bitmap.take(bytes, objects_.bitmapJob);
        if (rc.failed()) return isDamage(rc) ? miss(u"\\" + std::u16string(bitmapName)) : rc;
        for (const ControlFile& table : bitmap.controlFiles())
            if (rc = checkTable(table); rc.failed()) return rc;
        // Comes before tellOfUnneeded, which stays silent once this has cleared whole_.
        checkLength();
        tellOfUnneeded();
        return whole_ ? rc::success : rc::partsMissing;
    }

private:
    Rc list() {
        std::vector<std::uint64_t> groups;
        if (const Rc rc = vmFindDiskGroups(api_, backup_, disk_, groups); rc.failed()) return rc;
        isAlone_ = groups.size() == 1;
        return vmListDiskObjects(api_, backup_.fs, groups, objects_);
    }

    Rc checkTable(const ControlFile& file) {
        const auto found = objects_.tables.find({file.megablock, file.job});
        neededTables_.insert({file.megablock, file.job});
        std::vector<std::uint8_t> bytes;
        LookupTable table(file.megablock, geometry_);
        Rc rc = found == objects_.tables.end() ? rc::tablesDamaged : readObject(api_, found->second, bytes);
        if (rc.ok()) rc = table.take(std::move(bytes));
        if (rc.failed()) {
            // Damage is told and then answered with success, so that run() goes on to the next
            // table; whole_ remembers it. Other codes end the check.
            if (!isDamage(rc)) return rc;
            (void)miss(jobName(file.job) + u'\\' + controlName(file.megablock, names_));
            return rc::success;
        }
        covered_ += table.covered(disk_.diskObjInfo.capacity);
        // One entry for each job that holds blocks of this megablock.
        std::map<JobNumber, std::uint64_t> needed;  // and how long they have to be
        for (std::uint32_t block = 0; block < geometry_.blocksPerMegablock; ++block)
            if (const auto place = table.at(block)) {
                const Block its = geometry_.firstBlock(file.megablock) + Block(block);
                // A new entry starts at 0 and grows to the furthest end of a block. With blocks at
                // sectors 0 and 16 in the same job, the object has to reach 16 sectors plus the
                // length of the second block. The product is computed in 64 bits.
                std::uint64_t& length = needed[place->job];
                length = std::max(length, place->sector * std::uint64_t{diskSectorSize} +
                                              geometry_.lengthOf(its, disk_.diskObjInfo.capacity));
            }
        for (const auto& [job, length] : needed) {
            needed_.insert({file.megablock, job});
            const auto its = objects_.lengths.find({file.megablock, job});
            // A data object that is longer than needed is fine; one that is absent or too short is
            // missing.
            if (its == objects_.lengths.end() || its->second < length)
                (void)miss(jobName(job) + u'\\' + dataName(file.megablock, names_));
        }
        return rc::success;
    }

    // A table that is lost as a whole leaves nothing else behind.
    void checkLength() {
        const std::uint64_t had = disk_.diskObjInfo.sizeOnDisk;
        // Once something is missing, covered_ is too small anyway and would only repeat the news.
        // Otherwise, with 300 bytes recorded and 299 covered, isShort hears both numbers and the
        // disk counts as not whole.
        if (!whole_ || covered_ >= had) return;
        if (news_.isShort) news_.isShort(disk_.diskNumber, had, covered_);
        whole_ = false;
    }

    // Without all tables nobody can tell.
    void tellOfUnneeded() const {
        // Needs a single group, since with several a part that this backup doesn't use may belong
        // to another.
        if (!whole_ || !isAlone_ || !news_.isUnneeded) return;
        for (const auto& [part, id] : objects_.data)
            if (!needed_.contains(part))
                news_.isUnneeded(disk_.diskNumber,
                                 jobName(part.second) + u'\\' + dataName(part.first, names_));
        for (const auto& [part, id] : objects_.tables)
            if (!neededTables_.contains(part))
                news_.isUnneeded(disk_.diskNumber,
                                 jobName(part.second) + u'\\' + controlName(part.first, names_));
    }

    // What the line or the server had is no damage of the backup.
    static bool isDamage(Rc rc) {
        return rc == rc::tablesDamaged || rc == rc::crcMismatch || rc == rc::notFound ||
               rc == Rc(apiRc::noMatch);
    }

    Rc miss(const std::u16string& name) {
        // Called without a test, unlike isShort and isUnneeded, so whoever asks for the check has
        // to supply isMissing.
        news_.isMissing(disk_.diskNumber, name);
        whole_ = false;
        return rc::partsMissing;
    }

    vmAPISendData& api_;
    const BackupContents& backup_;
    const DiskRestoreData& disk_;
    const SnapshotNews& news_;
    const MegablockNames names_;
    DiskGeometry geometry_;
    DiskObjects objects_;
    std::set<DiskObjects::Part> needed_, neededTables_;
    std::uint64_t covered_ = 0;           // of the disk, by its tables
    bool whole_ = true, isAlone_ = true;  // what others need is no waste
};

}  // namespace

// Goes on to the next disk after partsMissing, so that the losses of all disks are told, and
// returns at once on other failures. Disks that were left out of the backup are not looked at.
Rc vmVerifySnapshot(vmAPISendData& api, const BackupContents& backup, const SnapshotNews& news) {
    FirstFailure failure;
    for (const DiskRestoreData& disk : backup.disks) {
        if (disk.diskObjInfo.status != 0) continue;  // it was left out
        // This format has no bitmap or tables to follow: reading the extent lists is the whole
        // check, and backupIncomplete from it is told as a missing part.
        if (backup.info.dataFormat == extentLists) {
            std::vector<DataObject> objects;
            const Rc rc = VmGetNDFExtentInfo(api, backup, disk, objects);
            if (rc.failed() && rc != rc::backupIncomplete) return rc;
            if (rc.failed()) news.isMissing(disk.diskNumber, u"\\MBLK   0.NCTL");
            failure.note(rc.failed() ? rc::partsMissing : rc);
            continue;
        }
        const Rc rc = DiskCheck(api, backup, disk, news).run();
        if (rc.failed() && rc != rc::partsMissing) return rc;
        failure.note(rc);
    }
    return failure.result();
}

}  // namespace zar
