#include "vm/mover/api_session.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backup/codes.h"
#include "base/codes.h"
#include "filespace/codes.h"
#include "options/codes.h"
#include "options/policy/policy_binding.h"
#include "options/policy/policy_object.h"
#include "options/table/option_engine.h"
#include "platform/text/letters.h"
#include "session/codes.h"
#include "session/conversation/object_requests.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/sign_on/sign_on.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "verbs/api_answers.h"
#include "verbs/backup_inserts.h"
#include "verbs/file_space_verbs.h"
#include "verbs/group_queries.h"
#include "wire/data_verbs.h"
#include "wire/object_info.h"
#include "wire/platform_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

constexpr std::uint8_t applicationClient = 2;

ObjType typeOf(const ApiObjectName& name) {
    return name.type == apiType::directory ? ObjType::directory : ObjType::file;
}

// "-name=value -other="one value"": each name in upper case.
std::map<std::u16string, std::u16string> wordsOf(std::u16string_view text) {
    std::map<std::u16string, std::u16string> words;
    for (std::size_t at = 0; at < text.size();) {
        if (text[at] != u'-') {
            ++at;
            continue;
        }
        std::u16string name, value;
        bool inValue = false, quoted = false;
        for (++at; at < text.size() && (quoted || text[at] != u' '); ++at) {
            char16_t c = text[at];
            if (c == u'"') {
                quoted = !quoted;
                continue;
            }
            if (c == u'\\' && quoted && at + 1 < text.size()) c = text[++at];
            if (c == u'=' && !std::exchange(inValue, true)) continue;
            if (!inValue) c = asciiUpper(c);
            (inValue ? value : name) += c;
        }
        words[name] = value;
    }
    return words;
}

void useIf(const std::map<std::u16string, std::u16string>& words, const char16_t* name, auto&& use) {
    if (const auto found = words.find(name); found != words.end()) use(found->second);
}

}  // namespace

// --- Opening ---

ApiSession::ApiSession(std::shared_ptr<SessionObject> session, std::unique_ptr<ConsumerDedup> dedup,
                       SealedObjects& sealed)
    : session_(std::move(session)),
      dedup_(std::move(dedup)),
      sealed_(sealed),
      upload_(session_, dedup_.get()) {}

ApiSession::~ApiSession() {
    if (upload_.isOpen()) {
        ApiSent ignored{};
        (void)endObject(ignored);
    }
    if (restoring_) session_->abort();  // nobody waits for the rest
}

Rc ApiSession::open(const ApiSignOn& signOn, RunDedup& run, SealedObjects& sealed,
                    std::unique_ptr<ApiSession>& opened) {
    const auto words = wordsOf(signOn.options);
    clientOptions options = signOn.beside ? *signOn.beside->options() : *optGetCurrentOptions();
    OptionInput input(options);
    for (const char16_t* const name : {u"DEDUPLICATION", u"ENABLELANFREE"})
        useIf(words, name, [&](const std::u16string& value) {
            (void)optSetOptionByName(input, name, value, OptionMode::store);
        });
    const auto set = std::make_shared<OptionSet>(std::move(options));
    const auto newSession = [&](Counted counted) {
        std::shared_ptr<SessionObject> session = new_SessionObject(set, counted);
        if (!session) return session;
        if (signOn.beside) {
            sessSetOpenInfo(*session, sessGetOpenInfo(*signOn.beside));
            session->policy = signOn.beside->policy;  // classes are known by the numbers of the run
            session->attr.child = true;
        }
        SessionNames& names = session->attr.names;
        if (!signOn.beside && !signOn.node.empty()) names.setNode(signOn.node);
        if (!signOn.beside && !signOn.owner.empty()) names.setOwner(signOn.owner);
        if (!signOn.userId.empty()) session->attr.userId = signOn.userId;
        if (!signOn.application.empty()) session->attr.platform = signOn.application;
        if (!signOn.password.empty()) session->attr.password = signOn.password;
        useIf(words, u"ASNODE", [&](const std::u16string& node) {
            const bool isBlank = node.find_first_not_of(u" '") == std::u16string::npos;
            names.setAsNode(isBlank ? std::u16string() : node);
        });
        useIf(words, u"FROMOWNER", [&](const std::u16string& owner) { names.setQueryOwner(owner); });
        return session;
    };
    const std::shared_ptr<SessionObject> session = newSession(Counted::yes);
    if (!session) return rc::limitReached;
    session->attr.takeParentAffinity = session->options()->deduplication;
    if (const Rc rc = checkSession(*session, signOn.beside ? CheckFor::use : CheckFor::options); rc.failed())
        return rc;
    std::unique_ptr<ConsumerDedup> dedup = ConsumerDedup::of(run, *session, [&] {
        std::shared_ptr<SessionObject> questions = newSession(Counted::no);
        if (!questions) return questions;
        questions->attr.extraBuffers = 4;  // questions and answers are on their way at once
        questions->attr.parentAffinityId = session->attr.parentAffinityId;
        questions->attr.sendParentAffinity = true;
        return checkSession(*questions).ok() ? questions : nullptr;
    });
    opened.reset(new ApiSession(session, std::move(dedup), sealed));
    useIf(words, u"FROMNODE", [&](const std::u16string& node) { opened->fromNode_ = upperNode(node); });
    return {};
}

