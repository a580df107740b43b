#include "vm/mover/data_mover.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "backup/codes.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/transport/comm_object.h"
#include "system/codes.h"
#include "vm/mover/codes.h"
#include "vm/mover/loaded_api.h"

namespace zar {
namespace {

// Puts texts into records. One that does not fit is refused: a name that was cut could be another's.
class RecordTexts {
public:
    template <std::size_t size>
    void put(char (&field)[size], std::u16string_view text) {
        const std::string narrow = toUtf8(text);
        if (narrow.size() >= size || narrow.find('\0') != std::string::npos) {
            rc_ = rc::nameTooLong;
            return;
        }
        std::ranges::copy(narrow, field);
        field[narrow.size()] = 0;
    }
    Rc result() const { return rc_; }

private:
    Rc rc_;
};

Rc fill(ApiObjectName& record, const VmObjectName& name, std::uint8_t type) {
    RecordTexts texts;
    texts.put(record.fs, name.fs);
    texts.put(record.hl, name.hl);
    texts.put(record.ll, name.ll);
    record.type = type;
    return texts.result();
}

constexpr std::uint8_t typeOf(VmObjectKind kind) {
    return kind == VmObjectKind::directory ? apiType::directory : apiType::file;
}

// Whoever answers may forget the zero at the end.
template <std::size_t size>
std::u16string textOf(const char (&field)[size]) {
    return toUtf16(std::string_view(field, static_cast<std::size_t>(std::ranges::find(field, '\0') - field)));
}

ApiDate dateOf(const dsDate& date) {
    return {date.year(), date.month, date.day, date.hour, date.minute, date.second};
}
dsDate dateOf(const ApiDate& date) {
    return {date.year, date.month, date.day, date.hour, date.minute, date.second};
}

template <std::size_t size>
std::vector<std::uint8_t> infoOf(const std::uint8_t (&info)[size], std::uint16_t length) {
    return {info, info + std::min<std::size_t>(length, size)};
}

Rc putInfo(ApiFileSpaceAttributes& attributes, ByteView info) {
    if (info.size() > sizeof attributes.info) return rc::unexpected;
    attributes.drive = 'z';
    attributes.infoLength = static_cast<std::uint16_t>(info.size());
    std::ranges::copy(info, attributes.info);
    return {};
}

// A narrow text for a pointer of a record; null for one that is not given.
class GivenText {
public:
    explicit GivenText(std::u16string_view text) : text_(toUtf8(text)) {}
    const char* get() const { return text_.empty() ? nullptr : text_.c_str(); }

private:
    const std::string text_;
};

const ApiFunctions* functions() {
    const LoadedClientApi* const api = current<LoadedClientApi>();
    return api ? api->functions() : nullptr;
}

std::string messageOf(std::uint32_t handle, Rc rc) {
    const ApiFunctions* const api = functions();
    char text[mostMessageText] = {};
    if (api) (void)api->zarRCMsg(handle, static_cast<std::int16_t>(rc.number()), text);
    text[mostMessageText - 1] = 0;
    return text;
}

// What the library itself was asked for; who measures its class alone sees no more.
InstrCategory inApiClass(InstrCategory category) {
    switch (category) {
        case InstrCategory::vmSendData:
            return InstrCategory::apiSendData;
        case InstrCategory::vmGetData:
            return InstrCategory::apiGetData;
        case InstrCategory::vmQuery:
            return InstrCategory::apiQuery;
        case InstrCategory::vmTransaction:
            return InstrCategory::apiEndTxn;
        default:
            return InstrCategory::apiMisc;
    }
}

// Calls a function of the library, and traces it. `good` are answers that are none of its failures.
template <class Work>
Rc callApi(std::uint32_t handle, const char* name, InstrCategory category, Work&& work,
           std::initializer_list<std::int16_t> good = {}) {
    ZAR_TRACE(TR_ENTER, "=========> Entering vmAPISendData::%s()\n", name);
    const ApiFunctions* const api = functions();
    if (!api) return rc::libraryMissing;
    std::int16_t answer = 0;
    {
        const InstrInterval interval(category), inApi(inApiClass(category));
        answer = work(*api);
    }
    const Rc rc(answer);
    if (rc.failed() && std::ranges::find(good, answer) == good.end())
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::%s(): error %d. rcMsg=%s\n", name, rc, messageOf(handle, rc));
    ZAR_TRACE(TR_ENTER, "=========> vmAPISendData::%s(): Exiting, rc = %d\n", name, rc);
    return rc;
}

}  // namespace

// --- Library and session ---

Rc vmAPISendData::initDataMoverAPI(std::u16string_view apiDir, std::u16string_view logDir,
                                   std::u16string_view optionsFile, std::u16string_view logName) {
    LoadedClientApi* const api = current<LoadedClientApi>();
    if (!api) return rc::libraryMissing;
    const auto setUp = std::make_unique<ApiSetUp>();
    RecordTexts texts;
    setUp->recordVersion = 4;
    texts.put(setUp->apiDirectory, apiDir);
    texts.put(setUp->logDirectory, logDir);
    texts.put(setUp->optionsFile, optionsFile);
    texts.put(setUp->logName, logName);
    setUp->reserved = 1;
    return texts.result().failed() ? texts.result() : api->use(*setUp);
}

Rc vmAPISendData::termDataMoverAPI() {
    if (LoadedClientApi* const api = current<LoadedClientApi>()) api->endUse();
    return {};
}

vmAPISendData::~vmAPISendData() {
    (void)endSession();
}

Rc vmAPISendData::startSession(const SignOn& signOn) {
    if (const Rc rc = endSession(); rc.failed()) return rc;
    const GivenText node(signOn.node), owner(signOn.owner), userName(signOn.userName),
        application(signOn.application), options(signOn.options);
    const auto passwordOf = [](const Secret& password, std::string& text) {
        const ByteView bytes = password.revealBytes();
        text.assign(bytes.begin(), bytes.end());
        return text.empty() ? nullptr : text.c_str();
    };
    std::string password, userPassword;
    ApiVersion version{0, 7, 1, 4, 0, {}};
    ApiOpen open{};
    open.recordVersion = 5;
    open.version = &version;
    open.node = node.get();
    open.owner = owner.get();
    open.password = passwordOf(signOn.password, password);
    open.userName = userName.get();
    open.userPassword = passwordOf(signOn.userPassword, userPassword);
    open.application = application.get();
    open.optionsFile = "";
    open.options = options.get();
    open.delimiter = '\\';
    ApiOpenResult result{};
    ended_ = {};
    const Rc rc = callApi(0, "startSession", InstrCategory::other,
                          [&](const ApiFunctions& api) { return api.zarInitEx(&handle_, &open, &result); });
    for (std::string* const secret : {&password, &userPassword}) wipe(secret->data(), secret->size());
    if (rc.failed()) handle_ = 0;
    return rc;
}

// One that has ended is forgotten, whatever the library says to it.
Rc vmAPISendData::endSession() {
    queryType_ = apiQuery::none;
    const std::uint32_t handle = std::exchange(handle_, 0);
    if (handle == 0) return {};
    return callApi(0, "endSession", InstrCategory::other,
                   [&](const ApiFunctions& api) { return api.zarTerminate(handle); });
}

Rc vmAPISendData::despiteLostLines(const std::function<Rc()>& step) {
    constexpr int mostLosses = 5;
    for (int losses = 0;; ++losses) {
        const Rc rc = step();
        if (!reopen_ || !isCommFailure(rc) || losses == mostLosses) return rc;
        if (const Rc reopened = reopen_(); reopened.failed()) return reopened == rc::refused ? rc : reopened;
    }
}

Rc vmAPISendData::GetDefaultMCName(std::u16string& mgmtClass) {
    const auto info = std::make_unique<ApiSessionInfo>();
    info->recordVersion = 6;
    const Rc rc = callApi(handle_, "GetDefaultMCName", InstrCategory::other,
                          [&](const ApiFunctions& api) { return api.zarQuerySessInfo(handle_, info.get()); });
    if (rc.ok()) mgmtClass = textOf(info->defaultClass);
    return rc;
}

Rc vmAPISendData::getMaxObjPerTxn(std::uint16_t& most) {
    const auto info = std::make_unique<ApiSessionInfo>();
    info->recordVersion = 6;
    const Rc rc = callApi(handle_, "getMaxObjPerTxn", InstrCategory::other,
                          [&](const ApiFunctions& api) { return api.zarQuerySessInfo(handle_, info.get()); });
    constexpr std::uint16_t one = 1, limit = 256;
    most = rc.ok() ? std::clamp(info->objectLimit, one, limit) : one;
    return rc;
}

// --- Management classes ---

Rc vmAPISendData::checkDeduplication(std::u16string_view mgmtClass) {
    if (mgmtClass.empty()) {
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::checkCompressionAllowed(): error mcName is NULL\n");
        return rc::refused;
    }
    const auto info = std::make_unique<ApiSessionInfo>();
    info->recordVersion = 6;
    if (const Rc rc =
            callApi(handle_, "checkCompressionAllowed", InstrCategory::vmQuery,
                    [&](const ApiFunctions& api) { return api.zarQuerySessInfo(handle_, info.get()); });
        rc.failed())
        return rc;
    if (info->deduplication != 1) {
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::checkCompressionAllowed(): Deduplication set to %d\n",
                  info->deduplication);
        return rc::refused;
    }
    bool allowed = false;
    const Rc rc =
        forEachClass(mgmtClass, [&](const ApiClassAnswer& answer) { allowed |= answer.deduplicates != 0; });
    return rc.ok() && allowed ? rc::success : rc::refused;
}

