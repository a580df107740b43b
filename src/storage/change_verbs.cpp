/*
 * Carries out the verbs of one transaction on the catalogue. carryOut finds the type of a verb,
 * reads it and passes it to the apply for that type, which answers 0 or an abort reason. Inserts
 * build a NewVersion, settle its file space and management class and end in insert(), which also
 * ties it to a group. Order matters: a GroupHandler verb can set group_, and the inserts after it
 * act on that. Verbs also share the file spaces looked up so far, so one object serves the whole
 * transaction, with finish() as its last call.
 */
#include "storage/change_verbs.h"

#include <algorithm>

#include "platform/text.h"
#include "session/password_cipher.h"

namespace zar {
namespace {

std::vector<std::uint8_t> copied(ByteView bytes) {
    return {bytes.begin(), bytes.end()};
}

// Changes of file spaces that a verb asks for.
namespace fsChange {
// Bits of actionVector, tested in update(). A field whose bit is clear keeps its value: 0x18 sets
// the start and the end of the backup and nothing else. Two pairs work alike there, name with
// renamed and imageDate with imageDateToo.
constexpr std::uint64_t name = 0x1, type = 0x2, info = 0x4, backupStarted = 0x8, backupComplete = 0x10,
                        occupancy = 0x20, capacity = 0x40, delimiter = 0x80, imageDate = 0x100,
                        renamed = 0x200, imageDateToo = 0x400, maxPathLength = 0x800, objectCount = 0x1000,
                        backupStored = 0x10000, archiveStored = 0x20000, migrationStored = 0x40000,
                        entity = 0x100000, protectSize = 0x200000, macAddress = 0x400000;
}

}  // namespace

bool isInsert(std::uint32_t code) {
    return code == verb::BackIns::code || code == verb::BackInsEnhanced::code ||
           code == verb::BackInsNorm::code || code == verb::BackInsNormEnhanced::code;
}

// Members are made in the order of their declaration, so now_ has to stay in front of objects_,
// which takes it. The clock is read once, so that dates set by different verbs agree.
ChangeVerbs::ChangeVerbs(ObjectCatalogue& catalogue, const ChangeContext& context)
    : catalogue_(catalogue),
      context_(context),
      now_(secondsNow()),
      objects_(catalogue, context.settings.policy, now_) {}

template <class Verb>
std::uint16_t ChangeVerbs::read(const VerbView& view, const StoredStream& stream) {
    Verb verb;
    if (readVerb(view, verb).failed()) return abortReason::system;  // the session has read it before
    // apply takes nothing but the verb, so the stream reaches the inserts through this member. Set
    // later, it would give a version the stream of an earlier verb.
    stream_ = stream;
    return apply(verb);
}

std::uint16_t ChangeVerbs::carryOut(const VerbView& view, const StoredStream& stream) {
    std::uint16_t result = abortReason::notServed;
    const auto tryOne = [&]<class Verb>() {
        if (view.is<Verb>()) result = read<Verb>(view, stream);
    };
    ChangeVerbList::forEach(tryOne);
    return result;
}

std::uint16_t ChangeVerbs::finish() {
    const Rc rc = objects_.finish();
    return rc.ok() ? 0 : abortReason::of(rc);
}

// --- File spaces of the node ---

std::uint16_t ChangeVerbs::own(std::uint32_t fileSpace, StoredFileSpace*& record) {
    // Each file space that was found is served from the map afterwards. The pointer handed out
    // stays good while others are added, since a std::map does not move its entries, but not past
    // the clear() in FSDel.
    auto known = fileSpaces_.find(fileSpace);
    if (known == fileSpaces_.end()) {
        StoredFileSpace found;
        const Rc rc = catalogue_.findFileSpace(fileSpace, found);
        // A file space of another node gets the same answer as one that does not exist.
        if (rc == rc::notFound || (rc.ok() && found.node != context_.node)) return abortReason::noMatch;
        if (rc.failed()) return abortReason::of(rc);
        known = fileSpaces_.emplace(fileSpace, std::move(found)).first;
    }
    record = &known->second;
    return 0;
}

std::uint16_t ChangeVerbs::ownByName(ByteView name, StoredFileSpace*& record) {
    const auto named = [&](const auto& entry) { return std::ranges::equal(entry.second.name, name); };
    auto known = std::ranges::find_if(fileSpaces_, named);
    if (known == fileSpaces_.end()) {
        std::vector<StoredFileSpace> all;
        if (const Rc rc = catalogue_.listFileSpaces(context_.node, all); rc.failed())
            return abortReason::of(rc);
        // emplace leaves an entry alone that is there already, so pointers into the map and
        // changes made by update() stay.
        for (StoredFileSpace& each : all) fileSpaces_.emplace(each.id, std::move(each));
        known = std::ranges::find_if(fileSpaces_, named);
        if (known == fileSpaces_.end()) return abortReason::noMatch;
    }
    record = &known->second;
    return 0;
}

// --- Inserts ---

template <class Verb>
std::uint16_t ChangeVerbs::insertByNumber(const Verb& verb, NewVersion& version) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    version.name.fileSpace = fileSpace->id;
    version.mgmtClass = verb.mgmtClass;
    version.copyGroup = verb.copyGroup;
    return 0;
}