Rc ApiSession::describe(ApiSessionInfo& info) {
    const SessionLock lock(*session_);
    const PolicySetPtr policy = session_->policy->psqGetPolicySet();
    info.objectLimit = session_->attr.txnGroupLimit;
    info.deduplication = dedup_ != nullptr;
    return !policy || putText(info.defaultClass, policy->defaultClassName) ? rc::success : rc::nameTooLong;
}

// --- Names ---

Rc ApiSession::findFileSpace(const std::u16string& name, std::uint32_t& id) {
    if (const auto known = fileSpaces_.find(name); known != fileSpaces_.end()) {
        id = known->second;
        return {};
    }
    // A question would end the transaction that is under way.
    if (transaction_ && transaction_->isOpen()) return rc::outOfSequence;
    if (const Rc rc = cuFSQry(*session_, {.node = node(), .fsName = name}); rc.failed()) return rc;
    AnswerLoop answers(*session_);
    FileSpaceRecord fileSpace;
    Rc rc;
    id = 0;
    while ((rc = cuGetFSQryResp(answers, *session_, fileSpace)).ok())
        if (fileSpace.fsName == name) id = fileSpace.fsID;
    if (rc != rc::finished && rc != Rc(abortReason::noMatch)) return rc;
    if (id == 0) return rc::invalidFileSystem;
    fileSpaces_[name] = id;
    return {};
}

Rc ApiSession::place(const ApiObjectName& name, fileSpec_t& spec) {
    const std::u16string fs = textIn(name.fs);
    spec = fmNewFileSpec(fs, textIn(name.hl), textIn(name.ll));
    FileSpaceFacts& space = spec.space.edit();
    space.fsCSType = 1;
    space.bIsFSCaseSensitive = true;
    return findFileSpace(fs, spec.fsID);
}

// --- Transactions ---

Rc ApiSession::beginTransaction() {
    const SessionLock lock(*session_);
    if (transaction_) return rc::outOfSequence;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    transaction_.emplace(*session_);
    group_ = {};
    return {};
}

// The server hears of it with its first change: until then it may be asked where things are.
Rc ApiSession::change() {
    if (!transaction_) return rc::outOfSequence;
    if (transaction_->isOpen()) return {};
    upload_.beginTransaction();
    return transaction_->begin();
}

Rc ApiSession::endTransaction(std::uint8_t vote, ApiVoteResult& result) {
    if (!transaction_) return rc::outOfSequence;
    if (upload_.isOpen()) {
        ApiSent ignored{};
        (void)endObject(ignored);
        vote = static_cast<std::uint8_t>(Vote::abort);
    }
    const SessionLock lock(*session_);
    const bool commits = static_cast<Vote>(vote) == Vote::commit;
    if (!transaction_->isOpen()) {
        transaction_.reset();
        return {};  // nothing was changed in it
    }
    const Rc rc = commits ? transaction_->end() : transaction_->abort();
    const ServerVote answer = transaction_->answer();
    transaction_.reset();
    if (dedup_) rc.ok() && commits ? dedup_->committed() : dedup_->aborted(answer.reason);
    result.leader = answer.groupLeader;
    if (rc.number() <= 0) return rc;
    result.reason = static_cast<std::uint16_t>(rc.number());
    return Rc(apiRc::checkReason);
}

// --- Objects ---