Rc vmAPISendData::forEachClass(std::u16string_view mgmtClass,
                               const std::function<void(const ApiClassAnswer&)>& take) {
    const std::string name = toUtf8(mgmtClass);
    const ApiClassQuery query{1, name.c_str(), 1};
    Rc rc = callApi(handle_, "queryMC", InstrCategory::vmQuery, [&](const ApiFunctions& api) {
        return api.zarBeginQuery(handle_, apiQuery::mgmtClass, &query);
    });
    if (rc.failed()) return rc;
    while (true) {
        ApiClassAnswer answer{};
        answer.recordVersion = 4;
        ApiData data{3, sizeof answer, 0, &answer, 0};
        rc = callApi(handle_, "queryMC", InstrCategory::vmQuery,
                     [&](const ApiFunctions& api) { return api.zarGetNextQObj(handle_, &data); },
                     {apiRc::moreData, apiRc::finished});
        if (rc != Rc(apiRc::moreData)) break;
        take(answer);
    }
    const Rc ended = callApi(handle_, "queryMC", InstrCategory::vmQuery,
                             [&](const ApiFunctions& api) { return api.zarEndQuery(handle_); });
    return rc == Rc(apiRc::finished) ? ended : rc.ok() ? rc::refused : rc;
}

Rc vmAPISendData::checkDeduplicationForData(std::u16string_view mgmtClass) {
    const Rc rc = checkDeduplication(mgmtClass);
    compressData_ = rc.ok();
    return rc;
}

