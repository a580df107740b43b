#include "vm/host/guest/guest_watch.h"

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "platform/processes/threads.h"
#include "vm/host/machines/machine_disks.h"
#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

using FileSystem = dev_t;

bool standsByError(virDomain* machine) {
    int state = 0, reason = 0;
    return virDomainGetState(machine, &state, &reason, 0) == 0 && state == VIR_DOMAIN_PAUSED &&
           reason == VIR_DOMAIN_PAUSED_IOERROR;
}

FileSystem placeOf(const std::string& file) {
    struct stat about {};
    return stat(file.c_str(), &about) == 0 ? about.st_dev : 0;
}

std::uint64_t roomIn(const std::string& folder) {
    struct statvfs about {};
    return statvfs(folder.c_str(), &about) == 0 ? about.f_bavail * about.f_frsize : UINT64_MAX;
}

// Whether one of its disks there had no room.
bool lacksRoom(virDomain* machine, const std::set<FileSystem>& places) {
    std::array<virDomainDiskError, 64> errors{};
    const int count = virDomainGetDiskErrors(machine, errors.data(), errors.size(), 0);
    const std::vector<MachineDisk> disks =
        disksOf(descriptionOf(machine).root(), virDomainGetConnect(machine));
    bool lacks = false;
    for (int i = 0; i < count; ++i) {
        const LibvirtText target(errors[static_cast<std::size_t>(i)].disk);
        const auto disk = std::ranges::find(disks, std::string_view(target.get()), &MachineDisk::target);
        lacks |= errors[static_cast<std::size_t>(i)].error == VIR_DOMAIN_DISK_ERROR_NO_SPACE &&
                 disk != disks.end() && places.contains(placeOf(disk->file));
    }
    return lacks;
}

}  // namespace

bool hasJob(virDomain* machine) {
    virDomainJobInfo info{};
    return virDomainGetJobInfo(machine, &info) == 0 && info.type != VIR_DOMAIN_JOB_NONE;
}
void awaitEndOfJob(virDomain* machine) {
    constexpr auto betweenLooks = std::chrono::milliseconds(20);
    while (hasJob(machine)) std::this_thread::sleep_for(betweenLooks);
}

namespace {

// The machines that a backup job has brought to a stand.
struct Standing {
    // Machines that stand since the job began, because of a place to which it writes.
    std::vector<Domain> now() const {
        std::vector<Domain> paused = listed<Domain, virConnectListAllDomains>(
            virDomainGetConnect(machine), VIR_CONNECT_LIST_DOMAINS_PAUSED);
        std::erase_if(paused, [this](const Domain& each) {
            const std::string uuid = uuidOf(each.get());
            return stoodBefore.contains(uuid) || !standsByError(each.get()) ||
                   (uuid != uuidOf(machine) && !lacksRoom(each.get(), places));
        });
        return paused;
    }

    void letGoOn() const {
        if (now().empty()) return;
        awaitEndOfJob(machine);
        for (const Domain& each : now()) (void)virDomainResume(each.get());
    }

    virDomain* const machine;  // that is backed up
    std::set<FileSystem> places = {};
    std::set<std::string> stoodBefore = {};
};

std::string noteOf(virDomain* machine) {
    return stateFile(uuidOf(machine), "stood");
}

}  // namespace

void letGoOnAfterKill(virDomain* machine, const std::vector<std::string>& folders) {
    const std::vector<std::string> before = linesOf(noteOf(machine));
    Standing standing{machine, {}, {before.begin(), before.end()}};
    for (const std::string& folder : folders) standing.places.insert(placeOf(folder));
    standing.letGoOn();
}

struct GuestWatch::Looker {
    Looker(virDomain* watched, const std::vector<File>& files, std::function<void()> whoReads)
        : standing{watched}, sendAway(std::move(whoReads)) {
        std::map<FileSystem, std::uint64_t> needs;
        for (const File& file : files) {
            const FileSystem place = placeOf(file.folder);
            standing.places.insert(place);
            needs[place] += file.largest;
            if (const std::uint64_t room = roomIn(file.folder); room < needs[place])
                narrow[file.folder] = room;
        }
        for (const Domain& each : standing.now()) standing.stoodBefore.insert(uuidOf(each.get()));
        (void)replaceLines(noteOf(watched), {standing.stoodBefore.begin(), standing.stoodBefore.end()});
        thread = std::thread([this] {
            nameCurrentThread(u"guest watch");
            run();
        });
    }

    // As fast as it went since the last look, the room is gone within a few more.
    bool isRoomGoing() {
        constexpr std::uint64_t looks = 4;
        bool isGoing = false;
        for (auto& [folder, before] : narrow) {
            const std::uint64_t now = roomIn(folder);
            isGoing |= now < before && now < looks * (before - now);
            before = now;
        }
        return isGoing;
    }

    void run() {
        constexpr auto betweenLooks = std::chrono::milliseconds(500);
        std::unique_lock lock(mutex);
        while (!ends.wait_for(lock, betweenLooks, [this] { return isOver; })) {
            if (!isRoomGoing() && standing.now().empty()) continue;
            gaveWay = true;  // before its readers notice
            sendAway();
            (void)virDomainAbortJob(standing.machine);
            standing.letGoOn();
            return;
        }
    }

    Standing standing;
    const std::function<void()> sendAway;
    std::map<std::string, std::uint64_t> narrow;  // folders where it may not fit, and the room in them
    std::atomic<bool> gaveWay = false;
    std::mutex mutex;
    std::condition_variable ends;
    bool isOver = false;
    std::thread thread;  // sees all of the above
};

GuestWatch::GuestWatch(virDomain* machine, const std::vector<File>& files, std::function<void()> sendAway)
    : looker_(std::make_unique<Looker>(machine, files, std::move(sendAway))) {}

GuestWatch::~GuestWatch() {
    {
        const std::lock_guard lock(looker_->mutex);
        looker_->isOver = true;
    }
    looker_->ends.notify_all();
    looker_->thread.join();
    looker_->standing.letGoOn();
}

bool GuestWatch::gaveWay() const {
    return looker_->gaveWay;
}

}  // namespace zar