// An object that a statement leaves out is not bound by it: who sends it knows better.
Rc ApiSession::bind(const ApiObjectName& name, ApiBinding& binding) {
    const PolicySetPtr policy = session_->policy->psqGetPolicySet();
    if (!policy) return rc::noPolicySet;
    attrib_t bound;
    pbFileBind(*session_->policy->rules(), textIn(name.fs) + textIn(name.hl) + textIn(name.ll), bound,
               OperationKind::incremental, 0, Excludes::bypass);
    const bool isNamed = bound.mgmtClass && bound.mgmtClass->backup;
    return putText(binding.mgmtClass, isNamed ? bound.mgmtClass->name : policy->defaultClassName)
               ? rc::success
               : rc::noPolicySet;
}

std::vector<std::uint8_t> ApiSession::infoBlock(const ApiAttributes& attributes, bool inChunks,
                                                bool compressed, bool sealed) const {
    ObjectInfo info;
    info.client = applicationClient;
    info.fileSize = attributes.size;
    if (compressed) info.flags |= ObjectInfo::compressed;
    if (inChunks) info.moreFlags |= ObjectInfo::clientDedup;
    if (sealed) {
        info.flags |= ObjectInfo::encrypted;
        info.moreFlags |= ObjectInfo::ownKey | ObjectInfo::aes256;
    }
    info.dependent = {attributes.info, attributes.infoLength};
    std::vector<std::uint8_t> block(ObjectInfo::headerSize + attributes.infoLength + 64);
    block.resize(info.write(block));
    return block;
}

Rc ApiSession::beginObject(const ApiObjectName& name, const ApiAttributes& attributes) {
    if (!transaction_ || upload_.isOpen()) return rc::outOfSequence;
    if (attributes.infoLength > mostObjectInfo) return rc::unexpected;
    const SessionLock lock(*session_);
    fileSpec_t spec;
    if (const Rc rc = place(name, spec); rc.failed()) return rc;
    const PolicySetPtr policy = session_->policy->psqGetPolicySet();
    const MgmtClass* const mgmtClass = psqGetMCByName(policy.get(), textAt(attributes.mgmtClass));
    if (!mgmtClass) return rc::classUnknown;
    if (!mgmtClass->backup) return rc::noBackupGroup;

    const std::uint64_t size = attributes.size;
    Secret key;
    if (size != 0 && name.type != apiType::directory)
        if (const Rc rc = VmKeyForNewData(*session_, key); rc.failed()) return rc;
    seals_ = !key.empty();
    object_ = {.size = seals_ ? ObjectSealer::sealedSize(size) : size,
               .inChunks = dedup_ && !seals_ && size >= std::max(session_->attr.dedupMinFileSize, 256u),
               .compress = attributes.notCompressed == 0};
    object_.compress &= object_.inChunks;  // parts of an object are read as they lie
    if (const Rc rc = change(); rc.failed()) return rc;
    // A leader has another name until its group is complete.
    if (const Group group = std::exchange(group_, {}); group.action == apiGroup::open) {
        spec.hl = spec.hl.str().append(temporaryGroupName);
        if (const Rc rc = cuGroupHandler(*session_, GroupAction::begin, groupType::peer); rc.failed())
            return rc;
    } else if (group.action == apiGroup::add) {
        if (const Rc rc = cuGroupHandler(*session_, GroupAction::add, groupType::peer, group.leader);
            rc.failed())
            return rc;
    }
    const std::vector<std::uint8_t> info = infoBlock(attributes, object_.inChunks, object_.compress, seals_);
    const Rc rc = cuBackIns(*session_, {.spec = spec,
                                        .objType = typeOf(name),
                                        .mgmtClass = mgmtClass->number,
                                        .copyGroup = mgmtClass->backup->number,
                                        .owner = session_->attr.names.owner(),
                                        .objInfo = info,
                                        .sizeEstimate = object_.size,
                                        .mountWait = 1});
    if (rc.failed() || size == 0) return rc;
    upload_.begin(object_);
    bytesSent_ = 0;
    if (!seals_) return {};
    const std::u16string fs = textIn(name.fs), hl = textIn(name.hl), ll = textIn(name.ll);
    return sealer_.begin(key, {fs, hl, ll, session_->attr.names.node()}, sealedOutput_);
}

Rc ApiSession::data(ApiData& data) {
    if (!upload_.isOpen()) return rc::outOfSequence;
    const ByteView bytes(static_cast<const std::uint8_t*>(data.bytes), data.length);
    const Rc rc = seals_ ? sealer_.put(bytes, sealedOutput_) : upload_.put(bytes);
    if (rc.ok()) data.done = data.length;
    bytesSent_ += bytes.size();
    return rc == rc::notConfirmed ? Rc(apiRc::serverAbort) : rc;
}

