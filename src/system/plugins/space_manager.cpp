#include "system/plugins/space_manager.h"

#include <cstddef>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/registry/registry.h"

namespace zar {
namespace {

constexpr Rc missing = rc::refused;  // -1
constexpr std::int16_t otherVersions = 4010;
constexpr std::uint32_t knownVersion = 1;
constexpr std::array<std::uint16_t, 3> wantedClient = {7, 1, 4};

enum Slot : std::size_t {
    isStubReadable = 2,
    registerClient = 3,
    cleanUpThread = 4,
    retrieveFile = 5,
    reparsePointCrc = 6,
    queryServer = 7,
    queryFileByIndex = 9,
    nextOfVolume = 10,
    removeFromList = 11,
};

// The records of separately built libraries, without gaps.
#pragma pack(push, 1)
using Message = char16_t[1025];
struct Begin {
    std::uint32_t version = knownVersion;
    std::array<std::uint16_t, 3> client = wantedClient;
};
struct Begun {
    std::uint32_t version;
    std::array<std::uint16_t, 3> client;
    std::int16_t rc;
    std::uint32_t apiRc;
    char16_t logName[256], logPath[1025];
    Message message;
};
static_assert(offsetof(Begun, logPath) == 528 && offsetof(Begun, message) == 2578);

struct AboutStub {
    std::uint32_t version = knownVersion;
    const char16_t *stub, *volume;
};
struct StubValue {
    std::uint32_t version, value;
    std::int16_t rc;
    std::uint32_t apiRc;
    Message message;
};
static_assert(offsetof(StubValue, message) == 14);

struct Registration {
    std::uint32_t version = knownVersion, none[2] = {};
};
struct ThreadEnd {
    std::uint32_t version = knownVersion;
};
struct Done {
    std::uint32_t version;
    std::int16_t rc;
    std::uint32_t apiRc;
    Message message;
};
static_assert(offsetof(Done, message) == 10);

struct Retrieval {
    std::uint32_t version = knownVersion;
    const char16_t *stub, *target;
    std::uint32_t flags;
};
struct AboutServer {
    std::uint32_t version = knownVersion;
    const char16_t *stub, *fileSpace;
    std::uint32_t wantsObject;
};
struct ServerAnswer {
    std::uint32_t version;
    std::array<std::uint32_t, 5> words;
    std::uint32_t last;
    std::int16_t rc;
    std::uint32_t apiRc;
    Message message;
};
static_assert(offsetof(ServerAnswer, message) == 34);

struct AtIndex {
    std::uint32_t version = knownVersion;
    const char16_t* fileSpace;
    std::int64_t index;
};
struct IndexedFile {
    std::uint32_t version;
    char16_t name[1281];
    std::uint32_t isLast;
    std::int16_t rc;
    std::uint32_t apiRc;
    Message message;
};
static_assert(offsetof(IndexedFile, isLast) == 2566 && offsetof(IndexedFile, message) == 2576);

struct OfVolume {
    std::uint32_t version = knownVersion;
    const char16_t* fileSpace;
};
struct VolumeFile {
    std::uint32_t version;
    char16_t name[1282];
    std::uint32_t apiRc;
    Message message;
};
static_assert(offsetof(VolumeFile, apiRc) == 2568);

struct Removal {
    std::uint32_t version = knownVersion;
    const char16_t *fileSpace, *name;
};
struct Removed {
    std::uint32_t version;
    std::int16_t rc;
};
#pragma pack(pop)

}  // namespace

bool SpaceManager::load() {
    PluginTable* const table = current<PluginTable>();
    const auto ids = table ? table->piFindPluginsByType(PluginType::hsm, 0x7) : std::vector<std::uint16_t>();
    if (ids.empty()) return false;
    const Begin question;
    const auto answer = std::make_unique<Begun>();
    Rc rc;
    std::unique_ptr<PiObj> plugin = table->new_PiObj(ids.front(), &question, answer.get(), rc);
    ZAR_TRACE(TR_ARVEX, "PARVEX - psIsPiRarAraViLoaded(): rc = %d, API rc = %d, msg = '%s'.\n", rc,
              answer->apiRc, fieldText(answer->message));
    if (!plugin || answer->version > knownVersion) return false;
    const auto& is = answer->client;
    if (is != wantedClient) {
        ZAR_TRACE(TR_ARVEX, "%s",
                  nlMsgText(9858, is[0], is[1], is[2], wantedClient[0], wantedClient[1], wantedClient[2]));
        return false;
    }
    plugin_ = std::move(plugin);
    return true;
}

bool SpaceManager::psIsWinHSMInstalled() {
    constexpr std::u16string_view key = u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\HsmClient";
    if (psIsPiRarAraViLoaded()) return true;
    const std::lock_guard lock(mutex_);
    if (installed_ == State::untried)
        installed_ = registryText(HKEY_LOCAL_MACHINE, key, u"PtfLevel") ? State::good : State::failed;
    return installed_ == State::good;
}

bool SpaceManager::psIsPiRarAraViLoaded() {
    const std::lock_guard lock(mutex_);
    if (loaded_ == State::untried) loaded_ = load() ? State::good : State::failed;
    return loaded_ == State::good;
}

// Nothing when there is no plug-in, or one that speaks otherwise.
template <class Question, class Reply>
std::optional<std::int16_t> SpaceManager::ask(std::size_t slot, const Question& question, Reply& reply) {
    if (!psIsPiRarAraViLoaded()) return std::nullopt;
    auto* const entry = plugin_->function<std::int16_t(const void*, void*)>(slot);
    if (!entry) return std::nullopt;
    reply = {};
    reply.version = knownVersion;
    const std::int16_t rc = entry(&question, &reply);
    ZAR_TRACE(TR_ARVEX, "PARVEX - question %d: rc = %d\n", static_cast<int>(slot), rc);
    if (rc == otherVersions || reply.version > knownVersion) return std::nullopt;
    return rc;
}

bool SpaceManager::psRegisterForWinHSMRecalls() {
    Done reply;
    if (!psIsPiRarAraViLoaded()) return false;
    const std::lock_guard lock(registering_);  // others go on asking
    if (registered_ == State::untried)
        registered_ = ask(registerClient, Registration(), reply) == 0 ? State::good : State::failed;
    return registered_ == State::good;
}

bool SpaceManager::psCleanUpThreadContext() {
    Done reply;
    return !psIsPiRarAraViLoaded() || ask(cleanUpThread, ThreadEnd(), reply) == 0;
}

bool SpaceManager::psIsStubReadable(const std::u16string& stub, const std::u16string& volume) {
    StubValue reply;
    return ask(isStubReadable, AboutStub{.stub = stub.c_str(), .volume = volume.c_str()}, reply) == 0 &&
           reply.value == 1;
}

std::optional<std::uint32_t> SpaceManager::psCalcReparsePointCRC(const std::u16string& stub,
                                                                 const std::u16string& volume) {
    StubValue reply;
    if (ask(reparsePointCrc, AboutStub{.stub = stub.c_str(), .volume = volume.c_str()}, reply) != 0)
        return std::nullopt;
    return reply.value;
}

Rc SpaceManager::psQueryKRVInf(const std::u16string& stub, const std::u16string& fileSpace,
                               ServerObject* object) {
    ServerAnswer reply;
    const AboutServer question{
        .stub = stub.c_str(), .fileSpace = fileSpace.c_str(), .wantsObject = object != nullptr};
    const auto rc = ask(queryServer, question, reply);
    if (!rc) return missing;
    if (object) *object = {reply.words, reply.last};
    return Rc(*rc);
}

Rc SpaceManager::psRetrieveFile(const std::u16string& stub, const std::u16string& target,
                                std::uint32_t flags) {
    Done reply;
    const Retrieval question{.stub = stub.c_str(), .target = target.c_str(), .flags = flags};
    const auto rc = ask(retrieveFile, question, reply);
    return rc ? Rc(*rc) : missing;
}

Rc SpaceManager::psGetFileFromTORList(const std::u16string& fileSpace, std::int64_t& index,
                                      std::u16string& name) {
    IndexedFile reply;
    if (!ask(queryFileByIndex, AtIndex{.fileSpace = fileSpace.c_str(), .index = index}, reply)) return {};
    if (reply.rc != 0) return Rc(reply.rc);
    name = fieldText(reply.name);
    if (reply.isLast) index = -1;
    return {};
}

Rc SpaceManager::psRemoveFileFromTor(const std::u16string& name, const std::u16string& fileSpace) {
    Removed reply;
    const Removal question{.fileSpace = fileSpace.c_str(), .name = name.c_str()};
    return ask(removeFromList, question, reply) ? Rc(reply.rc) : missing;
}

Rc SpaceManager::psGetNextTapeMigrFile(const std::u16string& fileSpace, std::u16string& name) {
    VolumeFile reply;
    const auto rc = ask(nextOfVolume, OfVolume{.fileSpace = fileSpace.c_str()}, reply);
    if (!rc) return missing;
    if (*rc != 0) return Rc(*rc);
    name = fieldText(reply.name);
    return name.empty() ? rc::finished : rc::success;
}

}  // namespace zar
