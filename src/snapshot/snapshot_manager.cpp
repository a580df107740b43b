#include "snapshot/snapshot_manager.h"

#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/codes.h"
#include "snapshot/read_places.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::int16_t busy = 29;
constexpr std::uint8_t hardware = 4;

struct Code {
    std::int16_t plugin;
    std::int32_t engine;
};
// Sorted by the plug-in's code.
constexpr Code codes[] = {
    {-1, -1},  {0, 0},    {1, 102},     {2, 109},     {3, 651},  {4, 652},  {6, 654},  {7, 659},
    {8, 660},  {9, 0},    {13, 661},    {14, 656},    {15, 657}, {16, 658}, {17, 655}, {18, 662},
    {19, 663}, {21, 671}, {22, 673},    {26, 675},    {27, 676}, {28, 677}, {32, 650}, {33, 6122},
    {34, 679}, {35, 680}, {36, 681},    {37, 6129},   {38, 683}, {39, 684}, {40, 685}, {41, 6130},
    {42, 687}, {43, 699}, {4004, 4004}, {6124, 6124},
};

std::string_view providerNameOf(std::uint8_t type) {
    return type == 1    ? "RURU"
           : type == 2  ? "LINUX LVM"
           : type == 3  ? "VSS"
           : type == 6  ? "Porda JFS2"
           : type == 13 ? "NONE"
                        : "Unknown";
}

// A record's texts stay where they are while the plug-in looks at them.
SnapVolumeRecord recordOf(const krvSnapVolumeList_t& volume) {
    const auto text = [](const std::u16string& value) { return value.empty() ? nullptr : value.c_str(); };
    SnapVolumeRecord record = {};
    record.kind = volume.kind;
    record.sourceName = text(volume.sourceName);
    record.volumeName = text(volume.volumeName);
    record.origSourceName = text(volume.origSourceName);
    record.auxName = text(volume.auxName);
    record.auxValue = volume.auxValue;
    record.targetName = text(volume.targetName);
    record.origTargetName = text(volume.origTargetName);
    record.cacheSize = volume.cacheSize;
    record.value32 = volume.value32;
    record.value16 = volume.value16;
    record.snapshotName = text(volume.snapshotName);
    record.snapshotId = text(volume.snapshotId);
    record.vmpVolumeName = text(volume.vmpVolumeName);
    record.providerType = volume.providerType;
    record.obeysExcludes = volume.obeysExcludes;
    record.value16c = volume.value16c;
    record.snapshotTime = volume.snapshotTime;
    return record;
}

SnapOptionsRecord recordOf(const SnapshotOptions& options) {
    const auto text = [](const std::u16string& value) { return value.empty() ? nullptr : value.c_str(); };
    SnapOptionsRecord record = {};
    record.version = 2;
    record.cacheSize = options.cacheSize;
    record.cacheLocation = text(options.cacheLocation);
    record.preSnapshotCmd = text(options.preSnapshotCmd);
    record.postSnapshotCmd = text(options.postSnapshotCmd);
    record.fsIdleWait = options.fsIdleWait;
    record.fsIdleWaitMin = options.fsIdleWaitMin;
    record.fsIdleWaitMinSet = options.fsIdleWaitMinSet;
    record.fsIdleRetries = options.fsIdleRetries;
    record.snapshotType = options.snapshotType;
    record.backupRequestor = options.backupRequestor;
    record.systemProviderOnly = options.useSystemProvider;
    return record;
}

void prepare(SnapInformation& information) {
    information.version = 2;
    information.mark = 1;
}

// One beside the given, for the news of a plug-in alone.
Rc openOwnSession(std::shared_ptr<SessionObject>& session) {
    const std::shared_ptr<SessionObject> own = new_SessionObject(session->optionSet);
    if (!own) return rc::noMemory;
    sessSetOpenInfo(*own, sessGetOpenInfo(*session));
    own->attr.child = true;
    const Rc rc = checkSession(*own);
    if (rc.ok()) session = own;
    return rc;
}