Rc ApiSession::endObject(ApiSent& result) {
    ObjectUpload::Sent sent;
    const Rc sealed = seals_ && upload_.isOpen() ? sealer_.end(sealedOutput_) : rc::success;
    const Rc ended = upload_.isOpen() ? upload_.end(sent) : rc::success;
    const Rc rc = ended.failed() ? ended : sealed;
    result.bytes = std::exchange(bytesSent_, 0);
    result.isCompressed = object_.compress;
    result.isDeduplicated = object_.inChunks;
    result.deduplicated = object_.inChunks ? sent.newBytes : 0;
    result.compressed = sent.travelled;
    if (session_->attr.mode == SessionMode::lanFree) result.lanFree = sent.travelled;
    return rc == rc::notConfirmed ? Rc(apiRc::serverAbort) : rc;
}

Rc ApiSession::updateObject(const ApiObjectName& name, const ApiAttributes& attributes, std::uint32_t flags) {
    if (!transaction_) return rc::outOfSequence;
    if (attributes.infoLength > mostObjectInfo) return rc::unexpected;
    const SessionLock lock(*session_);
    fileSpec_t spec;
    if (const Rc rc = place(name, spec); rc.failed()) return rc;
    if (const Rc rc = change(); rc.failed()) return rc;
    if (flags & apiUpdate::mgmtClass) {
        const PolicySetPtr policy = session_->policy->psqGetPolicySet();
        const MgmtClass* const mgmtClass = psqGetMCByName(policy.get(), textAt(attributes.mgmtClass));
        if (!mgmtClass) return rc::classUnknown;
        if (!mgmtClass->backup) return rc::noBackupGroup;
        return cuBackRebind(*session_, spec, typeOf(name), mgmtClass->backup->number, mgmtClass->number);
    }
    const std::vector<std::uint8_t> info = infoBlock(attributes, false, false, false);
    return cuBackUpd(*session_, {.spec = spec, .objType = typeOf(name), .objInfo = info});
}

Rc ApiSession::deleteObject(std::uint64_t id) {
    const SessionLock lock(*session_);
    if (const Rc rc = change(); rc.failed()) return rc;
    return cuObjectDel(*session_, Repository::backup, id);
}

// --- Groups ---

Rc ApiSession::changeGroup(const ApiGroup& group) {
    if (!transaction_ || upload_.isOpen() || !group.name) return rc::outOfSequence;
    const SessionLock lock(*session_);
    fileSpec_t spec;
    if (const Rc rc = place(*group.name, spec); rc.failed()) return rc;
    if (const Rc rc = change(); rc.failed()) return rc;
    switch (group.action) {
        case apiGroup::open:
        case apiGroup::add:
            group_ = {group.action, group.leader};
            return {};
        case apiGroup::close:
            return close(spec);
        case apiGroup::assign:
        case apiGroup::remove:
            break;
        default:
            return rc::invalidParameter;
    }
    if (group.count == 0 || group.count > session_->attr.txnGroupLimit || !group.members)
        return rc::invalidParameter;
    const std::vector<std::uint64_t> members(group.members, group.members + group.count);
    const bool assigns = group.action == apiGroup::assign;
    return cuGroupHandler(*session_, assigns ? GroupAction::assignTo : GroupAction::remove, groupType::peer,
                          group.leader, members);
}

Rc ApiSession::close(const fileSpec_t& spec) {
    const std::u16string temporary = spec.hl.str().append(temporaryGroupName);
    return cuBackRenameEnhanced(*session_, {.fsID = spec.fsID,
                                            .objType = ObjType::directory,
                                            .from = {temporary, spec.ll},
                                            .to = {spec.hl, spec.ll},
                                            .merge = 1});
}

// --- File spaces ---

Rc ApiSession::registerFileSpace(const ApiFileSpace& fileSpace) {
    const SessionLock lock(*session_);
    const ApiFileSpaceAttributes& attributes = fileSpace.attributes;
    if (attributes.infoLength > sizeof attributes.info) return rc::unexpected;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    const std::u16string name = textAt(fileSpace.name), type = textAt(fileSpace.type);
    const Rc rc = cuFSAdd(*session_, {.fsName = name,
                                      .fsType = type,
                                      .fsInfo = {attributes.info, attributes.infoLength},
                                      .capacity = fileSpace.capacity,
                                      .occupancy = fileSpace.occupancy});
    return rc == rc::fileSpaceExists ? Rc(apiRc::fileSpaceKnown) : rc;
}