template <class Verb>
std::uint16_t ChangeVerbs::insertByName(const Verb& verb, NewVersion& version) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = ownByName(verb.fsName.wire(), fileSpace)) return refused;
    version.name.fileSpace = fileSpace->id;
    const PolicySet& policy = context_.settings.policy;
    const MgmtClass* mgmtClass = psqGetMCByName(&policy, verb.mgmtClassName.text(TextRules()));
    // A class name that the policy does not know is no reason to refuse the object. A second
    // lookup without a name is tried, and only if that finds no class either does the transaction
    // end.
    if (!mgmtClass) mgmtClass = psqGetMCByName(&policy, {});
    if (!mgmtClass) return abortReason::system;
    version.mgmtClass = mgmtClass->number;
    version.copyGroup = mgmtClass->backup ? mgmtClass->backup->number : 0;
    return 0;
}

namespace {

template <class Verb>
NewVersion versionOf(const Verb& verb, const StoredStream& stream) {
    NewVersion version;
    // The 0 holds the place of the file space, which insertByNumber or insertByName fills in once
    // it is known to belong to the node.
    version.name = {0, verb.objType, verb.hl.wire(), verb.ll.wire()};
    version.owner = verb.owner.wire();
    version.info = verb.objInfo;
    version.stream = stream;
    return version;
}

}  // namespace

std::uint16_t ChangeVerbs::apply(const verb::BackIns& verb) {
    NewVersion version = versionOf(verb, stream_);
    const std::uint16_t refused = insertByNumber(verb, version);
    return refused ? refused : insert(version);
}

std::uint16_t ChangeVerbs::apply(const verb::BackInsEnhanced& verb) {
    NewVersion version = versionOf(verb, stream_);
    version.extras.recognitionToken = copied(verb.recogToken);
    version.extras.clientHeader = copied(verb.clientDataHdr);
    const std::uint16_t refused = insertByNumber(verb, version);
    return refused ? refused : insert(version);
}

std::uint16_t ChangeVerbs::apply(const verb::BackInsNorm& verb) {
    NewVersion version = versionOf(verb, stream_);
    const std::uint16_t refused = insertByName(verb, version);
    return refused ? refused : insert(version);
}

std::uint16_t ChangeVerbs::apply(const verb::BackInsNormEnhanced& verb) {
    NewVersion version = versionOf(verb, stream_);
    version.extras.recognitionToken = copied(verb.recogToken);
    version.extras.clientHeader = copied(verb.clientDataHdr);
    if (!verb.clientEncrKey.bytes.empty()) {
        // It came under the session's key, which ends with the session.
        const ServerSession& session = context_.session;
        // Without a session key the bytes are the key itself and stay as they are. With one,
        // sessionCipher writes the decrypted key over this first copy.
        Secret key = verb.clientEncrKey.secret();
        if (!session.key.empty() &&
            sessionCipher(CipherMode::decrypt, session.cipherType, session.key, verb.clientEncrKey.bytes, key)
                .failed())
            return abortReason::damagedData;
        if (context_.store.vault.seal(key, version.extras.encryptionKey).failed()) return abortReason::system;
    }
    // A verb can name its group itself, and 0 means that it names none. Where begin or add is in
    // force, insert() may put another group in its place.
    if (verb.groupObjId != 0) version.group = Membership{verb.groupType, verb.groupObjId};
    const std::uint16_t refused = insertByName(verb, version);
    return refused ? refused : insert(version);
}