Rc vmAPISendData::checkDeduplicationForCtl(std::u16string_view mgmtClass, bool skip) {
    compressControl_ = false;
    if (skip) return {};
    const Rc rc = checkDeduplication(mgmtClass);
    compressControl_ = rc.ok();
    return rc;
}

Rc vmAPISendData::validateMC(std::u16string_view mgmtClass) {
    bool hasGroup = true;
    const Rc rc =
        forEachClass(mgmtClass, [&](const ApiClassAnswer& answer) { hasGroup &= answer.copyGroup[0] != 0; });
    return rc.ok() && !hasGroup ? rc::noBackupGroup : rc;
}

// --- Transactions ---

Rc vmAPISendData::beginTxn() {
    ended_ = {};
    return callApi(handle_, "beginTxn", InstrCategory::vmTransaction,
                   [&](const ApiFunctions& api) { return api.zarBeginTxn(handle_); });
}

Rc vmAPISendData::endTxn(std::uint16_t* reason, std::uint64_t* leader) {
    constexpr std::uint8_t commit = 1;
    if (reason) *reason = 0;
    if (leader) *leader = 0;
    return ended_.failed() ? ended_ : vote(commit, reason, leader);
}

Rc vmAPISendData::abortTxn() {
    constexpr std::uint8_t abort = 2;
    return ended_.failed() ? ended_ : vote(abort, nullptr, nullptr);
}

Rc vmAPISendData::vote(std::uint8_t way, std::uint16_t* reason, std::uint64_t* leader) {
    const ApiVote vote{1, handle_, way};
    ApiVoteResult result{};
    result.recordVersion = 1;
    Rc rc = callApi(handle_, "endTxn", InstrCategory::vmTransaction,
                    [&](const ApiFunctions& api) { return api.zarEndTxnEx(&vote, &result); });
    if (rc.ok()) {
        if (leader) *leader = result.leader;
        return rc;
    }
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::endTxn():    reasonMsg=%s\n", messageOf(handle_, Rc(result.reason)));
    if (reason) *reason = result.reason;
    return rc == Rc(apiRc::checkReason) && result.reason != 0 ? Rc(result.reason) : rc;
}

