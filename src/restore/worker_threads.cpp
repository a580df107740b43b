// The threads of a run, each with the worker that it is for.
#include "restore/restore_consumer.h"
#include "restore/restore_controller.h"
#include "restore/restore_monitor.h"

namespace zar {

template <class Routine>
Rc QzcRestoreController::startThread(std::u16string_view name, Routine routine) {
    ManagedThread thread;
    if (const Rc rc = BeginNamedThread(thread, name, std::move(routine)); rc.failed()) return rc;
    const Lock lock(mutex_);
    threads_.push_back(std::move(thread));
    return {};
}

Rc QzcRestoreController::startMonitor() {
    return startThread(u"Restore Monitor", [this] {
        QzcRestoreMonitor(*this).Monitor();
        finished_ = true;
        changed();
        status_->wakeUp();
    });
}

bool QzcRestoreController::startConsumer() {
    ++consumers_;
    const std::u16string_view name = firstSessionTaken_ ? u"Res/Ret Consumer" : u"1st Restore Consumer";
    if (startThread(name, [this] { QzcRestoreConsumer(*this).Run(); }).ok()) return true;
    --consumers_;
    return false;
}

}  // namespace zar
