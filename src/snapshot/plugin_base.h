// One plug-in, bound for the length of a run, and through whom its work reports to people.
#pragma once

#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"
#include "status/task_status.h"
#include "system/plugins/plugins.h"

namespace zar {

class SessionObject;

class QzcPIBase {
public:
    QzcPIBase() = default;
    virtual ~QzcPIBase();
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
    virtual bool matchPluginCriteria(const PiSnapProviderInfo& wanted,
                                     const PiSnapProviderInfo& has) const = 0;
    virtual Rc setupPlugin(std::uint16_t id, const void* input, std::shared_ptr<const PiObj>& plugin) = 0;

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
    mutable pkMutex lock_;
    QzcTaskStatus* status_ = nullptr;
    std::shared_ptr<CallBack> callBack_;
};

}  // namespace zar