Rc vmAPISendData::inTransaction(const std::function<Rc()>& work, std::uint64_t* leader) {
    return despiteLostLines([&] {
        if (const Rc rc = beginTxn(); rc.failed()) return rc;
        const Rc rc = work();
        const Rc ended = rc.ok() ? endTxn(nullptr, leader) : abortTxn();
        return rc.failed() ? rc : ended;
    });
}

// The server has given the transaction up: it ends here, and once. What it says first is the answer to
// all that the caller still does in it.
Rc vmAPISendData::endAborted() {
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::sendData(): server abort indicated; ending txn\n");
    const Rc rc = endTxn();
    ended_ = rc.ok() ? Rc(apiRc::serverAbort) : rc;
    return ended_;
}

// --- One object ---

Rc vmAPISendData::bindName(const ApiObjectName& name, ApiBinding& binding) {
    binding.recordVersion = 1;
    return callApi(handle_, "bindMC", InstrCategory::vmSendData,
                   [&](const ApiFunctions& api) { return api.zarBindMC(handle_, &name, 0, &binding); });
}

Rc vmAPISendData::initSendData(const NewObject& object) {
    if (ended_.failed()) return ended_;
    ApiObjectName name{};
    if (const Rc rc = fill(name, object.name, typeOf(object.kind)); rc.failed()) return rc;
    if (object.objInfo.size() > mostObjectInfo) return rc::unexpected;
    ApiBinding binding{};
    if (const Rc rc = bindName(name, binding); rc.failed()) return rc;
    const std::string mgmtClass = toUtf8(object.mgmtClass);
    ApiAttributes attributes{};
    attributes.recordVersion = 3;
    attributes.size = object.size;
    attributes.notCompressed = object.isControl ? !compressControl_ : !compressData_;
    attributes.infoLength = static_cast<std::uint16_t>(object.objInfo.size());
    attributes.info = object.objInfo.data();
    attributes.mgmtClass = mgmtClass.empty() ? binding.mgmtClass : mgmtClass.c_str();
    return callApi(handle_, "initSendData", InstrCategory::vmSendData, [&](const ApiFunctions& api) {
        return api.zarSendObj(handle_, 0, nullptr, &name, &attributes, nullptr);
    });
}

Rc vmAPISendData::sendData(ByteView bytes) {
    if (ended_.failed()) return ended_;
    constexpr std::size_t most = 1 << 30;
    while (!bytes.empty()) {
        const ByteView some = bytes.first(std::min(bytes.size(), most));
        ApiData data{3, static_cast<std::uint32_t>(some.size()), 0, const_cast<std::uint8_t*>(some.data()),
                     0};
        const Rc rc = callApi(handle_, "sendData", InstrCategory::vmSendData,
                              [&](const ApiFunctions& api) { return api.zarSendData(handle_, &data); });
        if (rc == Rc(apiRc::serverAbort)) {
            (void)endObject(nullptr);
            return endAborted();
        }
        if (rc.failed()) return rc;
        bytes = bytes.subspan(some.size());
    }
    return {};
}

Rc vmAPISendData::endObject(Sent* sent) {
    const ApiHandle handle{1, handle_};
    ApiSent result{};
    result.recordVersion = 3;
    const Rc rc = callApi(handle_, "termSendData", InstrCategory::vmSendData,
                          [&](const ApiFunctions& api) { return api.zarEndSendObjEx(&handle, &result); });
    if (rc.ok() && sent)
        *sent = {result.isCompressed != 0, result.isDeduplicated != 0, result.lanFree, result.bytes,
                 result.deduplicated,      result.compressed};
    return rc;
}

Rc vmAPISendData::termSendData(Sent* sent) {
    if (sent) *sent = {};
    if (ended_.failed()) return ended_;
    const Rc rc = endObject(sent);
    return rc == Rc(apiRc::serverAbort) ? endAborted() : rc;
}

// --- Groups ---

Rc vmAPISendData::openGroup(const GroupChange& change) {
    using enum GroupStep;
    struct Row {
        std::uint8_t action, memberType;
        bool passesLeader, hasMember, binds;
    };
    constexpr Row rows[] = {
        {apiGroup::open, apiGroup::leader, false, false, true},
        {apiGroup::close, apiGroup::leader, true, false, false},
        {apiGroup::add, apiGroup::member, true, false, true},
        {apiGroup::assign, apiGroup::member, true, true, false},
        {apiGroup::remove, apiGroup::member, true, true, true},
    };
    if (ended_.failed()) return ended_;
    if (change.step < open || change.step > remove) {
        ZAR_TRACE(TR_VMGRP, "vmAPISendData::openGroup(): error unsupported type=%d\n", change.step);
        return rc::refused;
    }
    const Row& row = rows[static_cast<std::size_t>(change.step) - 1];
    ApiObjectName name{};
    if (const Rc rc = fill(name, change.name, typeOf(change.kind)); rc.failed()) return rc;
    ApiBinding binding{};
    if (row.binds)
        if (const Rc rc = bindName(name, binding); rc.failed()) return rc;
    const ApiNumber member = change.member;
    return changeGroup(row.action, row.memberType, name, row.passesLeader ? change.leader : 0,
                       row.hasMember ? std::span(&member, 1) : std::span<const ApiNumber>());
}

