#include "vm/mover/api_library.h"

#include <new>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "session/session.h"
#include "status/return_code_messages.h"
#include "system/codes.h"
#include "vm/mover/client_api.h"

namespace zar {
namespace {

thread_local std::shared_ptr<SessionObject> beside;

// Codes of the engine beyond 16 bits say of what kind they are all the same.
std::int16_t answerOf(Rc rc) {
    constexpr std::int32_t most = 32767;
    return static_cast<std::int16_t>(rc.number() > most || rc.number() < -most ? rc::systemError.number()
                                                                               : rc.number());
}

// Nothing that is thrown leaves the library.
std::int16_t answered(auto&& work) {
    try {
        return answerOf(work());
    } catch (const std::bad_alloc&) {
        return answerOf(rc::noMemory);
    }
}
std::int16_t inSession(std::uint32_t handle, auto&& work) {
    return answered([&]() -> Rc {
        ApiLibrary* const library = current<ApiLibrary>();
        const std::shared_ptr<ApiSession> session = library ? library->find(handle) : nullptr;
        return session ? work(*session) : rc::notOpened;
    });
}

struct Uncalled {
    static std::int16_t answer() { return apiRc::notSupported; }
    operator ApiUncalled*() const { return answer; }
};

// --- The functions, in the order of their table ---

constexpr Uncalled zarInit, zarChangePW, zarDeleteFS, zarEndGetData, zarEndSendObj, zarEndTxn,
    zarQueryApiVersion, zarQueryCliOptions, zarQuerySessOptions, zarLogEvent, zarSetAccess, zarQueryAccess,
    zarDeleteAccess, zarLogEventEx, zarRenameObj, zarRetentionEvent, zarRequestBuffer, zarSendBufferData,
    zarGetBufferData, zarReleaseBuffer, zarUpdateObjEx, zarLogMessage, zarAddPGScan, zarUpdPGScan;

std::int16_t zarTerminate(std::uint32_t handle) {
    return answered([&]() -> Rc {
        ApiLibrary* const library = current<ApiLibrary>();
        return library ? library->close(handle) : rc::notOpened;
    });
}
std::int16_t zarBeginGetData(std::uint32_t handle, std::uint32_t, std::uint32_t, const ApiGetList* list) {
    return inSession(handle, [&](ApiSession& session) { return session.beginRestore(*list); });
}
std::int16_t zarBeginQuery(std::uint32_t handle, std::uint32_t type, const void* query) {
    return inSession(handle, [&](ApiSession& session) { return session.beginQuery(type, query); });
}
std::int16_t zarBeginTxn(std::uint32_t handle) {
    return inSession(handle, [](ApiSession& session) { return session.beginTransaction(); });
}
std::int16_t zarBindMC(std::uint32_t handle, const ApiObjectName* name, std::uint32_t, ApiBinding* binding) {
    return inSession(handle, [&](ApiSession& session) { return session.bind(*name, *binding); });
}
std::int16_t zarDeleteObj(std::uint32_t handle, std::uint32_t, const ApiDeletion* deletion) {
    return inSession(handle, [&](ApiSession& session) { return session.deleteObject(deletion->id); });
}
std::int16_t zarEndGetObj(std::uint32_t handle) {
    return inSession(handle, [](ApiSession& session) { return session.endOfObject(); });
}
std::int16_t zarEndQuery(std::uint32_t handle) {
    return inSession(handle, [](ApiSession& session) { return session.endQuery(); });
}
std::int16_t zarGetData(std::uint32_t handle, ApiData* data) {
    return inSession(handle, [&](ApiSession& session) { return session.receive(*data); });
}
std::int16_t zarGetNextQObj(std::uint32_t handle, ApiData* data) {
    return inSession(handle, [&](ApiSession& session) { return session.nextAnswer(*data); });
}
std::int16_t zarGetObj(std::uint32_t handle, const ApiNumber*, ApiData*) {
    return inSession(handle, [](ApiSession& session) { return session.nextObject(); });
}
std::int16_t zarQuerySessInfo(std::uint32_t handle, ApiSessionInfo* info) {
    return inSession(handle, [&](ApiSession& session) { return session.describe(*info); });
}
std::int16_t zarRegisterFS(std::uint32_t handle, const ApiFileSpace* fileSpace) {
    return inSession(handle, [&](ApiSession& session) { return session.registerFileSpace(*fileSpace); });
}
std::int16_t zarRCMsg(std::uint32_t, std::int16_t code, char* text) {
    return answered([&]() -> Rc {
        const std::string message = nlMsgText(QzcRCMap::ccMap(code));
        text[message.copy(text, mostMessageText - 1)] = 0;
        return {};
    });
}
std::int16_t zarSendData(std::uint32_t handle, ApiData* data) {
    return inSession(handle, [&](ApiSession& session) { return session.data(*data); });
}
std::int16_t zarSendObj(std::uint32_t handle, std::uint32_t, void*, const ApiObjectName* name,
                        const ApiAttributes* attributes, ApiData*) {
    return inSession(handle, [&](ApiSession& session) { return session.beginObject(*name, *attributes); });
}
std::int16_t zarUpdateFS(std::uint32_t handle, const char* name, const ApiFileSpaceUpdate* update,
                         std::uint32_t flags) {
    return inSession(handle,
                     [&](ApiSession& session) { return session.updateFileSpace(name, *update, flags); });
}
std::int16_t zarUpdateObj(std::uint32_t handle, std::uint32_t, void*, const ApiObjectName* name,
                          const ApiAttributes* attributes, std::uint32_t flags) {
    return inSession(handle,
                     [&](ApiSession& session) { return session.updateObject(*name, *attributes, flags); });
}
std::int16_t zarSetUp(std::uint32_t, const ApiSetUp*) {
    return 0;
}
std::int16_t zarCleanUp(std::uint32_t) {
    if (ApiLibrary* const library = current<ApiLibrary>()) library->closeAll();
    return 0;
}
std::int16_t zarInitEx(std::uint32_t* handle, const ApiOpen* open, ApiOpenResult*) {
    return answered([&]() -> Rc {
        ApiLibrary* const library = current<ApiLibrary>();
        if (!library) return rc::notOpened;
        const char* const password = open->password ? open->password : open->userPassword;
        return library->open({.beside = beside,
                              .node = textAt(open->node),
                              .owner = textAt(open->owner),
                              .userId = textAt(open->userName),
                              .password = password ? Secret(std::string_view(password)) : Secret(),
                              .options = textAt(open->options),
                              .application = textAt(open->application)},
                             *handle);
    });
}
std::int16_t zarQueryApiVersionEx(ApiVersion* version) {
    version->version = 7;
    version->release = 1;
    version->level = 4;
    version->subLevel = 0;
    return 0;
}
std::int16_t zarEndSendObjEx(const ApiHandle* in, ApiSent* out) {
    return inSession(in->handle, [&](ApiSession& session) { return session.endObject(*out); });
}
std::int16_t zarGroupHandler(const ApiGroup* in, ApiResult*) {
    return inSession(in->handle, [&](ApiSession& session) { return session.changeGroup(*in); });
}
std::int16_t zarEndTxnEx(const ApiVote* in, ApiVoteResult* out) {
    return inSession(in->handle, [&](ApiSession& session) { return session.endTransaction(in->vote, *out); });
}
std::int16_t zarEndGetDataEx(const ApiHandle* in, ApiReceived* out) {
    return inSession(in->handle, [&](ApiSession& session) { return session.endRestore(*out); });
}
std::int16_t zarAddPlatRel(const ApiPlatform* in, ApiResult*) {
    return inSession(in->handle, [&](ApiSession& session) { return session.addPlatform(*in); });
}

std::span<const LibraryFunction> functions() {
#define ZAR_SLOT(name, ...) exported(#name, static_cast<std::add_pointer_t<__VA_ARGS__>>(name)),
    static const LibraryFunction all[] = {ZAR_API_FUNCTIONS(ZAR_SLOT)};
#undef ZAR_SLOT
    return all;
}

}  // namespace

ApiLibrary::ApiLibrary() : library_(zarApiFunctionTable::libraryName, functions()) {}

ApiLibrary::~ApiLibrary() {
    closeAll();
}

Rc ApiLibrary::open(const ApiSignOn& signOn, std::uint32_t& handle) {
    std::unique_ptr<ApiSession> session;
    if (const Rc rc = ApiSession::open(signOn, dedup_, sealed_, session); rc.failed()) return rc;
    const std::lock_guard lock(mutex_);
    do ++lastHandle_;
    while (lastHandle_ == 0 || sessions_.contains(lastHandle_));
    sessions_[lastHandle_] = std::move(session);
    handle = lastHandle_;
    return {};
}

std::shared_ptr<ApiSession> ApiLibrary::find(std::uint32_t handle) {
    const std::lock_guard lock(mutex_);
    const auto found = sessions_.find(handle);
    return found == sessions_.end() ? nullptr : found->second;
}

Rc ApiLibrary::close(std::uint32_t handle) {
    std::shared_ptr<ApiSession> session;
    {
        const std::lock_guard lock(mutex_);
        const auto found = sessions_.find(handle);
        if (found == sessions_.end()) return rc::notOpened;
        session = std::move(found->second);
        sessions_.erase(found);
    }
    return {};
}

void ApiLibrary::closeAll() {
    std::map<std::uint32_t, std::shared_ptr<ApiSession>> all;
    const std::lock_guard lock(mutex_);
    all.swap(sessions_);
}

OpensBeside::OpensBeside(std::shared_ptr<SessionObject> session) {
    beside = std::move(session);
}
OpensBeside::~OpensBeside() {
    beside.reset();
}

}  // namespace zar
