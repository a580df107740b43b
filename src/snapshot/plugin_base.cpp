/*
 * Finds plug-ins by type and description, binds one, and leads its news to a run. setTaskStatus()
 * has to come before prepareCallBack(), which adds a tasklet for the news; tellPeople() then
 * writes to that tasklet until it is closed. Without one, texts are dropped.
 */
#include "snapshot/plugin_base.h"

#include "base/codes.h"
#include "base/current.h"
#include "base/trace/trace_flags.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "system/codes.h"

namespace zar {
namespace {

// One beside the given, for the news of a plug-in alone.
Rc openOwnSession(std::shared_ptr<SessionObject>& session) {
    // The caller's pointer is replaced only after the new session has passed its check; on failure
    // it keeps the given one.
    const std::shared_ptr<SessionObject> own = new_SessionObject(session->optionSet);
    if (!own) return rc::noMemory;
    sessSetOpenInfo(*own, sessGetOpenInfo(*session));
    own->attr.child = true;
    const Rc rc = checkSession(*own);
    if (rc.ok()) session = own;
    return rc;
}

}  // namespace

// Shares its mutex with tell(), so it waits for news under way, and later news find no status and
// are dropped. A second call does nothing.
void QzcPIBase::CallBack::close() {
    const std::lock_guard lock(mutex_);
    if (QzcTaskStatus* const status = std::exchange(status_, nullptr)) status->ccDeleteTasklet(tasklet_);
}

// Threads may still hold the callback, so letting go of it here would not be enough to silence
// them.
QzcPIBase::~QzcPIBase() {
    if (callBack_) callBack_->close();
}

Rc QzcPIBase::queryForPIType(PluginType type, const PiSnapProviderInfo* criteria,
                             std::vector<std::uint16_t>& found) const {
    if (type == PluginType::any) return rc::invalidParameter;
    const PluginTable* const table = current<PluginTable>();
    const std::vector<std::uint16_t> ids =
        table ? table->piFindPluginsByType(type) : std::vector<std::uint16_t>();
    if (ids.empty()) return rc::pluginMissing;
    for (const std::uint16_t id : ids) {
        // A plug-in without a provider description is compared as an empty one. Matches are
        // appended; what `found` held before stays.
        const PiSnapProviderInfo has = table->piGetPluginInfo(id)->provider.value_or(PiSnapProviderInfo());
        if (!criteria || matchPluginCriteria(*criteria, has)) found.push_back(id);
    }
    return {};
}

Rc QzcPIBase::setPIType(std::uint16_t id, const void* input) {
    const pkMutexGuard held(lock_);
    // Once one is bound, this succeeds without looking at `id`, even if it names another.
    return isInitialized() ? Rc() : setupPlugin(id, input, plugin_);
}

void QzcPIBase::setTaskStatus(QzcTaskStatus* status) {
    const pkMutexGuard held(lock_);
    status_ = status;
}

Rc QzcPIBase::prepareCallBack(std::shared_ptr<SessionObject> session) {
    const pkMutexGuard held(lock_);
    if (!session || !status_) return rc::invalidParameter;
    if (testFlag(TEST_CREATEPLUGINSESSION))
        if (const Rc rc = openOwnSession(session); rc.failed()) return rc;
    const std::shared_ptr<QzcTaskletStatus> tasklet = status_->ccAddTasklet(std::move(session));
    if (!tasklet) return rc::noMemory;
    // The old callback is closed only when the new tasklet exists, so a failure above leaves the
    // news going where they went.
    if (callBack_) callBack_->close();
    callBack_ = std::make_shared<CallBack>(*status_, tasklet);
    return {};
}

std::shared_ptr<QzcPIBase::CallBack> QzcPIBase::callBack() const {
    const pkMutexGuard held(lock_);
    return callBack_;
}

void QzcPIBase::tellPeople(std::u16string_view text) const {
    StatusChange news;
    news.to = StatusChange::To::text;
    news.text = text;
    // callBack() gives up the lock before the news are told, and the copied pointer keeps the
    // callback alive meanwhile.
    if (const auto to = callBack())
        to->tell([&](QzcTaskletStatus& tasklet) { (void)tasklet.ccMsgStatus(news); });
}

}  // namespace zar