Rc vmAPISendData::assignBatchOfObjectsToGroup(const VmObjectName& group, std::uint64_t leader,
                                              std::span<const std::uint64_t> ids) {
    if (ended_.failed()) return ended_;
    ApiObjectName name{};
    if (const Rc rc = fill(name, group, apiType::file); rc.failed()) return rc;
    const std::vector<ApiNumber> members(ids.begin(), ids.end());
    return changeGroup(apiGroup::assign, apiGroup::member, name, leader, members);
}

Rc vmAPISendData::changeGroup(std::uint8_t action, std::uint8_t memberType, const ApiObjectName& name,
                              std::uint64_t leader, std::span<const ApiNumber> members) {
    ApiGroup group{};
    group.recordVersion = 1;
    group.handle = handle_;
    group.type = 2;
    group.action = action;
    group.memberType = memberType;
    group.leader = leader;
    group.tag = "";
    group.name = &name;
    group.listVersion = 2;
    group.count = static_cast<std::uint32_t>(members.size());
    group.members = members.data();
    ApiResult result{};
    return callApi(handle_, "openGroup", InstrCategory::vmAssign,
                   [&](const ApiFunctions& api) { return api.zarGroupHandler(&group, &result); });
}

// --- Objects that are there ---

Rc vmAPISendData::updateObject(const NewObject& object) {
    if (ended_.failed()) return ended_;
    const bool rebinds = !object.mgmtClass.empty();
    if (!rebinds && object.size == 0 && object.objInfo.empty()) {
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::updateObject(): No update is needed\n");
        return {};
    }
    if (object.objInfo.size() > mostObjectInfo) return rc::unexpected;
    ApiObjectName name{};
    if (const Rc rc = fill(name, object.name, typeOf(object.kind)); rc.failed()) return rc;
    const std::string mgmtClass = toUtf8(object.mgmtClass);
    ApiAttributes attributes{};
    attributes.recordVersion = 3;
    if (rebinds) {
        attributes.mgmtClass = mgmtClass.c_str();
    } else {
        attributes.size = object.size;
        attributes.infoLength = static_cast<std::uint16_t>(object.objInfo.size());
        attributes.info = object.objInfo.data();
    }
    return callApi(handle_, "updateObject", InstrCategory::vmSendData, [&](const ApiFunctions& api) {
        return api.zarUpdateObj(handle_, 0, nullptr, &name, &attributes,
                                rebinds ? apiUpdate::mgmtClass : apiUpdate::attributes);
    });
}

Rc vmAPISendData::deleteObject(std::uint64_t id) {
    if (ended_.failed()) return ended_;
    constexpr std::uint32_t byId = 2;
    const ApiDeletion deletion{1, id};
    return callApi(handle_, "deleteObject", InstrCategory::other,
                   [&](const ApiFunctions& api) { return api.zarDeleteObj(handle_, byId, &deletion); });
}

// --- File spaces ---

Rc vmAPISendData::registerFilespace(std::u16string_view fs, ByteView info, std::u16string_view type) {
    constexpr std::uint8_t usualInfo[] = {'f', 's', 'i', 'n', 'f', 'o'};
    const std::string name = toUtf8(fs), typeName = toUtf8(type);
    const auto record = std::make_unique<ApiFileSpace>();
    record->recordVersion = 1;
    record->name = name.c_str();
    record->type = typeName.c_str();
    if (const Rc rc = putInfo(record->attributes, info.empty() ? ByteView(usualInfo) : info); rc.failed())
        return rc;
    const Rc rc = despiteLostLines([&] {
        return callApi(handle_, "registerFilespace", InstrCategory::other,
                       [&](const ApiFunctions& api) { return api.zarRegisterFS(handle_, record.get()); },
                       {apiRc::fileSpaceKnown});
    });
    return rc == Rc(apiRc::fileSpaceKnown) ? rc::success : rc;
}

