/*
 * Keeps the records of machines that run from backups in one XML file, and derives lock files and
 * shown texts from a record. NewVMName is the key: add refuses a name that is taken, save replaces
 * its record. Each change is a lambda that RecordFile runs on the whole list, and a failure of the
 * file becomes rc::listUnusable.
 */
#include "vm/instant/instant_records.h"

#include <algorithm>

#include "vm/instant/codes.h"
#include "vm/mount/mount_list.h"

namespace zar {

std::vector<std::string> textsOf(const std::vector<InstantRestoreText>& records) {
    std::vector<std::string> texts;
    for (const InstantRestoreText& record : records) texts.push_back(record.Text);
    return texts;
}

static std::u16string lockOf(const InstantRestoreDataSet& record, const char* work) {
    // The first disk names the lock, and the machine only where there is none. Disks must
    // therefore be filled before a lock is taken, or others look for a different file.
    return mountListPath((record.Disks.empty() ? record.NewVMName : record.Disks.front().ShortName) + work);
}

std::u16string lockOfStart(const InstantRestoreDataSet& record) {
    return lockOf(record, ".start");
}

std::u16string lockOfMove(const InstantRestoreDataSet& record) {
    return lockOf(record, ".move");
}

InstantRestoreList::InstantRestoreList() : file_(path(), "InstantRestoreData") {}

std::u16string InstantRestoreList::path() {
    return mountListPath("InstantRestoreDataSet.xml");
}

Rc InstantRestoreList::read() {
    return file_.read().ok() ? rc::success : rc::listUnusable;
}

Rc InstantRestoreList::add(const InstantRestoreDataSet& record) {
    bool isFree = false;
    const Rc rc = file_.change([&](std::vector<InstantRestoreDataSet>& all) {
        // Search and insertion happen within one change, so both see the same list.
        isFree = std::ranges::find(all, record.NewVMName, &InstantRestoreDataSet::NewVMName) == all.end();
        if (isFree) all.push_back(record);
    });
    if (rc.failed()) return rc::listUnusable;
    return isFree ? rc::success : rc::stillNeedsBackup;
}

Rc InstantRestoreList::save(const InstantRestoreDataSet& record) {
    const Rc rc = file_.change([&](std::vector<InstantRestoreDataSet>& all) {
        const auto old = std::ranges::find(all, record.NewVMName, &InstantRestoreDataSet::NewVMName);
        // The cast gives both branches the type void, as push_back has it.
        old == all.end() ? all.push_back(record) : void(*old = record);
    });
    return rc.ok() ? rc : rc::listUnusable;
}

Rc InstantRestoreList::forget(const InstantRestoreDataSet& record) {
    const Rc rc = file_.change([&](std::vector<InstantRestoreDataSet>& all) {
        std::erase_if(all, [&](const auto& one) {
            // The paths must agree in number and order; two records without disks match by name
            // alone.
            return one.NewVMName == record.NewVMName &&
                   std::ranges::equal(one.Disks, record.Disks, {}, &vmFileLevelRestoreDiskData::WindowsPath,
                                      &vmFileLevelRestoreDiskData::WindowsPath);
        });
    });
    return rc.ok() ? rc : rc::listUnusable;
}

std::map<std::string, InstantRestoreDataSet> machinesOnBackups() {
    InstantRestoreList list;
    std::map<std::string, InstantRestoreDataSet> machines;
    // An unreadable list gives an empty map, just as an empty list does.
    if (list.read().ok())
        for (const InstantRestoreDataSet& record : list.records()) machines[record.VMUUID] = record;
    return machines;
}

std::string_view restoreTypeName(const InstantRestoreDataSet& record) {
    return record.RestoreType == record.lookedAt ? "INSTANTACCESS" : "INSTANTRESTORE";
}

std::string moveText(const InstantRestoreDataSet& record) {
    if (record.RestoreType == record.lookedAt) return "stays on its backup";
    // With a task and a TaskState of 40 this gives "moves to its own disks, 40 %".
    return record.TaskName.empty() ? "does not move yet"
                                   : "moves to its own disks, " + std::to_string(record.TaskState) + " %";
}

}  // namespace zar
