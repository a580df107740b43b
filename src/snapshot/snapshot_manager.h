// QzcPISnapshot takes the snapshots of a run through one provider plug-in: a control record for each
// volume, several of them as one set when the plug-in can.
//
//     initializeSnapshotSet → preStartSnapshot → startSnapshot → postStartSnapshot    with the lock held
//     shutdownSnapshot                                                                when a request is done
//
// Results are return codes of the engine: rc::notUsable out of turn or unknown, rc::unexpected with nothing
// to work on, 650 to 699 as the plug-in has it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"
#include "disks/snapshot_volumes.h"
#include "snapshot/plugin_records.h"
#include "status/task_status.h"
#include "system/plugins/plugins.h"

namespace zar {

class SessionObject;

// How the snapshot of a volume is to be taken.
struct SnapshotOptions {
    std::uint32_t cacheSize = 0;
    std::u16string cacheLocation, preSnapshotCmd, postSnapshotCmd;
    std::uint32_t fsIdleWait = 0, fsIdleWaitMin = 0, fsIdleRetries = 0;
    bool fsIdleWaitMinSet = false;
    std::uint32_t snapshotType = 8;
    void* backupRequestor = nullptr;  // who takes the set already
    bool useSystemProvider = false;
};

enum class SnapState : std::uint8_t {
    none = 0,  // or it failed
    initialised = 1,
    preCommandDone = 2,
    started = 3,
    postCommandDone = 4,
    ended = 5,
    terminated = 6,
};

struct SnapControl {
    std::uint32_t snapHandle = 0;
    std::uint32_t numInUse = 0;  // requests that read it
    std::atomic<SnapState> snapState{SnapState::none};
    std::atomic<bool> cbActive{false};  // its status thread runs
    std::atomic<std::int32_t> cbRc{0};  // why it failed
    bool initDone = false;
    krvSnapVolumeList_t volume;
    SnapshotOptions options;
    std::uint8_t providerType = 13;  // 1 RURU, 2 LVM, 3 VSS, 4 hardware, 6 JFS2, 13 none
    std::u16string virtualVolumeName, snapshotName, snapshotAttr, providerId;  // when it is started
};
using SnapControlPtr = std::shared_ptr<SnapControl>;

// The engine's code for a plug-in's.
Rc snapshotRc(std::int16_t pluginCode);

// One plug-in, bound for the length of a run, and through whom its work reports to people.
class QzcPIBase {
public:
    QzcPIBase() = default;
    ~QzcPIBase();
    QzcPIBase(const QzcPIBase&) = delete;
    QzcPIBase& operator=(const QzcPIBase&) = delete;

    // Held over a sequence of steps; its owner may take it again. Whoever needs a session's lock, too,
    // takes that one first.
    pkMutex& lock() const { return lock_; }

    // Those whose description fits; no criteria: all of the type. rc::invalidParameter without a type,
    // rc::pluginMissing when no plug-in of it is there. Nothing found is no failure.
    Rc queryForPIType(PluginType type, const PiSnapProviderInfo* criteria,
                      std::vector<std::uint16_t>& found) const;

    // Once; what is bound stays.
    Rc setPIType(std::uint16_t id, const void* input = nullptr);
    bool isInitialized() const { return plugin_ != nullptr; }

    void setTaskStatus(QzcTaskStatus* status);
    // From now on news of the plug-in's work go to the run, under a tasklet of their own.
    // rc::invalidParameter without session or run.
    Rc prepareCallBack(std::shared_ptr<SessionObject> session);

protected:
    // Where news go. Threads of the plug-in's work hold it as long as they run; what they have to say
    // after the run's end nobody hears.
    class CallBack {
    public:
        CallBack(QzcTaskStatus& status, std::shared_ptr<QzcTaskletStatus> tasklet)
            : status_(&status), tasklet_(std::move(tasklet)) {}

        void tell(auto news) {
            const std::lock_guard lock(mutex_);
            if (status_) news(*tasklet_);
        }
        void close();

    private:
        std::mutex mutex_;
        QzcTaskStatus* status_;
        const std::shared_ptr<QzcTaskletStatus> tasklet_;
    };
    std::shared_ptr<CallBack> callBack() const;  // null before prepareCallBack
    void tellPeople(std::u16string_view text) const;

