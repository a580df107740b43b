// The way to the server for everything about virtual machines: a session of the client API, with its
// transactions, objects, groups, questions and data. One object is one session, for one thread at a time.
//
//     rc = api.beginTxn();
//     rc = api.openGroup({GroupStep::add, name, VmObjectKind::file, groupLeader});
//     rc = api.initSendData({.name = name, .size = size});
//     rc = api.sendData(bytes); ...
//     rc = api.termSendData(sent);
//     rc = api.endTxn();
//
// or, in short, api.inTransaction(work). A session begins with VmStartAPISession (session_start.h). After a
// failure that the server has decided about (rc::notConfirmed) the transaction has ended: endTxn then answers
// the first reason again.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/answer.h"
#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "vm/mover/client_api.h"

namespace zar {

enum class InstrCategory : std::uint8_t;

// Who a session says it is.
inline constexpr std::u16string_view vmwareApplication = u"Wardel VMware",
                                     hyperVApplication = u"Wardel HyperV";

// One more object, or one more buffer of data; no failure either.
inline constexpr Answer moreFollows{140};

struct VmObjectName {
    std::u16string fs, hl, ll;

    std::u16string text() const { return fs + hl + ll; }
    friend bool operator==(const VmObjectName&, const VmObjectName&) = default;
};
enum class VmObjectKind : bool { file, directory };

// An object at the server, as a question finds it.
struct vmQueryEntry {
    std::u16string hl, ll;
    std::uint32_t copyGroup = 0;
    std::u16string mgmtClass, owner;
    std::uint64_t objId = 0;
    std::uint8_t mediaClass = 0, objState = 0;  // 1 active, 2 inactive
    dsDate insDate, expDate;
    std::vector<std::uint8_t> objInfo;  // see object_info.h
    std::array<std::uint32_t, 5> restoreOrder{};
    std::uint64_t sizeEstimate = 0;
    std::uint32_t fsID = 0;
    std::uint8_t compressType = 0;
    std::uint64_t groupLeaderObjId = 0;
    bool isGroupLeader = false, isOpenGroup = false;
    std::uint8_t encryptionType = 0;
    bool clientDeduplicated = false;
};
// With the name of its file space. Of a file space only the name and the information are told.
struct vmQueryResp : vmQueryEntry {
    std::u16string fs;
};

// What a part of a disk or object is: in sectors of 512 bytes.
struct ObjectExtent {
    std::uint64_t offset = 0;  // bytes
    std::uint64_t sectors = 0;
};

class vmAPISendData {
public:
    vmAPISendData() = default;
    ~vmAPISendData();  // ends the session
    vmAPISendData(const vmAPISendData&) = delete;
    vmAPISendData& operator=(const vmAPISendData&) = delete;

    // --- The library: each success needs its own end. rc::libraryMissing, rc::apiTooOld, or another one ---
    static Rc initDataMoverAPI(std::u16string_view apiDir, std::u16string_view logDir,
                               std::u16string_view optionsFile, std::u16string_view logName);
    static Rc termDataMoverAPI();
    bool libraryReady = false;  // whether this object has a use of it, which it ends

    // --- Session ---
    struct SignOn {
        std::u16string_view node, owner;
        const Secret& password;
        std::u16string_view userName;
        const Secret& userPassword;
        std::u16string_view options, application;
    };
    Rc startSession(const SignOn& signOn);
    Rc endSession();

    // --- A line that is lost ---
    // `reopen` waits for the server. From then on what stands between two answers is done again over the new
    // line: a transaction, a question, a change of a file space.
    void reopensBy(std::function<Rc()> reopen) { reopen_ = std::move(reopen); }
    // The same for a step of the caller's that may be done twice.
    Rc despiteLostLines(const std::function<Rc()>& step);

    Rc GetDefaultMCName(std::u16string& mgmtClass);
    // At least 1, at most 256, also after a failure.
    Rc getMaxObjPerTxn(std::uint16_t& most);

    // --- Management classes. 0: objects of this one are deduplicated, and may be compressed; -1: neither ---
    Rc checkDeduplication(std::u16string_view mgmtClass);
    Rc checkDeduplicationForData(std::u16string_view mgmtClass);
    Rc checkDeduplicationForCtl(std::u16string_view mgmtClass, bool skip);
    void clearCompressionAllowedForData() { compressData_ = false; }
    void setCompressionAllowedForData() { compressData_ = true; }  // as another session has found
    bool compressesData() const { return compressData_; }
    // rc::noBackupGroup without a backup copy group.
    Rc validateMC(std::u16string_view mgmtClass);

    // --- Transactions ---
    Rc beginTxn();
    // `leader`: the group leader that was sent in it.
    Rc endTxn(std::uint16_t* reason = nullptr, std::uint64_t* leader = nullptr);
    Rc abortTxn();  // nothing of it counts
    // What `work` does counts as a whole, or nothing of it. The first failure is the result.
    Rc inTransaction(const std::function<Rc()>& work, std::uint64_t* leader = nullptr);

    // --- One object. What its group is, openGroup says before ---
    struct NewObject {
        const VmObjectName& name;
        VmObjectKind kind = VmObjectKind::file;
        std::u16string_view mgmtClass = {};  // empty: the one that it is bound to
        std::uint64_t size = 0;
        ByteView objInfo = {};
        bool isControl = false;
    };
    Rc initSendData(const NewObject& object);
    Rc sendData(ByteView bytes);
    struct Sent {
        bool compressed = false, deduplicated = false;
        std::uint64_t lanFreeBytes = 0, bytes = 0, dedupBytes = 0, compressedBytes = 0;
    };
    Rc termSendData(Sent* sent = nullptr);