std::uint16_t ChangeVerbs::insert(NewVersion& version) {
    // There are two ways to a leader. After begin, the first object leads if leader_ is still 0,
    // and those behind it join: of A, B and C, A gets id 7, leader_ becomes 7, and B and C are
    // inserted as members of 7. After open, only the ids of the objects are kept, until close
    // comes and an object of type groupLeader gathers them.
    const bool leads = (group_.action == GroupAction::begin && leader_ == 0) ||
                       (group_.action == GroupAction::close && version.name.type == ObjType::groupLeader);
    const bool waits = group_.action == GroupAction::open;
    if (leads)
        version.leadsGroup = group_.type;
    else if (group_.action == GroupAction::begin)
        version.group = Membership{group_.type, leader_};
    else if (group_.action == GroupAction::add)
        version.group = Membership{group_.type, group_.leader};

    // A member goes with its leader: without one it would stay for ever.
    if (version.group && version.group->leader != leader_)
        if (const Rc rc = objects_.checkOwned(version.group->leader, context_.node); rc.failed())
            return rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);

    std::uint64_t id = 0;
    if (const Rc rc = objects_.insert(version, id); rc.failed()) return abortReason::of(rc);
    if (waits) group_.waiting.push_back(id);
    if (!leads) return 0;
    leader_ = id;
    if (group_.action == GroupAction::close) group_.action = {};
    // exchange hands over the ids and leaves the list empty, so none is added twice. After begin
    // the list is empty from the start, as its members name their leader when they are inserted.
    const Rc rc = objects_.addMembers(id, group_.type, std::exchange(group_.waiting, {}), context_.node);
    return rc.ok() ? 0 : abortReason::of(rc);
}

// --- Other changes to objects ---

namespace {

// The file space number is taken from the verb as it stands, so callers ask own() first whether it
// belongs to the node.
template <class Verb>
ObjectKey nameOf(const Verb& verb) {
    return {verb.fsID, verb.objType, verb.hl.wire(), verb.ll.wire()};
}

}  // namespace

std::uint16_t ChangeVerbs::apply(const verb::BackDel& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    const Rc rc = objects_.expire(nameOf(verb));
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::BackUpd& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    // What is left unset was not asked for: an actionVector of 1 gives the owner alone, 2 the info
    // alone and 3 both.
    std::optional<ByteView> owner, info;
    if (verb.actionVector & 1) owner = verb.owner.wire();
    if (verb.actionVector & 2) info = verb.objInfo;
    const Rc rc = objects_.update(nameOf(verb), owner, info);
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::BackRebind& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    const Rc rc = objects_.rebind(nameOf(verb), verb.newMgmtClass);
    // An object that is not there has nothing to rebind and does not stop the transaction, unlike
    // with BackUpd or BackRename.
    return rc.ok() || rc == rc::notFound ? 0 : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::BackRename& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    const Rc rc = objects_.rename(nameOf(verb), verb.newhl.wire(), verb.newll.wire(), false);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::duplicateObject : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::BackRenameEnhanced& verb) {
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    const bool merge = verb.merge != 0 || verb.forceMerge != 0;
    const Rc rc = objects_.rename(nameOf(verb), verb.newhl.wire(), verb.newll.wire(), merge);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::duplicateObject : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::ObjectDel& verb) {
    if (!context_.settings.backupDelete) return abortReason::notServed;
    const Rc rc = objects_.remove(verb.versId, context_.node);
    return rc.ok() ? 0 : rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::GroupHandler& verb) {
    std::vector<std::uint64_t> members(verb.objList.size());
    for (std::size_t i = 0; i < members.size(); ++i) members[i] = verb.objList[i];
    Rc rc;
    switch (verb.action) {
        case GroupAction::begin:
        case GroupAction::open:
        case GroupAction::add:
            // Starts afresh and drops ids that were still waiting from an earlier open. The leader
            // given here matters for add; begin and open get theirs from an insert.
            group_ = {verb.action, verb.groupType, verb.leaderId, {}};
            break;
        case GroupAction::close:
            // The type and the waiting ids of the open have to last until the leader is inserted,
            // so only the action changes.
            group_.action = verb.action;
            break;
        case GroupAction::assignTo:
            rc = objects_.addMembers(verb.leaderId, verb.groupType, members, context_.node);
            break;
        case GroupAction::remove:
            rc = objects_.removeMembers(verb.leaderId, members, context_.node);
            break;
        default:
            return abortReason::notServed;
    }
    // Where only group_ was set, rc is still as it was made and counts as ok.
    return rc.ok() ? 0 : rc == rc::notFound ? abortReason::noMatch : abortReason::of(rc);
}

