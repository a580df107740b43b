#include "disks/dynamic_disks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

#include "disks/codes.h"

namespace zar {
namespace {

const std::string ours = "/targets/web-7/";

// Notes what it is asked for, and does it.
class Service : public VirtualDiskService {
public:
    std::vector<VdsPack> packs() override { return known; }
    Rc setStatus(const VdsDisk& disk, VdsDiskStatus status) override {
        asked += "online " + disk.name.substr(disk.name.rfind('/') + 1) + "; ";
        find(disk).status = status;
        return {};
    }
    Rc makeWritable(const VdsDisk& disk) override {
        asked += "writable; ";
        find(disk).isReadOnly = false;
        return {};
    }
    Rc createPack(std::string& id) override {
        asked += "new; ";
        known.push_back({id = "new", "New", true});
        return {};
    }
    Rc migrateDisks(const VdsPack& from, const std::string& to) override {
        asked += from.id + " to " + to + "; ";
        const auto isIt = [](const std::string& id) {
            return [&](const VdsPack& pack) { return pack.id == id; };
        };
        const auto old = std::ranges::find_if(known, isIt(from.id));
        std::ranges::find_if(known, isIt(to))->disks = old->disks;
        known.erase(old);
        return {};
    }
    Rc removeMissing(const VdsPack&, const VdsDisk& disk) override {
        asked += "gone " + disk.name.substr(disk.name.rfind('/') + 1) + "; ";
        return {};
    }

    std::vector<VdsPack> known;
    std::string asked;

private:
    VdsDisk& find(const VdsDisk& disk) {
        for (VdsPack& pack : known)
            for (VdsDisk& one : pack.disks)
                if (one.name == disk.name) return one;
        throw std::runtime_error("no such disk");
    }
};

VdsDisk disk(const std::string& name, const char* signature = "1") {
    return {.name = name, .signature = signature};
}

TEST(DynamicDisks, areBroughtOnline) {
    constexpr auto offline = VdsDiskStatus::offline;
    const VdsPack here{"own", "Own", true, 0, {{"/dev/sda", VdsDiskStatus::online, "9"}}};
    struct {
        const char* what;
        std::vector<VdsPack> packs;
        const char* asked;
        Rc rc = {};
    } const cases[] = {
        {"a damaged pack",
         {{"a", "A", false, packFlag::corrupted, {disk(ours + "disk1")}}},
         "online disk1; "},
        {"one from elsewhere",
         {here, {"a", "A", false, packFlag::foreign, {disk(ours + "disk1"), disk(ours + "disk2", "2")}}},
         "online disk1; online disk2; a to own; "},
        {"... without one to go to",
         {{"a", "A", false, packFlag::foreign, {disk(ours + "disk1")}}},
         "new; online disk1; a to new; "},
        {"a pack in two states",
         {{"a",
           "A",
           false,
           packFlag::foreign | packFlag::noQuorum,
           {{ours + "disk1", VdsDiskStatus::online}}}},
         ""},
        {"a disk that can't be written to",
         {{"a", "A", true, 0, {{ours + "disk1", offline, "1", false, true}}}},
         "online disk1; writable; "},
        {"somebody else's", {{"a", "A", false, packFlag::foreign, {disk("/targets/web-70/disk1")}}}, ""},
        {"one that looks like another",
         {here, {"a", "A", false, packFlag::corrupted, {disk(ours + "disk1", "9")}}},
         "",
         rc::duplicateDisk},
        {"one that collides",
         {{"a", "A", true, 0, {{ours + "disk1", offline, "1", true, false, true}}}},
         "",
         rc::duplicateDisk},
    };
    for (const auto& c : cases) {
        Service service;
        service.known = c.packs;
        WindowsVDSInterface disks(service, ours);
        EXPECT_EQ(disks.bringOnline(), c.rc) << c.what;
        EXPECT_EQ(service.asked, c.asked) << c.what;
        EXPECT_EQ(disks.objectName(), c.rc.ok() ? "" : ours + "disk1") << c.what;
    }
}

TEST(DynamicDisks, areForgottenWhenTheyAreGone) {
    Service service;
    VdsDisk mine = disk(ours + "disk1"), other = disk("/dev/sdb");
    mine.status = other.status = VdsDiskStatus::missing;
    service.known = {{"own", "Own", true, 0, {mine, other, disk(ours + "disk2")}}};
    EXPECT_EQ(WindowsVDSInterface(service, ours).RemoveMissingDisks(), Rc());
    EXPECT_EQ(service.asked, "gone disk1; ");
}

}  // namespace
}  // namespace zar