Rc vmAPISendData::updateFilespace(std::u16string_view fs, const FilespaceUpdate& update) {
    const std::string name = toUtf8(fs);
    const GivenText entityName(update.entityName), entityType(update.entityType),
        parentName(update.parentName), text(update.furtherText);
    const auto record = std::make_unique<ApiFileSpaceUpdate>();
    record->recordVersion = 3;
    std::uint32_t flags = 0;
    if (update.firstSize) {
        flags |= apiFsUpdate::firstSize;
        record->firstSize = *update.firstSize;
    }
    if (update.secondSize) {
        flags |= apiFsUpdate::secondSize;
        record->secondSize = *update.secondSize;
    }
    if (!update.info.empty()) {
        flags |= apiFsUpdate::info;
        if (const Rc rc = putInfo(record->attributes, update.info); rc.failed()) return rc;
    }
    if (update.backupStart) flags |= apiFsUpdate::backupStarts;
    if (update.backupComplete) flags |= apiFsUpdate::backupCompleted;
    if (update.setEntity) {
        flags |= apiFsUpdate::entity;
        record->entityName = entityName.get();
        record->entityType = entityType.get();
        record->parentName = parentName.get();
        record->entityInfo = update.entityInfo;
    }
    if (update.protectSize) {
        flags |= apiFsUpdate::protectSize;
        record->protectSize = *update.protectSize;
    }
    if (text.get()) {
        flags |= apiFsUpdate::text;
        record->text = text.get();
    }
    return despiteLostLines([&] {
        return callApi(handle_, "updateFilespace", InstrCategory::other, [&](const ApiFunctions& api) {
            return api.zarUpdateFS(handle_, name.c_str(), record.get(), flags);
        });
    });
}

Rc vmAPISendData::sendAddPlatformRelationship(const PlatformRelationship& given) {
    if (given.node.empty() || given.vcName.empty() || given.dcName.empty() || given.platform.empty() ||
        given.details.empty() || !given.machineGuid || !given.applications || !given.message ||
        !given.modified)
        return rc::invalidParameter;
    const auto record = std::make_unique<ApiPlatform>();
    RecordTexts texts;
    record->recordVersion = 1;
    record->handle = handle_;
    texts.put(record->node, given.node);
    texts.put(record->vcName, given.vcName);
    texts.put(record->dcName, given.dcName);
    texts.put(record->platform, given.platform);
    texts.put(record->details, given.details);
    texts.put(record->machineGuid, *given.machineGuid);
    texts.put(record->applications, *given.applications);
    texts.put(record->message, *given.message);
    if (texts.result().failed()) return texts.result();
    record->value1 = given.value1;
    record->value2 = given.value2;
    record->modified = dateOf(*given.modified);
    ApiResult result{1};
    return callApi(handle_, "sendAddPlatformRelationship", InstrCategory::other,
                   [&](const ApiFunctions& api) { return api.zarAddPlatRel(record.get(), &result); });
}

// --- Questions ---

Rc vmAPISendData::beginQuery(const Query& query) {
    queryType_ = query.type;
    const auto begin = [&](const auto& record) {
        return callApi(handle_, "beginQuery", InstrCategory::vmQuery, [&](const ApiFunctions& api) {
            return api.zarBeginQuery(handle_, query.type, &record);
        });
    };
    const std::string fs = toUtf8(query.name.fs);
    switch (query.type) {
        case apiQuery::backups: {
            ApiObjectName name{};
            if (const Rc rc = fill(name, query.name, apiType::any); rc.failed()) return rc;
            ApiBackupQuery record{2, &name, "", query.objState, {}};
            if (query.pitDate) record.pitDate = dateOf(*query.pitDate);
            return begin(record);
        }
        case apiQuery::groupMembers:
        case apiQuery::openGroups:
            return begin(
                ApiGroupQuery{3, 2, fs.c_str(), "", query.leader, apiType::any, query.flag1, query.flag2});
        case apiQuery::fileSpaces:
            return begin(ApiNameQuery{1, fs.c_str()});
        default:
            ZAR_TRACE(TR_VMGEN, "vmAPISendData::beginQuery(): query type %d not yet implemented.\n",
                      query.type);
            return rc::refused;
    }
}