Rc ApiSession::updateFileSpace(std::string_view name, const ApiFileSpaceUpdate& update, std::uint32_t flags) {
    const SessionLock lock(*session_);
    const ApiFileSpaceAttributes& attributes = update.attributes;
    if (attributes.infoLength > sizeof attributes.info) return rc::unexpected;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    std::uint32_t id = 0;
    if (const Rc rc = findFileSpace(toUtf16(name), id); rc.failed()) return rc;
    const std::u16string entityName = textAt(update.entityName), entityType = textAt(update.entityType),
                         parentName = textAt(update.parentName), text = textAt(update.text);
    return cuFSUpdEnhanced(*session_, {.fsID = id,
                                       .actions = flags,  // the API's bits are those of the verb
                                       .fsInfo = {attributes.info, attributes.infoLength},
                                       .capacity = update.secondSize,
                                       .occupancy = update.firstSize,
                                       .entityName = entityName,
                                       .entityType = entityType,
                                       .parentName = parentName,
                                       .entityInfoBitMap = update.entityInfo,
                                       .protectSize = update.protectSize,
                                       .macAddress = text});
}

Rc ApiSession::addPlatform(const ApiPlatform& platform) {
    const SessionLock lock(*session_);
    if (transaction_) return rc::outOfSequence;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    const std::u16string node = textIn(platform.node), center = textIn(platform.vcName),
                         datacenter = textIn(platform.dcName), name = textIn(platform.platform),
                         details = textIn(platform.details), guid = textIn(platform.machineGuid),
                         applications = textIn(platform.applications), message = textIn(platform.message);
    verb::AddPlatformRelationship verb;
    verb.groupType = platform.value1;
    verb.scanResult = platform.value2;
    verb.scanDate = platform.modified.date();
    verb.node = node;
    verb.center = center;
    verb.datacenter = datacenter;
    verb.platform = name;
    verb.details = details;
    verb.machineGuid = guid;
    verb.applications = applications;
    verb.message = message;
    Transaction transaction(*session_);
    Rc rc = transaction.begin();
    if (rc.ok()) rc = send(*session_, verb);
    return rc.ok() ? transaction.end() : rc;
}

// --- Questions ---

Rc ApiSession::beginQuery(std::uint32_t type, const void* query) {
    const SessionLock lock(*session_);
    if (transaction_ || queryType_ != apiQuery::none || restoring_) return rc::outOfSequence;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    Rc rc;
    switch (type) {
        case apiQuery::backups: {
            const auto& record = *static_cast<const ApiBackupQuery*>(query);
            fileSpec_t spec;
            if (rc = place(*record.name, spec); rc.failed()) return rc;
            rc = cuBackQryEnh(*session_, {.spec = spec,
                                          .objType = ObjType::wildcard,
                                          .node = node(),
                                          .objState = static_cast<ObjState>(record.state),
                                          .pitDate = record.pitDate.date(),
                                          .openGroups = true});
            break;
        }
        case apiQuery::groupMembers:
        case apiQuery::openGroups: {
            const auto& record = *static_cast<const ApiGroupQuery*>(query);
            std::uint32_t id = 0;
            const std::u16string fs = textAt(record.fs);
            if (rc = findFileSpace(fs, id); rc.failed()) return rc;
            if (type == apiQuery::groupMembers) {
                rc = cuBackQryGroups(*session_, {.fsID = id,
                                                 .leader = record.leader,
                                                 .objType = ObjType::wildcard,
                                                 .node = node(),
                                                 .objState = ObjState::any});
                break;
            }
            fileSpec_t spec = fmNewFileSpec(fs, u"\\*", u"\\*");
            spec.fsID = id;
            spec.space.edit().fsCSType = 1;
            rc = cuBackQryEnh(*session_, {.spec = spec,
                                          .objType = ObjType::groupLeader,
                                          .node = node(),
                                          .objState = ObjState::any,
                                          .openGroups = true});
            break;
        }
        case apiQuery::fileSpaces: {
            const std::u16string name = textAt(static_cast<const ApiNameQuery*>(query)->name);
            rc = cuFSQry(*session_, {.node = node(), .fsName = name});
            break;
        }
        case apiQuery::mgmtClass:
            class_ = textAt(static_cast<const ApiClassQuery*>(query)->name);
            nextClass_ = 0;
            break;
        case apiQuery::peers: {
            constexpr std::uint8_t peersOfTarget = 1;
            rc = cuProxyQry(*session_, peersOfTarget, textAt(static_cast<const ApiNameQuery*>(query)->name));
            break;
        }
        default:
            return rc::invalidParameter;
    }
    if (rc.failed()) return rc;
    queryType_ = type;
    if (type != apiQuery::mgmtClass) answers_.emplace(*session_);
    return {};
}