// --- File spaces ---

std::uint16_t ChangeVerbs::apply(const verb::FSAdd& verb) {
    if (verb.fsName.empty()) return abortReason::system;
    StoredFileSpace record;
    record.node = context_.node;
    record.name = copied(verb.fsName.wire());
    record.type = copied(verb.fsType.wire());
    record.info = copied(verb.fsInfo);
    record.delimiter = static_cast<std::uint8_t>(verb.dirDelimiter);
    record.codePage = verb.codePage;
    record.occupancy = verb.occupancy;
    record.capacity = verb.capacity;
    const Rc rc = catalogue_.saveFileSpace(record);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::fileSpaceExists : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::FSDel& verb) {
    if (!context_.settings.backupDelete) return abortReason::notServed;
    if (verb.repository == Repository::archive) return abortReason::noMatch;
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, fileSpace)) return refused;
    const bool keepItself = verb.repository == Repository::backup;
    const Rc rc = catalogue_.removeFileSpace(*fileSpace, keepItself);
    // fileSpace points into this map, so it may not be used from here on. The map is emptied even
    // after a failure, and objects_ has to let go of what it remembers as well.
    fileSpaces_.clear();
    objects_.forgetDirectory();
    return rc.ok() ? 0 : abortReason::of(rc);
}

template <class Verb>
std::uint16_t ChangeVerbs::update(const Verb& verb) {
    StoredFileSpace* known = nullptr;
    if (const std::uint16_t refused = own(verb.fsID, known)) return refused;
    // The changes are made to a copy. The shared record in fileSpaces_ takes them over only after
    // the catalogue has, so later verbs do not see a change that was refused.
    StoredFileSpace record = *known;
    const std::uint64_t what = verb.actionVector;
    // An empty name, type or info does not wipe out the one that is there, even when its bit is
    // set.
    if ((what & (fsChange::name | fsChange::renamed)) && !verb.fsName.empty())
        record.name = copied(verb.fsName.wire());
    if ((what & fsChange::type) && !verb.fsType.empty()) record.type = copied(verb.fsType.wire());
    if ((what & fsChange::info) && !verb.fsInfo.empty()) record.info = copied(verb.fsInfo);
    if (what & fsChange::delimiter) record.delimiter = static_cast<std::uint8_t>(verb.dirDelimiter);
    if (what & fsChange::occupancy) record.occupancy = verb.occupancy;
    if (what & fsChange::capacity) record.capacity = verb.capacity;

    Seconds when = now_;
    // One body serves three verbs. Where a verb has no such member, the requires expression is
    // false and the block is not instantiated for it.
    if constexpr (requires { verb.dateTimeStamp; }) {
        if (const Seconds given = secondsOf(verb.dateTimeStamp)) when = given;
        if (what & fsChange::maxPathLength) record.maxPathLength = verb.maxPathLength;
        if (what & fsChange::objectCount) record.objectCount = verb.objectCount;
    }
    if (what & fsChange::backupStarted) record.backStart = when;
    if (what & fsChange::backupComplete) record.backComplete = when;
    if (what & (fsChange::imageDate | fsChange::imageDateToo)) record.imageDate = when;
    if (what & fsChange::backupStored) record.lastBackup = when;
    if (what & fsChange::archiveStored) record.lastArchive = when;
    if (what & fsChange::migrationStored) record.lastMigration = when;
    if constexpr (requires { verb.entityName; }) {
        // One bit covers all four fields, and here empty ones do overwrite.
        if (what & fsChange::entity) {
            record.entityName = copied(verb.entityName.wire());
            record.entityType = copied(verb.entityType.wire());
            record.parentName = copied(verb.parentName.wire());
            record.entityInfo = verb.entityInfoBitMap;
        }
        if (what & fsChange::protectSize) record.protectSize = verb.protectSize;
        if (what & fsChange::macAddress) record.macAddress = copied(verb.macAddress.wire());
    }
    const Rc rc = catalogue_.saveFileSpace(record);
    if (rc.ok()) *known = std::move(record);
    return rc.ok() ? 0 : rc == rc::alreadyExists ? abortReason::fileSpaceExists : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::FSUpd& verb) {
    return update(verb);
}
std::uint16_t ChangeVerbs::apply(const verb::FSUpdEx& verb) {
    return update(verb);
}
std::uint16_t ChangeVerbs::apply(const verb::FSUpdEnhanced& verb) {
    return update(verb);
}

