// What stands behind a handle of the client API: a session of the engine, with the transaction, object,
// question or restore that is under way on it. Answers are those of the API.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "backup/sending/consumer_dedup.h"
#include "object/file_spec.h"
#include "session/conversation/answer_loop.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "verbs/api_answers.h"
#include "verbs/backup_updates.h"
#include "vm/mover/client_api.h"
#include "vm/mover/object_upload.h"
#include "vm/mover/sealed_objects.h"
#include "wire/restore_verbs.h"

namespace zar {

// How a session is opened: all but its texts come from one of the engine, if there is one.
struct ApiSignOn {
    std::shared_ptr<SessionObject> beside;  // null: the options in force
    std::u16string node, owner, userId;
    Secret password;
    std::u16string options;      // "-name=value ..."
    std::u16string application;  // "Wardel VMware": what the server takes it for
};

class ApiSession {
public:
    // `dedup` and `sealed`: those of the process.
    static Rc open(const ApiSignOn& signOn, RunDedup& dedup, SealedObjects& sealed,
                   std::unique_ptr<ApiSession>& opened);
    ~ApiSession();

    Rc describe(ApiSessionInfo& info);

    Rc beginTransaction();
    Rc endTransaction(std::uint8_t vote, ApiVoteResult& result);

    Rc bind(const ApiObjectName& name, ApiBinding& binding);
    Rc beginObject(const ApiObjectName& name, const ApiAttributes& attributes);
    Rc data(ApiData& data);
    Rc endObject(ApiSent& sent);
    Rc updateObject(const ApiObjectName& name, const ApiAttributes& attributes, std::uint32_t flags);
    Rc deleteObject(std::uint64_t id);
    Rc changeGroup(const ApiGroup& group);

    Rc registerFileSpace(const ApiFileSpace& fileSpace);
    Rc addPlatform(const ApiPlatform& platform);
    Rc updateFileSpace(std::string_view name, const ApiFileSpaceUpdate& update, std::uint32_t flags);

    Rc beginQuery(std::uint32_t type, const void* query);
    Rc nextAnswer(ApiData& data);
    Rc endQuery();

    Rc beginRestore(const ApiGetList& list);
    Rc nextObject();
    Rc receive(ApiData& data);
    Rc endOfObject();
    Rc endRestore(ApiReceived& result);

private:
    ApiSession(std::shared_ptr<SessionObject> session, std::unique_ptr<ConsumerDedup> dedup,
               SealedObjects& sealed);

    // Whose objects are asked for.
    const std::u16string& node() const {
        return fromNode_.empty() ? session_->attr.names.fromNode() : fromNode_;
    }

    struct Group {
        std::uint8_t action = 0;
        std::uint64_t leader = 0;
    };
    // rc::invalidFileSystem for a file space that the server does not know.
    Rc place(const ApiObjectName& name, fileSpec_t& spec);
    Rc findFileSpace(const std::u16string& name, std::uint32_t& id);
    Rc change();
    Rc close(const fileSpec_t& spec);
    Rc nextBackup(ApiBackup& answer);
    void noteSealed(const ApiObject& object);
    Rc ask(std::uint64_t object, std::vector<ObjectPart> parts);
    Rc askAgain();
    Rc nextVerb();
    Rc fill(std::span<std::uint8_t> room);
    Rc endAnswer();
    Rc beginSealed(SealedObjects::Object object, std::uint64_t id, std::vector<ObjectPart>& parts);
    Rc receiveSealed(ApiData& data);
    std::vector<std::uint8_t> infoBlock(const ApiAttributes& attributes, bool inChunks, bool compressed,
                                        bool sealed) const;

    const std::shared_ptr<SessionObject> session_;
    const std::unique_ptr<ConsumerDedup> dedup_;
    SealedObjects& sealed_;
    std::u16string fromNode_;  // another one, which lets this one read
    std::map<std::u16string, std::uint32_t> fileSpaces_;

    std::optional<Transaction> transaction_;
    ObjectUpload upload_;
    ObjectUpload::What object_;
    bool seals_ = false;  // the object
    ObjectSealer sealer_;
    const ObjectSealer::Output sealedOutput_ = [this](ByteView bytes) { return upload_.put(bytes); };
    std::uint64_t bytesSent_ = 0;  // of it, as it is
    Group group_;                  // that the next object leads or joins

    std::uint32_t queryType_ = apiQuery::none;
    std::optional<AnswerLoop> answers_;
    std::size_t nextClass_ = 0;
    std::u16string class_;

    bool restoring_ = false;  // the server has not ended its answer yet
    struct {
        std::uint64_t object = 0;
        std::vector<ObjectPart> parts;
        bool answers = false;  // some of the answer is here, or it was asked for twice
    } wanted_;
    ReceivedVerb received_;
    ByteView left_;  // of the data in it
    std::optional<SealedParts> opened_;
    std::uint64_t bytesReceived_ = 0;
    enum class Part { before, data, ended } part_ = Part::ended;
    Rc partResult_;
};

}  // namespace zar
