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
#include "session/codes.h"
#include "session/transport/comm_object.h"
#include "system/codes.h"
#include "vm/mover/codes.h"

namespace zar {
namespace {

// Puts texts into records. One that does not fit is refused: a name that was cut could be another's.
class RecordTexts {
public:
    template <std::size_t size>
    void put(char (&field)[size], std::u16string_view text) {
        if (text.find(u'\0') != text.npos || !putText(field, text)) rc_ = rc::nameTooLong;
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

// These say how far an answer has come.
bool isFailure(Rc rc) {
    constexpr std::int16_t none[] = {0, apiRc::moreData, apiRc::finished, apiRc::noMatch,
                                     apiRc::fileSpaceKnown};
    return std::ranges::find(none, rc.number()) == std::end(none);
}

}  // namespace

template <class... Parameters>
Rc vmAPISendData::call(const char* name, InstrCategory category,
                       std::int16_t (*ApiFunctions::*function)(Parameters...),
                       std::type_identity_t<Parameters>... arguments) const {
    ZAR_TRACE(TR_ENTER, "=========> Entering vmAPISendData::%s()\n", name);
    const ApiFunctions* const api = functions();
    if (!api) return rc::libraryMissing;
    Rc rc;
    {
        const InstrInterval interval(category), inApi(inApiClass(category));
        rc = (api->*function)(arguments...);
    }
    if (isFailure(rc))
        ZAR_TRACE(TR_VMGEN, "vmAPISendData::%s(): error %d. rcMsg=%s\n", name, rc, messageOf(handle_, rc));
    ZAR_TRACE(TR_ENTER, "=========> vmAPISendData::%s(): Exiting, rc = %d\n", name, rc);
    return rc;
}

Rc vmAPISendData::nextAnswer(const char* name, auto& answer) const {
    answer = {};
    ApiData data{3, sizeof answer, 0, &answer, 0};
    const Rc rc = call(name, InstrCategory::vmQuery, &ApiFunctions::zarGetNextQObj, handle_, &data);
    if (rc == Rc(apiRc::moreData)) return moreFollows;
    return rc == Rc(apiRc::finished) ? rc::success : rc.ok() ? rc::refused : rc;
}

template <class Answer>
Rc vmAPISendData::forEachAnswer(const char* name, std::uint8_t type, const void* query,
                                const std::function<void(const Answer&)>& take) const {
    Rc rc = call(name, InstrCategory::vmQuery, &ApiFunctions::zarBeginQuery, handle_, type, query);
    if (rc.failed()) return rc;
    Answer answer;
    while ((rc = nextAnswer(name, answer)) == moreFollows) take(answer);
    const Rc ended = call(name, InstrCategory::vmQuery, &ApiFunctions::zarEndQuery, handle_);
    return rc.failed() ? rc : ended;
}

// --- Library and session ---

Rc vmAPISendData::initDataMoverAPI(std::u16string_view apiDir, std::u16string_view logDir,
                                   std::u16string_view optionsFile, std::u16string_view logName) {
    LoadedClientApi* const api = current<LoadedClientApi>();
    if (!api) return rc::libraryMissing;
    const auto setUp = std::make_unique<ApiSetUp>();
    RecordTexts texts;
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
    if (libraryReady) (void)termDataMoverAPI();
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
    const Rc rc =
        call("startSession", InstrCategory::other, &ApiFunctions::zarInitEx, &handle_, &open, &result);
    for (std::string* const secret : {&password, &userPassword}) wipe(secret->data(), secret->size());
    if (rc.failed()) handle_ = 0;
    return rc;
}

// One that has ended is forgotten, whatever the library says to it.
Rc vmAPISendData::endSession() {
    queryType_ = apiQuery::none;
    const std::uint32_t handle = std::exchange(handle_, 0);
    if (handle == 0) return {};
    return call("endSession", InstrCategory::other, &ApiFunctions::zarTerminate, handle);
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
    const Rc rc =
        call("GetDefaultMCName", InstrCategory::other, &ApiFunctions::zarQuerySessInfo, handle_, info.get());
    if (rc.ok()) mgmtClass = textIn(info->defaultClass);
    return rc;
}

Rc vmAPISendData::getMaxObjPerTxn(std::uint16_t& most) {
    const auto info = std::make_unique<ApiSessionInfo>();
    const Rc rc =
        call("getMaxObjPerTxn", InstrCategory::other, &ApiFunctions::zarQuerySessInfo, handle_, info.get());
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
    if (const Rc rc = call("checkCompressionAllowed", InstrCategory::vmQuery, &ApiFunctions::zarQuerySessInfo,
                           handle_, info.get());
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
    return forEachAnswer("queryMC", apiQuery::mgmtClass, &query, take);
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
    return call("beginTxn", InstrCategory::vmTransaction, &ApiFunctions::zarBeginTxn, handle_);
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
    Rc rc = call("endTxn", InstrCategory::vmTransaction, &ApiFunctions::zarEndTxnEx, &vote, &result);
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
    return call("bindMC", InstrCategory::vmSendData, &ApiFunctions::zarBindMC, handle_, &name, 0, &binding);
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
    attributes.size = object.size;
    attributes.notCompressed = object.isControl ? !compressControl_ : !compressData_;
    attributes.infoLength = static_cast<std::uint16_t>(object.objInfo.size());
    attributes.info = object.objInfo.data();
    attributes.mgmtClass = mgmtClass.empty() ? binding.mgmtClass : mgmtClass.c_str();
    return call("initSendData", InstrCategory::vmSendData, &ApiFunctions::zarSendObj, handle_, 0, nullptr,
                &name, &attributes, nullptr);
}

Rc vmAPISendData::sendData(ByteView bytes) {
    if (ended_.failed()) return ended_;
    constexpr std::size_t most = 1 << 30;
    while (!bytes.empty()) {
        const ByteView some = bytes.first(std::min(bytes.size(), most));
        ApiData data{3, static_cast<std::uint32_t>(some.size()), 0, const_cast<std::uint8_t*>(some.data()),
                     0};
        const Rc rc = call("sendData", InstrCategory::vmSendData, &ApiFunctions::zarSendData, handle_, &data);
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
    const Rc rc =
        call("termSendData", InstrCategory::vmSendData, &ApiFunctions::zarEndSendObjEx, &handle, &result);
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
    return call("openGroup", InstrCategory::vmAssign, &ApiFunctions::zarGroupHandler, &group, &result);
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
    if (rebinds) {
        attributes.mgmtClass = mgmtClass.c_str();
    } else {
        attributes.size = object.size;
        attributes.infoLength = static_cast<std::uint16_t>(object.objInfo.size());
        attributes.info = object.objInfo.data();
    }
    return call("updateObject", InstrCategory::vmSendData, &ApiFunctions::zarUpdateObj, handle_, 0, nullptr,
                &name, &attributes, rebinds ? apiUpdate::mgmtClass : apiUpdate::attributes);
}

Rc vmAPISendData::deleteObject(std::uint64_t id) {
    if (ended_.failed()) return ended_;
    constexpr std::uint32_t byId = 2;
    const ApiDeletion deletion{1, id};
    return call("deleteObject", InstrCategory::other, &ApiFunctions::zarDeleteObj, handle_, byId, &deletion);
}

// --- File spaces ---

Rc vmAPISendData::registerFilespace(std::u16string_view fs, ByteView info, std::u16string_view type) {
    constexpr std::uint8_t usualInfo[] = {'f', 's', 'i', 'n', 'f', 'o'};
    const std::string name = toUtf8(fs), typeName = toUtf8(type);
    const auto record = std::make_unique<ApiFileSpace>();
    record->name = name.c_str();
    record->type = typeName.c_str();
    if (const Rc rc = putInfo(record->attributes, info.empty() ? ByteView(usualInfo) : info); rc.failed())
        return rc;
    const Rc rc = despiteLostLines([&] {
        return call("registerFilespace", InstrCategory::other, &ApiFunctions::zarRegisterFS, handle_,
                    record.get());
    });
    return rc == Rc(apiRc::fileSpaceKnown) ? rc::success : rc;
}

Rc vmAPISendData::updateFilespace(std::u16string_view fs, const FilespaceUpdate& update) {
    const std::string name = toUtf8(fs);
    const GivenText entityName(update.entityName), entityType(update.entityType),
        parentName(update.parentName), text(update.furtherText);
    const auto record = std::make_unique<ApiFileSpaceUpdate>();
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
        return call("updateFilespace", InstrCategory::other, &ApiFunctions::zarUpdateFS, handle_,
                    name.c_str(), record.get(), flags);
    });
}

Rc vmAPISendData::sendAddPlatformRelationship(const PlatformRelationship& given) {
    if (given.node.empty() || given.vcName.empty() || given.dcName.empty() || given.platform.empty() ||
        given.details.empty() || !given.machineGuid || !given.applications || !given.message ||
        !given.modified)
        return rc::invalidParameter;
    const auto record = std::make_unique<ApiPlatform>();
    RecordTexts texts;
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
    record->modified = ApiDate::of(*given.modified);
    ApiResult result{1};
    return call("sendAddPlatformRelationship", InstrCategory::other, &ApiFunctions::zarAddPlatRel,
                record.get(), &result);
}

// --- Questions ---

Rc vmAPISendData::beginQuery(const Query& query) {
    queryType_ = query.type;
    const auto begin = [&](const auto& record) {
        return call("beginQuery", InstrCategory::vmQuery, &ApiFunctions::zarBeginQuery, handle_, query.type,
                    &record);
    };
    const std::string fs = toUtf8(query.name.fs);
    switch (query.type) {
        case apiQuery::backups: {
            ApiObjectName name{};
            if (const Rc rc = fill(name, query.name, apiType::any); rc.failed()) return rc;
            ApiBackupQuery record{2, &name, "", query.objState, {}};
            if (query.pitDate) record.pitDate = ApiDate::of(*query.pitDate);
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
    constexpr const char* name = "getNextQueryResp";
    if (queryType_ == apiQuery::fileSpaces) {
        ApiFileSpaceAnswer answer;
        const Rc rc = nextAnswer(name, answer);
        if (rc != moreFollows) return rc;
        found.fs = found.hl = textIn(answer.name);
        if (answer.infoLength > sizeof answer.info) return rc::unexpected;
        found.objInfo = infoOf(answer.info, answer.infoLength);
        return rc;
    }
    ApiBackup answer;
    const Rc rc = nextAnswer(name, answer);
    if (rc != moreFollows) return rc;
    if (answer.infoLength > sizeof answer.info) return rc::unexpected;
    found.fs = textIn(answer.fs);
    found.hl = textIn(answer.hl);
    found.ll = textIn(answer.ll);
    found.copyGroup = answer.copyGroup;
    found.mgmtClass = textIn(answer.mgmtClass);
    found.owner = textIn(answer.owner);
    found.objId = answer.id;
    found.mediaClass = answer.mediaClass;
    found.objState = answer.state;
    found.insDate = answer.inserted.date();
    found.expDate = answer.expires.date();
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
    return call("endQuery", InstrCategory::vmQuery, &ApiFunctions::zarEndQuery, handle_);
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
    return call("beginGetData", InstrCategory::vmGetData, &ApiFunctions::zarBeginGetData, handle_, 1, 0,
                &list);
}

Rc vmAPISendData::initGetData(std::uint64_t objId) {
    bytesRestored_ = 0;
    const ApiNumber id = objId;
    const ApiGetList list{2, 1, &id, nullptr};
    if (const Rc rc = call("initGetData", InstrCategory::vmGetData, &ApiFunctions::zarBeginGetData, handle_,
                           1, 0, &list);
        rc.failed())
        return rc;
    const Rc rc = getObj(objId);
    if (rc == Rc(apiRc::moreData) || rc == Rc(apiRc::finished)) return {};
    (void)termGetData();  // nobody ends what has not begun
    return rc;
}

Rc vmAPISendData::getObj(std::uint64_t objId) {
    bytesRestored_ = 0;
    const ApiNumber id = objId;
    return call("getObj", InstrCategory::vmGetData, &ApiFunctions::zarGetObj, handle_, &id, nullptr);
}

Rc vmAPISendData::getData(std::span<std::uint8_t> room, std::uint32_t& count) {
    count = 0;
    constexpr std::size_t most = 1 << 30;
    ApiData data{3, static_cast<std::uint32_t>(std::min(room.size(), most)), 0, room.data(), 0};
    const Rc rc = call("getData", InstrCategory::vmGetData, &ApiFunctions::zarGetData, handle_, &data);
    if (data.done > data.length) return rc::outOfSequence;
    count = data.done;
    bytesRestored_ += count;
    if (rc == Rc(apiRc::moreData)) return moreFollows;
    if (rc != Rc(apiRc::finished)) return rc.ok() ? rc::refused : rc;
    ZAR_TRACE(TR_VMGEN, "vmAPISendData::getData(): Finished: TOTAL bytes %llu restored\n", bytesRestored_);
    return {};
}

Rc vmAPISendData::endGetObj() {
    return call("endGetObj", InstrCategory::vmGetData, &ApiFunctions::zarEndGetObj, handle_);
}

Rc vmAPISendData::termGetData(std::uint64_t* lanFreeBytes) {
    const ApiHandle handle{1, handle_};
    ApiReceived received{};
    const Rc rc =
        call("termGetData", InstrCategory::vmGetData, &ApiFunctions::zarEndGetDataEx, &handle, &received);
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
    bool found = false;
    const Rc rc =
        forEachAnswer<ApiPeer>("getflrMountProxyInfo", apiQuery::peers, &query, [&](const ApiPeer& peer) {
            if (textIn(peer.peer) != wanted) return;
            found = true;
            proxy = {wanted, textIn(peer.hlAddress), textIn(peer.llAddress)};
        });
    return rc.ok() && !found ? Rc(apiRc::noMatch) : rc;
}

}  // namespace zar