// --- Passwords ---

// Only a session that was let in to register gets this far without a node.
std::uint16_t ChangeVerbs::apply(const verb::OpenReg& verb) {
    const ClientFacts& client = context_.session.client;
    if (!context_.settings.openRegistration || client.sessionType != sessionType::openRegistration)
        return abortReason::notServed;
    const Secret password = passwordFromClient(verb.verifier.wire(), CS_ASCII);
    if (password.empty() || password.size() > 64) return abortReason::passwordRefused;
    StoredNode node;
    node.name = toUtf8(client.node);
    if (const Rc rc = catalogue_.findNode(node.name, node); rc != rc::notFound)
        return rc.ok() ? abortReason::duplicateObject : abortReason::of(rc);
    Secret keys;
    Rc rc = makeNodeKeys(password, keys);
    // The node gets keys made from the password, sealed by the vault, and not the password itself.
    // Each further step that can fail runs only if those before it went well.
    if (rc.ok()) rc = context_.store.vault.seal(keys, node.keys);
    node.contact = toUtf8(verb.contact.text(TextRules()));
    node.platform = toUtf8(client.platform);
    node.registered = node.keysSet = now_;
    if (rc.ok()) rc = catalogue_.saveNode(node);
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t ChangeVerbs::apply(const verb::VerUpd& verb) {
    const ServerSession& session = context_.session;
    // Gets the password out of a verifier. Without a session key its bytes are taken as the text;
    // false means that they could not be decrypted.
    const auto clear = [&](const SecretBytes& verifier, Secret& password) {
        Secret text = verifier.secret();
        if (!session.key.empty() &&
            sessionCipher(CipherMode::decrypt, session.cipherType, session.key, verifier.bytes, text)
                .failed())
            return false;
        password = passwordFromClient(text.revealBytes(), CS_ASCII);
        return true;
    };
    StoredNode node;
    if (const Rc rc = catalogue_.findNode(context_.agent, node); rc.failed()) return abortReason::of(rc);
    Secret before, after, known, keys;
    if (!verb.oldVerifier.bytes.empty()) {
        if (!clear(verb.oldVerifier, before)) return abortReason::passwordRefused;
        // The node's record holds keys and no password, so the old password is checked by making
        // keys from it again and comparing them with the unsealed ones. This needs makeNodeKeys to
        // give the same keys for the same password.
        if (makeNodeKeys(before, keys).failed() || context_.store.vault.unseal(node.keys, known).failed() ||
            !(keys == known))
            return abortReason::passwordRefused;
    }
    if (!clear(verb.newVerifier, after) || after.empty() || after.size() > 64)
        return abortReason::passwordRefused;
    Rc rc = makeNodeKeys(after, keys);
    if (rc.ok()) rc = context_.store.vault.seal(keys, node.keys);
    node.keysSet = now_;
    if (rc.ok()) rc = catalogue_.saveNode(node);
    return rc.ok() ? 0 : abortReason::of(rc);
}

}  // namespace zar