// rc::finished and abortReason::noMatch have the numbers that the API has for them.
Rc ApiSession::nextAnswer(ApiData& data) {
    const SessionLock lock(*session_);
    const auto answerWith = [&](auto& answer, Rc rc) {
        if (rc.failed()) return rc;
        if (data.length < sizeof answer) return rc::invalidParameter;
        std::memcpy(data.bytes, &answer, sizeof answer);
        data.done = sizeof answer;
        return Rc(apiRc::moreData);
    };
    switch (queryType_) {
        case apiQuery::fileSpaces: {
            FileSpaceRecord fileSpace;
            if (const Rc rc = cuGetFSQryResp(*answers_, *session_, fileSpace); rc.failed()) return rc;
            ApiFileSpaceAnswer answer{};
            if (!putText(answer.name, fileSpace.fsName)) return rc::nameTooLong;
            (void)putText(answer.type, fileSpace.fsType);
            const std::size_t size = std::min(fileSpace.fsInfo.size(), sizeof answer.info);
            answer.infoLength = static_cast<std::uint16_t>(size);
            std::copy_n(fileSpace.fsInfo.begin(), size, answer.info);
            return answerWith(answer, {});
        }
        case apiQuery::mgmtClass: {
            const PolicySetPtr policy = session_->policy->psqGetPolicySet();
            const MgmtClass* const found = psqGetMCByName(policy.get(), class_);
            if (!found || nextClass_++ != 0) return found ? Rc(rc::finished) : Rc(abortReason::noMatch);
            ApiClassAnswer answer{};
            const bool fits = putText(answer.name, found->name) &&
                              (!found->backup || putText(answer.copyGroup, found->backup->name));
            answer.deduplicates = found->backup && found->backup->deduplicate;
            return answerWith(answer, fits ? rc::success : rc::nameTooLong);
        }
        case apiQuery::peers: {
            ProxyNode node;
            if (const Rc rc = cuProxyNodeQryResp(*answers_, node); rc.failed()) return rc;
            ApiPeer answer{};
            const bool fits = putText(answer.target, node.target) && putText(answer.peer, node.peer) &&
                              putText(answer.hlAddress, node.hlAddress) &&
                              putText(answer.llAddress, node.llAddress);
            return answerWith(answer, fits ? rc::success : rc::nameTooLong);
        }
        case apiQuery::none:
            return rc::outOfSequence;
        default: {
            ApiBackup answer{};
            const Rc rc = nextBackup(answer);
            return answerWith(answer, rc);
        }
    }
}

Rc ApiSession::nextBackup(ApiBackup& answer) {
    ApiObject object;
    bool isOpen = false;
    do {
        if (const Rc rc = apicuGetBackQryResp(*answers_, *session_, object, BackupAnswers::Members::yes);
            rc.failed())
            return rc;
        isOpen = isOpenGroup(object.hl);
    } while (queryType_ == apiQuery::openGroups && !isOpen);
    if (isOpen) object.hl.resize(object.hl.size() - temporaryGroupName.size());
    noteSealed(object);
    for (const auto& [name, id] : fileSpaces_)
        if (id == object.fsID && !putText(answer.fs, name)) return rc::nameTooLong;
    if (!putText(answer.hl, object.hl) || !putText(answer.ll, object.ll) ||
        !putText(answer.owner, object.owner))
        return rc::nameTooLong;
    if (object.mgmtClass) (void)putText(answer.mgmtClass, object.mgmtClass->name);
    answer.type = static_cast<std::uint8_t>(object.record.objType);
    answer.copyGroup = object.copyGroup;
    answer.id = object.record.objId;
    answer.mediaClass = object.mediaClass;
    answer.state = static_cast<std::uint8_t>(object.record.objState);
    answer.inserted = ApiDate::of(object.record.insDate);
    answer.expires = ApiDate::of(object.record.expDate);
    const std::size_t size = std::min(object.info.content.size(), sizeof answer.info);
    answer.infoLength = static_cast<std::uint16_t>(size);
    std::copy_n(object.info.content.begin(), size, answer.info);
    std::ranges::copy(object.record.restoreOrder, answer.restoreOrder);
    answer.size = object.info.sizeEstimate;
    answer.leader = object.record.groupObjId;
    answer.fsID = object.fsID;
    answer.compression = object.info.compressed;
    answer.isLeader = object.isGroupLeader;
    answer.isOpenGroup = isOpen;
    answer.encryption = static_cast<std::uint8_t>(object.info.encryption);
    answer.isDeduplicated = object.info.clientDedup;
    return {};
}