    // --- Groups: each step inside a transaction ---
    enum class GroupStep : std::uint8_t { open = 1, close, add, assign, remove };
    struct GroupChange {
        GroupStep step;
        const VmObjectName& name;
        VmObjectKind kind = VmObjectKind::directory;
        std::uint64_t leader = 0, member = 0;
    };
    Rc openGroup(const GroupChange& change);
    Rc assignBatchOfObjectsToGroup(const VmObjectName& name, std::uint64_t leader,
                                   std::span<const std::uint64_t> members);

    // --- Objects that are there ---
    // Another class, when one is given; else another size and information.
    Rc updateObject(const NewObject& object);
    Rc deleteObject(std::uint64_t id);

    // --- File spaces ---
    Rc registerFilespace(std::u16string_view fs, ByteView info, std::u16string_view type);
    struct FilespaceUpdate {
        ByteView info = {};
        std::optional<std::uint64_t> firstSize = {}, secondSize = {};
        bool backupStart = false, backupComplete = false;
        bool setEntity = false;
        std::u16string_view entityName = {}, entityType = {}, parentName = {};
        std::uint32_t entityInfo = 0;
        std::optional<std::uint64_t> protectSize = {};
        std::u16string_view furtherText = {};
    };
    Rc updateFilespace(std::u16string_view fs, const FilespaceUpdate& update);
    struct PlatformRelationship {
        std::u16string_view node, vcName, dcName;
        std::uint16_t value1 = 0;
        std::u16string_view platform, details;
        std::optional<std::u16string_view> machineGuid = {}, applications = {};
        std::uint16_t value2 = 0;
        std::optional<std::u16string_view> message = {};
        std::optional<dsDate> modified = {};
    };
    Rc sendAddPlatformRelationship(const PlatformRelationship& relationship);

    // --- Questions: one at a time ---
    struct Query {
        std::uint8_t type = apiQuery::backups;
        const VmObjectName& name;  // of file spaces only the first part
        std::uint64_t leader = 0;
        std::uint8_t objState = 255;  // 1 active, 255 any
        const dsDate* pitDate = nullptr;
        std::uint8_t flag1 = 1, flag2 = 1;
    };
    Rc beginQuery(const Query& query);
    // 140 with an object; 0 at the end; apiRc::noMatch when nothing matches. Everything else is a failure,
    // also behind some objects: what came so far is not the whole answer then.
    Rc getNextQueryResp(vmQueryResp& found);
    Rc endQuery();
    // All of it. Nothing that matches is success; after a failure the list is empty.
    Rc queryAll(const Query& query, std::vector<vmQueryEntry>& found);

    // --- Data on its way back ---
    Rc getMaxObjPerGetData(std::uint16_t& most);
    // Parts of one object, at most so many. Then for each: getObj, getData until it answers 0, endGetObj;
    // at the end termGetData.
    Rc beginGetData(std::span<const ObjectExtent> extents, std::uint64_t id);
    Rc initGetData(std::uint64_t id);  // the whole object, ready to be read
    Rc getObj(std::uint64_t id);       // apiRc::moreData, or apiRc::finished when it has no more data
    Rc getData(std::span<std::uint8_t> room, std::uint32_t& count);
    Rc endGetObj();
    Rc termGetData(std::uint64_t* lanFreeBytes = nullptr);
    Rc termGetDataWithObj(std::uint64_t* lanFreeBytes = nullptr);

    // --- The Linux partner of a mount proxy ---
    struct MountProxy {
        std::u16string node, hlAddress, llAddress;  // empty: there is none
    };
    Rc getflrMountProxyInfo(std::u16string_view windowsProxyNode, std::u16string_view targetNode,
                            MountProxy& proxy);

private:
    // Calls a function of the library, and traces it.
    template <class... Parameters>
    Rc call(const char* name, InstrCategory category, std::int16_t (*ApiFunctions::*function)(Parameters...),
            std::type_identity_t<Parameters>... arguments) const;
    template <class Answer>
    Rc nextAnswer(const char* name, Answer& answer) const;  // moreFollows with one, 0 at the end
    template <class Answer>
    Rc forEachAnswer(const char* name, std::uint8_t type, const void* query,
                     const std::function<void(const Answer&)>& take) const;
    Rc forEachClass(std::u16string_view mgmtClass, const std::function<void(const ApiClassAnswer&)>& take);
    Rc bindName(const ApiObjectName& name, ApiBinding& binding);
    Rc endObject(Sent* sent);
    Rc endAborted();
    Rc vote(std::uint8_t vote, std::uint16_t* reason, std::uint64_t* leader);
    Rc changeGroup(std::uint8_t action, std::uint8_t memberType, const ApiObjectName& name,
                   std::uint64_t leader, std::span<const ApiNumber> members);

    std::function<Rc()> reopen_;
    std::uint32_t handle_ = 0;
    std::uint64_t bytesRestored_ = 0;
    bool compressData_ = false, compressControl_ = false;
    std::uint8_t queryType_ = apiQuery::none;
    Rc ended_;  // why the server has ended the transaction
};

}  // namespace zar