// A first base needs no more than this.
SnapDiffRequest forFirstBase(const SnapDiffRequest& all) {
    SnapDiffRequest request = {};
    request.filerHandle = all.filerHandle;
    request.volume = all.volume;
    request.baseSnapshot = all.baseSnapshot;
    request.existingBaseName = all.existingBaseName;
    request.baseSnapCreateTime = all.baseSnapCreateTime;
    request.baseCreatedByClient = all.baseCreatedByClient;
    request.useExistingBase = all.useExistingBase;
    return request;
}

}  // namespace

Rc snapshotRc(std::int16_t pluginCode) {
    const Code* const row = std::ranges::lower_bound(codes, pluginCode, {}, &Code::plugin);
    return row != std::end(codes) && row->plugin == pluginCode ? Rc(row->engine) : rc::snapshotFailed;
}

// --- The plug-in ---

Rc QzcPIBase::setupPlugin(std::uint16_t id, const void* input, std::shared_ptr<const PiObj>& plugin) {
    Wiped<SnapInitAnswer> answer;
    answer.version = 1;
    Rc rc;
    PluginTable* const table = current<PluginTable>();
    const SnapInitRecord question{1, table ? table->clientUtil() : nullptr, input};
    std::unique_ptr<PiObj> made = table ? table->new_PiObj(id, &question, &answer, rc) : nullptr;
    if (!made)
        return rc.ok()              ? Rc(4001)
               : rc.number() < 4000 ? snapshotRc(static_cast<std::int16_t>(rc.number()))
                                    : rc;
    plugin = std::move(made);
    return {};
}

bool QzcPIBase::matchPluginCriteria(const PiSnapProviderInfo& wanted, const PiSnapProviderInfo& has) {
    const auto equal = [](std::uint32_t want, std::uint32_t is) { return want == 0 || want == is; };
    const auto covers = [](std::uint32_t want, std::uint32_t is) { return (want & is) == want; };
    return wanted.stVersion == has.stVersion && equal(wanted.stackPos, has.stackPos) &&
           equal(wanted.snapProvider, has.snapProvider) && covers(wanted.funcMap, has.funcMap) &&
           covers(wanted.fsMap, has.fsMap);
}

void QzcPIBase::CallBack::close() {
    const std::lock_guard lock(mutex_);
    if (QzcTaskStatus* const status = std::exchange(status_, nullptr)) status->ccDeleteTasklet(tasklet_);
}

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
        const PiSnapProviderInfo has = table->piGetPluginInfo(id)->provider.value_or(PiSnapProviderInfo());
        if (!criteria || matchPluginCriteria(*criteria, has)) found.push_back(id);
    }
    return {};
}

Rc QzcPIBase::setPIType(std::uint16_t id, const void* input) {
    const pkMutexGuard held(lock_);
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
    if (const auto to = callBack())
        to->tell([&](QzcTaskletStatus& tasklet) { (void)tasklet.ccMsgStatus(news); });
}

// --- The manager ---

QzcPISnapshot::QzcPISnapshot()
    : retryWait_(testFlag(TEST_SETVSSDELAY) ? static_cast<std::uint32_t>(testFlagNumber(TEST_SETVSSDELAY))
                                            : 30),
      retryCount_(testFlag(TEST_SETVSSMAXRETRY)
                      ? static_cast<std::uint32_t>(testFlagNumber(TEST_SETVSSMAXRETRY))
                      : 3) {}

QzcPISnapshot::~QzcPISnapshot() {
    (void)shutdownSnapshot(0, true, false);
}

template <class Try>
Rc QzcPISnapshot::retrying(std::string_view what, Try once) const {
    for (std::uint32_t tries = 0;; ++tries) {
        const std::int16_t code = once();
        if (code != busy || tries == retryCount_) return snapshotRc(code);
        ZAR_TRACE(TR_SNAPSHOT, "%s: the provider is busy; again in %u seconds\n", what, retryWait_);
        if (const auto to = callBack()) {
            StatusChange news;
            news.to = StatusChange::To::writersWait;
            news.argument = retryWait_;
            to->tell([&](QzcTaskletStatus& tasklet) { (void)tasklet.ccMsgStatus(news); });
        }
        if (const Rc rc = psSleepSeconds(retryWait_); rc.failed()) return rc;
    }
}