void ApiSession::noteSealed(const ApiObject& object) {
    if (object.info.encryption == EncrAlg::none || object.info.sizeEstimate == 0) return;
    for (const auto& [name, id] : fileSpaces_)
        if (id == object.fsID)
            sealed_.add(object.record.objId, {node(), name, object.hl, object.ll, object.info.sizeEstimate});
}

Rc ApiSession::endQuery() {
    if (queryType_ == apiQuery::none) return rc::outOfSequence;
    const SessionLock lock(*session_);
    queryType_ = apiQuery::none;
    answers_.reset();
    return {};
}

// --- Restores ---

Rc ApiSession::beginRestore(const ApiGetList& list) {
    const SessionLock lock(*session_);
    if (transaction_ || queryType_ != apiQuery::none || restoring_) return rc::outOfSequence;
    if (list.count == 0 || list.count > mostParts || !list.ids) return rc::invalidParameter;
    if (list.parts ? std::any_of(list.ids, list.ids + list.count,
                                 [&](std::uint64_t id) { return id != list.ids[0]; })
                   : list.count != 1)
        return rc::invalidParameter;  // parts are those of one object
    std::vector<ObjectPart> parts(list.count, {0, ~std::uint64_t{0}});
    for (std::size_t i = 0; list.parts && i < list.count; ++i)
        parts[i] = {list.parts[i].offset, list.parts[i].length};
    opened_.reset();
    if (const std::optional<SealedObjects::Object> sealed = sealed_.find(list.ids[0]))
        if (const Rc rc = beginSealed(*sealed, list.ids[0], parts); rc.failed()) return rc;
    return ask(list.ids[0], std::move(parts));
}

Rc ApiSession::ask(std::uint64_t object, std::vector<ObjectPart> parts) {
    wanted_ = {object, std::move(parts)};
    Rc rc =
        session_->isSignedOn() ? cuObjectRtrvPartial(*session_, wanted_.object, wanted_.parts) : askAgain();
    if (isCommFailure(rc) && !wanted_.answers) rc = askAgain();
    if (rc.failed()) return rc;
    restoring_ = true;
    part_ = Part::ended;
    return {};
}

// Many small parts are read one after the other: to ask each time whether the line is still there would
// double their time. One that turns out to be gone is opened anew.
Rc ApiSession::askAgain() {
    wanted_.answers = true;
    if (const Rc rc = checkSession(*session_); rc.failed()) return rc;
    return cuObjectRtrvPartial(*session_, wanted_.object, wanted_.parts);
}

// Takes the next verb of the part at hand.
Rc ApiSession::nextVerb() {
    Rc rc = session_->receiveVerb(received_);
    if (isCommFailure(rc) && !wanted_.answers)
        if (rc = askAgain(); rc.ok()) rc = session_->receiveVerb(received_);
    wanted_.answers = true;
    if (rc.failed()) {
        restoring_ = false;
        return rc;
    }
    const VerbView& verb = received_.view();
    if (verb.is<verb::PartialObjData>() || verb.is<verb::PartialObjDataEnh>()) {
        part_ = Part::data;
        left_ = verb.body();
        return {};
    }
    if (const auto end = readVerb<verb::EndObjData>(verb)) {
        part_ = Part::ended;
        partResult_ = end->abortReasonCode;
        left_ = {};
        return {};
    }
    restoring_ = false;
    part_ = Part::ended;
    const auto end = readVerb<verb::EndTxn>(verb);
    if (!end) session_->breakOff();
    // The answer has ended before all parts were there.
    rc = end ? voteResult(end->vote, end->abortReasonCode) : rc::outOfSequence;
    return rc.ok() ? rc::outOfSequence : rc;
}