Rc vmAPISendData::getNextQueryResp(vmQueryResp& found) {
    const auto next = [&](auto& record) -> Rc {
        ApiData data{3, sizeof record, 0, &record, 0};
        const Rc rc = callApi(handle_, "getNextQueryResp", InstrCategory::vmQuery,
                              [&](const ApiFunctions& api) { return api.zarGetNextQObj(handle_, &data); },
                              {apiRc::moreData, apiRc::finished, apiRc::noMatch});
        if (rc == Rc(apiRc::moreData)) return moreFollows;
        return rc == Rc(apiRc::finished) ? rc::success : rc.ok() ? rc::refused : rc;
    };
    if (queryType_ == apiQuery::fileSpaces) {
        ApiFileSpaceAnswer answer{};
        answer.recordVersion = 4;
        const Rc rc = next(answer);
        if (rc != moreFollows) return rc;
        found.fs = found.hl = textOf(answer.name);
        if (answer.infoLength > sizeof answer.info) return rc::unexpected;
        found.objInfo = infoOf(answer.info, answer.infoLength);
        return rc;
    }
    ApiBackup answer{};
    answer.recordVersion = 7;
    const Rc rc = next(answer);
    if (rc != moreFollows) return rc;
    if (answer.infoLength > sizeof answer.info) return rc::unexpected;
    found.fs = textOf(answer.fs);
    found.hl = textOf(answer.hl);
    found.ll = textOf(answer.ll);
    found.copyGroup = answer.copyGroup;
    found.mgmtClass = textOf(answer.mgmtClass);
    found.owner = textOf(answer.owner);
    found.objId = answer.id;
    found.mediaClass = answer.mediaClass;
    found.objState = answer.state;
    found.insDate = dateOf(answer.inserted);
    found.expDate = dateOf(answer.expires);
    found.objInfo = infoOf(answer.info, answer.infoLength);
    std::ranges::copy(answer.restoreOrder, found.restoreOrder.begin());
    found.sizeEstimate = answer.size;
    found.fsID = answer.fsID;
    found.compressType = answer.compression;
    found.groupLeaderObjId = answer.leader;
    found.isGroupLeader = answer.isLeader != 0;
    found.isOpenGroup = answer.isOpenGroup != 0;
    found.encryptionType = answer.encryption;
    found.clientDeduplicated = answer.isDeduplicated != 0;
    return rc;
}

Rc vmAPISendData::endQuery() {
    queryType_ = apiQuery::none;
    return callApi(handle_, "endQuery", InstrCategory::vmQuery,
                   [&](const ApiFunctions& api) { return api.zarEndQuery(handle_); });
}

Rc vmAPISendData::queryAll(const Query& query, std::vector<vmQueryEntry>& found) {
    const Rc rc = despiteLostLines([&] {
        found.clear();
        if (const Rc begun = beginQuery(query); begun.failed()) return begun;
        vmQueryResp next;
        Rc last;
        while ((last = getNextQueryResp(next)) == moreFollows || last == rc::attributesUnreadable) {
            if (last == moreFollows)
                found.push_back(next);
            else  // somebody else's: it hides none of ours
                (void)errorLogWrite(formatText(u"%s(): Unknown attribs format for '%s%s', skipping\n",
                                               __func__, query.name.hl, query.name.ll));
        }
        const Rc ended = endQuery();
        return last.ok() || last == Rc(apiRc::noMatch) ? ended : last;
    });
    if (rc.failed()) found.clear();
    return rc;
}

// --- Data on its way back ---

Rc vmAPISendData::getMaxObjPerGetData(std::uint16_t& most) {
    most = mostParts;
    return {};
}

Rc vmAPISendData::beginGetData(std::span<const ObjectExtent> extents, std::uint64_t id) {
    constexpr std::uint64_t sector = 512;
    if (extents.size() > mostParts) return rc::invalidParameter;
    bytesRestored_ = 0;
    const std::vector<ApiNumber> ids(extents.size() + 1, ApiNumber(id));
    std::vector<ApiPart> parts(extents.size() + 1);
    for (std::size_t i = 0; i < extents.size(); ++i)
        parts[i] = {0, extents[i].offset, extents[i].sectors * sector};
    const ApiGetList list{3, static_cast<std::uint32_t>(extents.size()), ids.data(), parts.data()};
    return callApi(handle_, "beginGetData", InstrCategory::vmGetData,
                   [&](const ApiFunctions& api) { return api.zarBeginGetData(handle_, 1, 0, &list); });
}

Rc vmAPISendData::initGetData(std::uint64_t objId) {
    bytesRestored_ = 0;
    const ApiNumber id = objId;
    const ApiGetList list{2, 1, &id, nullptr};
    if (const Rc rc =
            callApi(handle_, "initGetData", InstrCategory::vmGetData,
                    [&](const ApiFunctions& api) { return api.zarBeginGetData(handle_, 1, 0, &list); });
        rc.failed())
        return rc;
    const Rc rc = getObj(objId);
    return rc == Rc(apiRc::moreData) || rc == Rc(apiRc::finished) ? rc::success : rc;
}