    std::shared_ptr<const PiObj> plugin_;  // null until it is bound

private:
    static bool matchPluginCriteria(const PiSnapProviderInfo& wanted, const PiSnapProviderInfo& has);
    static Rc setupPlugin(std::uint16_t id, const void* input, std::shared_ptr<const PiObj>& plugin);

    mutable pkMutex lock_;
    QzcTaskStatus* status_ = nullptr;
    std::shared_ptr<CallBack> callBack_;
};

class QzcPISnapshot : public QzcPIBase {
public:
    QzcPISnapshot();
    ~QzcPISnapshot();  // ends all snapshots that are left

    // --- Records ---

    void addSnapshot(SnapControlPtr record);
    SnapControlPtr find(std::uint32_t snapHandle) const;
    // By the source volume, or by the volume mounted there.
    SnapControlPtr find(std::u16string_view volume) const;
    std::vector<SnapControlPtr> records() const;

    // --- Taking them; the caller holds the lock ---

    // One snapshot outside a set. -1 when the volume has a live one.
    Rc initializeSnapshot(const krvSnapVolumeList_t& volume, const SnapshotOptions& options,
                          std::uint32_t& snapHandle);
    Rc initializeSnapshotSet(void* backupRequestor);
    // The commands before and after it, of all volumes or of one; `result` is what the last one answered.
    Rc preStartSnapshot(std::int32_t& result, std::uint32_t snapHandle = 0);
    Rc startSnapshot();
    Rc postStartSnapshot(std::int32_t& result, std::uint32_t snapHandle = 0);

    struct ErrorInfo {
        Rc rc;
        std::u16string text;
    };
    ErrorInfo getSnapshotErrorInfo(std::uint32_t handle) const;

    // --- Letting them go ---

    // One user less; the last one ends the snapshot. Handle 0 is all of them. The lock is not held while
    // it waits for the status thread, nor may the caller hold it, or a session's.
    Rc shutdownSnapshot(std::uint32_t snapHandle, bool force, bool failed);
    Rc cancelSnapshot(std::uint32_t snapHandle);         // the same for a user who gives up
    Rc getSnapshotCBRc(std::uint32_t snapHandle) const;  // why it died meanwhile

    // What else a filer's plug-in does, with the request and response of the action: see
    // plugin_records.h. 681: done, with a warning. After a failure the response is as it was.
    enum class Action : std::uint8_t {
        createBase = 0,
        difference = 1,
        connect = 3,
        findShareVolume = 4,
        setShareVolume = 5,
        newBase = 6,
    };
    Rc snapshotAction(std::uint32_t snapHandle, Action action, void* request, void* response);

    void setSnapshotSet(bool set) { snapshotSet_ = set; }
    std::uint32_t retryWait() const { return retryWait_; }  // seconds
    std::uint32_t retryCount() const { return retryCount_; }

private:
    // A plug-in may lack what it does not do.
    template <class Entry, class... Args>
    std::int16_t call(std::size_t slot, Args... args) const {
        auto* const function = plugin_->function<Entry>(slot);
        return function ? function(args...) : std::int16_t{0};
    }
    Rc retrying(std::string_view what, auto once) const;

    Rc initialize(SnapControl& record, std::uint32_t phase);
    Rc runCommand(SnapControl& record, bool post, std::int32_t& result);
    Rc reportCommand(const SnapControl& record, bool post, Rc why) const;
    Rc start(SnapControl& record, SnapInformation& information);
    Rc startSnapshotCB(const SnapControlPtr& record);

    Rc endSnapshot(SnapControl& record, bool failed);
    Rc StopSnapshot(std::uint32_t snapHandle, bool force, bool failed);
    Rc StopSnapshotSet();

    std::vector<SnapControlPtr> records_;
    std::uint32_t snapshotType_ = 0;
    SnapState setState_ = SnapState::none;
    bool snapshotSet_ = false;  // the records are one set
    std::uint32_t setHandle_ = 0;
    const std::uint32_t retryWait_, retryCount_;
};

}  // namespace zar