// The next bytes of all parts, one behind the other.
Rc ApiSession::fill(std::span<std::uint8_t> room) {
    while (!room.empty()) {
        if (left_.empty()) {
            if (!restoring_) return rc::outOfSequence;
            if (const Rc rc = nextVerb(); rc.failed()) return rc;
            if (part_ == Part::ended && partResult_.failed()) return partResult_;
            continue;
        }
        const std::size_t size = std::min(left_.size(), room.size());
        std::memcpy(room.data(), left_.data(), size);
        left_ = left_.subspan(size);
        room = room.subspan(size);
    }
    return {};
}

// In place of the parts that are wanted come those in which the server has them.
Rc ApiSession::beginSealed(SealedObjects::Object object, std::uint64_t id, std::vector<ObjectPart>& parts) {
    if (!object.header) {
        SealedObjects::Header header;
        Rc rc = ask(id, {{0, header.size()}});
        if (rc.ok()) rc = fill(header);
        const Rc ended = endAnswer();
        if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;
        sealed_.setHeader(id, header);
        object.header = header;
    }
    SealedKey key{};
    const Rc rc = findKeyOf(*session_, object, key);
    if (rc.ok()) parts = opened_.emplace().begin(key, object.size, parts);
    wipe(key.data(), key.size());
    return rc.ok() && parts.empty() ? rc::invalidParameter : rc;
}

Rc ApiSession::receiveSealed(ApiData& data) {
    const std::uint64_t size = std::min<std::uint64_t>(data.length, opened_->left());
    const std::span room(static_cast<std::uint8_t*>(data.bytes), static_cast<std::size_t>(size));
    const Rc rc = opened_->read(room, [this](std::span<std::uint8_t> sealed) { return fill(sealed); });
    if (rc.failed()) return rc;
    data.done = static_cast<std::uint32_t>(size);
    bytesReceived_ += size;
    return opened_->left() != 0 ? Rc(apiRc::moreData) : rc::finished;
}

Rc ApiSession::nextObject() {
    const SessionLock lock(*session_);
    if (opened_) return restoring_ && opened_->nextPart() ? Rc(apiRc::moreData) : rc::outOfSequence;
    if (!restoring_ || part_ != Part::ended) return rc::outOfSequence;
    part_ = Part::before;
    partResult_ = {};
    if (const Rc rc = nextVerb(); rc.failed()) return rc;
    if (part_ == Part::data) return Rc(apiRc::moreData);
    return partResult_.ok() ? rc::finished : partResult_;
}

Rc ApiSession::receive(ApiData& data) {
    const SessionLock lock(*session_);
    data.done = 0;
    if (opened_) return receiveSealed(data);
    auto* const room = static_cast<std::uint8_t*>(data.bytes);
    while (data.done < data.length) {
        if (left_.empty()) {
            if (part_ == Part::ended) break;
            if (const Rc rc = nextVerb(); rc.failed()) return rc;
            continue;
        }
        const std::size_t size = std::min<std::size_t>(left_.size(), data.length - data.done);
        std::memcpy(room + data.done, left_.data(), size);
        left_ = left_.subspan(size);
        data.done += static_cast<std::uint32_t>(size);
        bytesReceived_ += size;
    }
    // Who asks for exactly what there is hears at once that this was all.
    if (left_.empty() && part_ == Part::data)
        if (const Rc rc = nextVerb(); rc.failed()) return rc;
    if (part_ != Part::ended) return Rc(apiRc::moreData);
    return partResult_.ok() ? rc::finished : partResult_;
}

Rc ApiSession::endOfObject() {
    const SessionLock lock(*session_);
    if (opened_) return {};  // the next part finds its own pieces
    left_ = {};
    while (restoring_ && part_ != Part::ended)
        if (const Rc rc = nextVerb(); rc.failed()) return rc;
    return {};
}

Rc ApiSession::endRestore(ApiReceived& result) {
    const SessionLock lock(*session_);
    const std::uint64_t bytes = std::exchange(bytesReceived_, 0);
    if (session_->attr.mode == SessionMode::lanFree) result.lanFree = bytes;
    opened_.reset();
    return endAnswer();
}

Rc ApiSession::endAnswer() {
    left_ = {};
    if (!std::exchange(restoring_, false)) return {};
    AnswerLoop rest(*session_);
    Rc rc;
    while ((rc = rest.next()).ok()) continue;
    return rc == rc::finished ? rc::success : rc;
}

}  // namespace zar