// --- Records ---

void QzcPISnapshot::addSnapshot(SnapControlPtr record) {
    const pkMutexGuard held(lock());
    records_.push_back(std::move(record));
}

std::vector<SnapControlPtr> QzcPISnapshot::records() const {
    const pkMutexGuard held(lock());
    return records_;
}

SnapControlPtr QzcPISnapshot::find(std::uint32_t snapHandle) const {
    const pkMutexGuard held(lock());
    const auto found =
        std::ranges::find(records_, snapHandle, [](const auto& one) { return one->snapHandle; });
    return found == records_.end() ? nullptr : *found;
}

SnapControlPtr QzcPISnapshot::find(std::u16string_view volume) const {
    const pkMutexGuard held(lock());
    for (const SnapControlPtr& record : records_) {
        const krvSnapVolumeList_t& its = record->volume;
        if (StriCmp(its.sourceName, volume) == 0 ||
            (!its.vmpVolumeName.empty() && StriCmp(its.vmpVolumeName, volume) == 0))
            return record;
    }
    return nullptr;
}

// --- Taking them ---

Rc QzcPISnapshot::initialize(SnapControl& record, std::uint32_t phase) {
    SnapVolumeRecord volume = recordOf(record.volume);
    SnapOptionsRecord options = recordOf(record.options);
    std::uint32_t handle = record.snapHandle;
    const Rc rc = retrying("krvInitializeSnapshot", [&] {
        return call<snapEntry::Initialize>(snapEntry::initialize, &volume, &options, phase, &handle,
                                           setHandle_);
    });
    record.initDone = rc.ok();
    record.snapState = rc.ok() ? SnapState::initialised : SnapState::none;
    record.snapHandle = rc.ok() ? handle : 0;
    if (rc.failed()) record.cbRc = rc.number();
    return rc;
}

Rc QzcPISnapshot::initializeSnapshot(const krvSnapVolumeList_t& volume, const SnapshotOptions& options,
                                     std::uint32_t& snapHandle) {
    if (!isInitialized()) return rc::notUsable;
    const pkMutexGuard held(lock());
    if (const SnapControlPtr before = find(volume.sourceName)) {
        if (before->snapState != SnapState::terminated) return rc::refused;
        std::erase(records_, before);
    }
    auto record = std::make_shared<SnapControl>();
    record->volume = copySnapNode(volume);
    record->options = options;
    SnapVolumeRecord its = recordOf(record->volume);
    SnapOptionsRecord how = recordOf(record->options);
    const Rc rc = snapshotRc(call<snapEntry::Initialize>(snapEntry::initialize, &its, &how, std::uint32_t{0},
                                                         &record->snapHandle, std::uint32_t{0}));
    if (rc.failed()) return rc;
    record->snapState = SnapState::initialised;
    snapHandle = record->snapHandle;
    snapshotType_ = options.snapshotType;
    records_.push_back(std::move(record));
    return {};
}

Rc QzcPISnapshot::initializeSnapshotSet(void* backupRequestor) {
    if (!isInitialized()) return rc::unexpected;
    const pkMutexGuard held(lock());
    if (setState_ == SnapState::initialised) return {};
    if (records_.empty()) return rc::unexpected;

    char16_t name[2305] = {};
    SnapOptionsRecord options = {};
    options.backupRequestor = backupRequestor;
    const auto initialiseSet = [&](std::uint32_t phase) {
        return retrying("krvInitializeSnapshotSet", [&] {
            return call<snapEntry::InitializeSet>(snapEntry::initializeSet, &name[0], &options, phase,
                                                  &setHandle_);
        });
    };
    if (snapshotSet_)
        if (const Rc rc = initialiseSet(0); rc.failed()) return rc;
    Rc last;
    for (const SnapControlPtr& record : records_) {
        last = initialize(*record, 1);
        if (last.failed() && snapshotSet_) return last;
    }
    for (const SnapControlPtr& record : records_) {
        if (record->cbRc != 0 || record->snapState != SnapState::initialised) continue;
        if (record->providerType != hardware)
            tellPeople(nlMsgTextW(17160, shownVolume(record->volume), providerNameOf(record->providerType)));
        last = initialize(*record, 2);
    }
    setState_ = SnapState::initialised;
    return snapshotSet_ ? initialiseSet(1) : last;
}