Rc vmAPISendData::getObj(std::uint64_t objId) {
    bytesRestored_ = 0;
    const ApiNumber id = objId;
    return callApi(handle_, "getObj", InstrCategory::vmGetData,
                   [&](const ApiFunctions& api) { return api.zarGetObj(handle_, &id, nullptr); },
                   {apiRc::moreData, apiRc::finished});
}

Rc vmAPISendData::getData(std::span<std::uint8_t> room, std::uint32_t& count) {
    count = 0;
    constexpr std::size_t most = 1 << 30;
    ApiData data{3, static_cast<std::uint32_t>(std::min(room.size(), most)), 0, room.data(), 0};
    const Rc rc = callApi(handle_, "getData", InstrCategory::vmGetData,
                          [&](const ApiFunctions& api) { return api.zarGetData(handle_, &data); },
                          {apiRc::moreData, apiRc::finished});
    if (data.done > data.length) return rc::outOfSequence;
    count = data.done;
    bytesRestored_ += count;
    if (rc == Rc(apiRc::moreData)) return moreFollows;
    if (rc != Rc(apiRc::finished)) return rc.ok() ? rc::refused : rc;
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::getData(): Finished: TOTAL bytes %llu restored\n", bytesRestored_);
    return {};
}

Rc vmAPISendData::endGetObj() {
    return callApi(handle_, "endGetObj", InstrCategory::vmGetData,
                   [&](const ApiFunctions& api) { return api.zarEndGetObj(handle_); });
}

Rc vmAPISendData::termGetData(std::uint64_t* lanFreeBytes) {
    const ApiHandle handle{1, handle_};
    ApiReceived received{};
    received.recordVersion = 1;
    const Rc rc = callApi(handle_, "termGetData", InstrCategory::vmGetData,
                          [&](const ApiFunctions& api) { return api.zarEndGetDataEx(&handle, &received); });
    if (lanFreeBytes) *lanFreeBytes = received.lanFree;
    return rc;
}

Rc vmAPISendData::termGetDataWithObj(std::uint64_t* lanFreeBytes) {
    const Rc rc = endGetObj();
    return rc.failed() ? rc : termGetData(lanFreeBytes);
}

// --- The Linux partner of a mount proxy ---

Rc vmAPISendData::getflrMountProxyInfo(std::u16string_view windowsProxyNode, std::u16string_view targetNode,
                                       MountProxy& proxy) {
    constexpr std::u16string_view ending = u"_MP_WIN";
    const std::size_t at = windowsProxyNode.rfind(ending);
    if (at == std::u16string_view::npos) {
        ZAR_TRACE(TR_VMRESTFILE,
                  "%s: The provided node name of the Windows MP '%s' does not comply with naming convention "
                  "*_MP_WIN.\n",
                  "vmAPISendData::getflrMountProxyInfo", windowsProxyNode);
        return rc::peerNameUnusable;
    }
    const std::u16string wanted = std::u16string(windowsProxyNode.substr(0, at)) + u"_MP_LNX";
    const std::string target = toUtf8(targetNode);
    const ApiNameQuery query{1, target.c_str()};
    Rc rc = callApi(handle_, "getflrMountProxyInfo", InstrCategory::vmQuery, [&](const ApiFunctions& api) {
        return api.zarBeginQuery(handle_, apiQuery::peers, &query);
    });
    if (rc.failed()) return rc;
    bool found = false;
    while (true) {
        ApiPeer peer{};
        peer.recordVersion = 1;
        ApiData data{3, sizeof peer, 0, &peer, 0};
        rc = callApi(handle_, "getflrMountProxyInfo", InstrCategory::vmQuery,
                     [&](const ApiFunctions& api) { return api.zarGetNextQObj(handle_, &data); },
                     {apiRc::moreData, apiRc::finished, apiRc::noMatch});
        if (rc != Rc(apiRc::moreData)) break;
        if (textOf(peer.peer) != wanted) continue;
        found = true;
        proxy = {wanted, textOf(peer.hlAddress), textOf(peer.llAddress)};
    }
    (void)callApi(handle_, "getflrMountProxyInfo", InstrCategory::vmQuery,
                  [&](const ApiFunctions& api) { return api.zarEndQuery(handle_); });
    return rc.ok() && !found ? Rc(apiRc::noMatch) : rc;
}

}  // namespace zar