QzcPISnapshot::ErrorInfo QzcPISnapshot::getSnapshotErrorInfo(std::uint32_t handle) const {
    if (!isInitialized()) return {rc::notUsable, {}};
    Wiped<SnapErrorInfo> info;
    (void)call<snapEntry::GetError>(snapEntry::getError, handle, static_cast<SnapErrorInfo*>(&info));
    return {snapshotRc(static_cast<std::int16_t>(info.code)), textIn(info.text)};
}

// One place says what went wrong with a volume's command.
Rc QzcPISnapshot::reportCommand(const SnapControl& record, bool post, Rc why) const {
    const bool ofCommand = why == (post ? rc::commandAfterFailed : rc::commandBeforeFailed);
    const std::u16string text =
        ofCommand ? nlMsgTextW(MessageNumber::computed(post ? 1374 : 1373), shownVolume(record.volume))
                  : nlMsgTextW(5263, post ? "postStartSnapshot" : "preStartSnapshot",
                               getSnapshotErrorInfo(record.snapHandle).text);
    tellPeople(text);
    (void)errorLogWrite(text);
    return why;
}

Rc QzcPISnapshot::runCommand(SnapControl& record, bool post, std::int32_t& result) {
    Wiped<SnapInformation> command;
    prepare(command);
    command.post = post && !record.options.preSnapshotCmd.empty();
    const Rc rc = snapshotRc(
        call<snapEntry::WithInformation>(post ? snapEntry::postStart : snapEntry::preStart, record.snapHandle,
                                         static_cast<SnapInformation*>(&command)));
    if (const auto answered = static_cast<std::int32_t>(command.commandResult)) result = answered;
    // What a command has stopped before it failed is started again, too.
    if (post)
        record.snapState = SnapState::postCommandDone;
    else if (rc.ok() || rc == rc::commandBeforeFailed)
        record.snapState = SnapState::preCommandDone;
    return rc;
}

Rc QzcPISnapshot::preStartSnapshot(std::int32_t& result, std::uint32_t snapHandle) {
    if (!isInitialized()) return rc::notUsable;
    if (setState_ >= SnapState::preCommandDone) return {};
    if (records_.empty()) return rc::unexpected;
    if (snapHandle != 0) {
        const SnapControlPtr record = find(snapHandle);
        return record && record->snapState == SnapState::initialised ? runCommand(*record, false, result)
                                                                     : rc::notUsable;
    }
    for (const SnapControlPtr& record : records_) {
        if (record->snapState != SnapState::initialised) continue;
        if (const Rc rc = runCommand(*record, false, result); rc.failed())
            return reportCommand(*record, false, rc);
    }
    setState_ = SnapState::preCommandDone;
    return {};
}

Rc QzcPISnapshot::start(SnapControl& record, SnapInformation& information) {
    const Rc rc =
        snapshotRc(call<snapEntry::WithInformation>(snapEntry::start, record.snapHandle, &information));
    if (rc.failed()) {
        (void)errorLogWrite(nlMsgTextW(5263, "startSnapshot", getSnapshotErrorInfo(record.snapHandle).text));
        return rc;
    }
    record.virtualVolumeName = textIn(information.volumeName);
    // Without a name, or with that of another volume, the wrong files would be read.
    const auto sameName = [&](const SnapControlPtr& other) {
        return other.get() != &record && other->virtualVolumeName == record.virtualVolumeName;
    };
    if (record.virtualVolumeName.empty() || std::ranges::any_of(records_, sameName)) {
        record.virtualVolumeName.clear();
        return rc::snapshotFailed;
    }
    if (record.snapshotName.empty()) record.snapshotName = textIn(information.snapshotName);
    if (record.snapshotAttr.empty()) record.snapshotAttr = textIn(information.snapshotAttr);
    if (record.providerId.empty()) record.providerId = textIn(information.providerId);
    return {};
}

Rc QzcPISnapshot::startSnapshot() {
    if (!isInitialized()) return rc::notUsable;
    if (setState_ >= SnapState::started) return {};
    if (records_.empty()) return rc::unexpected;
    if (snapshotSet_) {
        Wiped<SnapInformation> information;
        const Rc rc = retrying("krvStartSnapshot", [&] {
            prepare(information);
            return call<snapEntry::WithInformation>(snapEntry::start, setHandle_,
                                                    static_cast<SnapInformation*>(&information));
        });
        if (rc.failed()) return rc;
    }
    for (const SnapControlPtr& record : records_) {
        const SnapState state = record->snapState;
        if (state != SnapState::initialised && state != SnapState::preCommandDone) continue;
        Wiped<SnapInformation> information;
        prepare(information);
        if (const Rc rc = start(*record, information); rc.failed()) return rc;
        record->snapState = SnapState::started;
        if (const Rc rc = startSnapshotCB(record); rc.failed()) return rc;
    }
    setState_ = SnapState::started;
    return {};
}

Rc QzcPISnapshot::postStartSnapshot(std::int32_t& result, std::uint32_t snapHandle) {
    if (!isInitialized()) return rc::notUsable;
    if (setState_ >= SnapState::postCommandDone) return {};
    if (records_.empty()) return rc::unexpected;
    if (snapHandle != 0) {
        const SnapControlPtr record = find(snapHandle);
        return record && record->snapState == SnapState::started ? runCommand(*record, true, result)
                                                                 : rc::notUsable;
    }
    // What was stopped before the snapshot is started again everywhere.
    FirstFailure first;
    for (const SnapControlPtr& record : records_) {
        const bool hasNoSnapshot = record->snapState == SnapState::preCommandDone;
        if (record->snapState != SnapState::started && !hasNoSnapshot) continue;
        if (const Rc rc = runCommand(*record, true, result); rc.failed())
            first.note(reportCommand(*record, true, rc));
        if (hasNoSnapshot) record->snapState = SnapState::initialised;
    }
    setState_ = SnapState::postCommandDone;
    return first.result();
}

// --- What filers do besides snapshots ---

Rc QzcPISnapshot::snapshotAction(std::uint32_t snapHandle, Action action, void* request, void* response) {
    if (!isInitialized()) return rc::notUsable;
    if (records().empty()) return rc::unexpected;
    const SnapControlPtr record = find(snapHandle);
    if (!record || record->snapState == SnapState::none || record->snapState == SnapState::terminated)
        return rc::notUsable;

    SnapDiffRequest firstBase;
    Wiped<SnapDiffResponse> differences;
    Wiped<FilerConnectResponse> connection;
    SnapActionRecord asked{1, static_cast<std::uint32_t>(action), request};
    SnapResultRecord answer{0, response};
    switch (action) {
        case Action::createBase:
            firstBase = forFirstBase(*static_cast<const SnapDiffRequest*>(request));
            asked.request = &firstBase;
            [[fallthrough]];
        case Action::difference:
        case Action::newBase:
            answer.response = static_cast<SnapDiffResponse*>(&differences);
            break;
        case Action::connect:
            answer.response = static_cast<FilerConnectResponse*>(&connection);
            break;
        case Action::findShareVolume:
        case Action::setShareVolume:
            break;
        default:
            ZAR_TRACE(TR_SNAPSHOT, "snapshotAction(): Invalid action type: <%d>.\n",
                      static_cast<int>(action));
            return rc::notUsable;
    }
    const Rc rc = snapshotRc(call<snapEntry::Action>(snapEntry::action, snapHandle, &asked, &answer));
    if (rc.ok() || rc == rc::filerTooOld) {
        if (answer.response == &differences) *static_cast<SnapDiffResponse*>(response) = differences;
        if (answer.response == &connection) *static_cast<FilerConnectResponse*>(response) = connection;
        record->snapState = action == Action::connect ? SnapState::initialised : SnapState::started;
        return rc;
    }
    if (rc != rc::filerNameUnsendable)
        (void)errorLogWrite(nlMsgTextW(5263, "snapshotAction", getSnapshotErrorInfo(snapHandle).text));
    return rc;
}

}  // namespace zar
