// Backup sets: what a node had at one moment, in the verbs that stand on the volumes of a set. The
// client writes them there as they come. It asks for the file spaces, then for directories and
// files; the set's end comes with its last question.
#include <algorithm>
#include <vector>

#include "base/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "storage/catalogue/long_texts.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/restore_questions.h"
#include "storage/verbs/retrieval.h"
#include "storage/verbs/set_keeping.h"
#include "storage/verbs/verb_families.h"
#include "verbs/object_sets.h"
#include "wire/all_verbs.h"
#include "wire/name_pattern.h"

namespace zar {
namespace {

class SetStream {
public:
    SetStream(ClientSession& session, ObjectCatalogue& catalogue, const verb::ObjectNoQueryRestore& request,
              std::uint32_t days = 0)
        : session_(session),
          catalogue_(catalogue),
          request_(request),
          days_(days),
          moment_(secondsOf(request.pitDate)) {}

    // A failure is one of the connection.
    Rc run(std::uint16_t& reason) {
        std::vector<StoredFileSpace> all;
        if (const Rc rc = catalogue_.listFileSpaces(session_.node, all); rc.failed()) {
            reason = abortReason::of(rc);
            return {};
        }
        if (const Rc rc = beginOrGoOn(); rc.failed()) {
            reason = abortReason::of(rc);
            return {};
        }
        if (const Rc rc = sendHeader(); rc.failed()) return rc;
        const NamePattern wanted(request_.fsName.wire());
        for (const StoredFileSpace& fileSpace : all) {
            if (!wanted.matches(fileSpace.name)) continue;
            const Rc rc = request_.objType == ObjType::filespace ? sendEntry(fileSpace)
                                                                 : sendObjectsOf(fileSpace, reason);
            if (rc.failed() || reason != 0) return rc;
        }
        return request_.lastRequested != 0 ? sendEnd() : rc::success;
    }

private:
    // The first question gets a date, by which the others name the moment that it was.
    Rc beginOrGoOn() {
        if (moment_ != 0) return {};
        moment_ = secondsNow();
        session_.setBegan.name = moment_;
        return RestoreMoments::next(catalogue_.sql(), session_.setBegan);
    }

    Rc sendHeader() {
        verb::ObjectSetInsNorm header;
        header.version = 1;  // one set on the volumes: any machine may read it
        header.nodeName = std::u16string_view(session_.nodeName);
        header.platform = std::u16string_view(session_.signedOnAs.client.platform);
        header.objectSetName.setWire(request_.objectSetName.wire());
        header.objectSetType = static_cast<std::uint8_t>(ObjType::backupSet);
        header.retention = days_;
        if (days_ != 0) header.objId = session_.setBegan.firstLater;  // what the date is worth
        header.generationDate = verbDate(moment_);
        header.serverName = std::u16string_view(session_.settings->serverName);
        header.protocol = 7;
        return send(session_.line, header);
    }

    verb::ObjectInsNorm entryOf(const StoredFileSpace& fileSpace) const {
        verb::ObjectInsNorm entry;
        entry.version = 2;
        entry.nodeName = std::u16string_view(session_.nodeName);
        entry.fsName.setWire(fileSpace.name);
        entry.fsType.setWire(fileSpace.type);
        entry.dirDelim = static_cast<char>(fileSpace.delimiter);
        entry.codepage = fileSpace.codePage;
        return entry;
    }

    Rc sendEntry(const StoredFileSpace& fileSpace) {
        verb::ObjectInsNorm entry = entryOf(fileSpace);
        entry.objType = ObjType::filespace;
        entry.objInfo = fileSpace.info;
        return send(session_.line, entry);
    }

    Rc sendObjectsOf(const StoredFileSpace& fileSpace, std::uint16_t& reason) {
        verb::NoQueryRestoreEnh question;
        question.fsID = fileSpace.id;
        question.objType = request_.objType;
        question.owner.setWire(request_.owner.wire());
        const bool isKnown = moment_ == session_.setBegan.name;
        if (!isKnown) question.pitRestDate = verbDate(moment_);
        question.includeTopDir = request_.includeTopDir;
        question.qualifier.hl.setWire(request_.hl.wire());
        question.qualifier.ll.setWire(request_.ll.wire());
        RestoreQuestions questions(question);
        if (isKnown) questions.askAsOf(session_.setBegan);
        for (const ObjectFilter& filter : questions.all()) {
            ObjectQuery query(catalogue_, filter);
            std::vector<StoredVersion> versions;
            while (!(versions = query.nextPage()).empty()) {
                const Rc rc = sendVersions(fileSpace, versions, reason);
                if (rc.failed() || reason != 0) return rc;
            }
            if (query.result().failed()) {
                reason = abortReason::of(query.result());
                return {};
            }
        }
        return {};
    }

    // An object that is stored as a difference follows the version that it is a difference to.
    struct Item {
        const StoredVersion* version = nullptr;
        std::uint64_t base = 0;
        bool isBase = false;
    };

    Rc sendVersions(const StoredFileSpace& fileSpace, std::vector<StoredVersion>& versions,
                    std::uint16_t& reason) {
        if (versions.front().name.type != ObjType::directory)
            std::ranges::sort(versions, {}, [](const StoredVersion& version) {
                return std::pair(version.stream.container, version.stream.start);
            });
        std::vector<Item> items;
        std::vector<std::uint64_t> ids;
        for (const StoredVersion& version : versions) {
            std::uint64_t base = 0;
            if (version.name.type == ObjType::delta) {
                const Rc rc = findBase(catalogue_, version.id, base);
                if (rc.failed() || base == 0) {
                    reason = rc.failed() ? abortReason::of(rc) : abortReason::noSuchObject;
                    return {};
                }
                items.push_back({&version, base, true});
                ids.push_back(base);
            }
            items.push_back({&version, base});
            ids.push_back(version.id);
        }
        std::size_t sent = 0;
        const Rc rc = sendObjects(
            session_, ids,
            [&](std::size_t place, const Secret& key, bool&) {
                ++sent;
                return announce(fileSpace, items[place], key);
            },
            reason);
        // A set without what was removed meanwhile would not be whole.
        if (rc.ok() && reason == 0 && sent != ids.size()) reason = abortReason::noSuchObject;
        return rc;
    }

    Rc announce(const StoredFileSpace& fileSpace, const Item& item, const Secret& key) {
        const StoredVersion& version = *item.version;
        verb::ObjectInsNorm object = entryOf(fileSpace);
        object.objType = item.isBase ? ObjType::file : version.name.type;
        setTexts(object, version);
        object.sizeEstimate = restoredSize(version);
        object.insertDate = verbDate(version.inserted);
        object.objId = item.isBase ? item.base : version.id;
        object.objState = item.isBase ? ObjState::inactive : ObjState::active;
        object.groupType = item.base != 0 ? groupType::delta : groupType::none;
        object.groupObjId = item.base;
        object.isGroupLeader = item.isBase;
        object.clientEncrKey = key;
        return send(session_.line, object);
    }

    Rc sendEnd() {
        if (const Rc rc = send(session_.line, verb::ObjectSetTOCIndex()); rc.failed()) return rc;
        verb::ObjectSetMTOC set;
        set.version = 1;
        set.nodeName = std::u16string_view(session_.nodeName);
        set.objectSetName.setWire(request_.objectSetName.wire());
        set.objectSetType = static_cast<std::uint8_t>(ObjType::backupSet);
        set.generationDate = verbDate(moment_);
        if (const Rc rc = send(session_.line, set); rc.failed()) return rc;
        return send(session_.line, verb::ObjectSetMTOCIndex());
    }

    ClientSession& session_;
    ObjectCatalogue& catalogue_;
    const verb::ObjectNoQueryRestore& request_;
    const std::uint32_t days_;
    Seconds moment_;
};

// Administrators ask for any node, and are it until they have their answer.
class AskedNode {
public:
    explicit AskedNode(ClientSession& session)
        : session_(session), node_(session.node), name_(session.nodeName) {}
    ~AskedNode() {
        session_.node = node_;
        session_.nodeName = name_;
    }
    AskedNode(const AskedNode&) = delete;
    AskedNode& operator=(const AskedNode&) = delete;

    Rc find(ObjectCatalogue& catalogue, const TextValue& name) {
        if (!session_.signedOnAs.client.administrator)
            return session_.asker().isOwnNode(name) ? rc::success : rc::notFound;
        if (!session_.mayAdminister()) return rc::accessDenied;
        std::u16string asked;
        if (const Rc rc = cuExtractVchar(VF_NODE, name.wire(), asked, session_.line.textRules()); rc.failed())
            return rc;
        StoredNode found;
        const Rc rc = catalogue.findNode(toUtf8(asked), found);
        session_.node = found.id;
        session_.nodeName = toUtf16(found.name);
        return rc;
    }

private:
    ClientSession& session_;
    const std::int64_t node_;
    const std::u16string name_;
};

Rc makeSet(ClientSession& session, const ReceivedVerb& verb) {
    verb::ObjectNoQueryRestore request;
    if (const Rc rc = verb.read(request); rc.failed()) return rc;
    if (request.objectSetType == backupSetType) return answerFromKeptSet(session, verb);
    std::uint16_t reason = 0;
    CataloguePool::Lease catalogue;
    AskedNode node(session);
    if (const Rc rc = session.store.catalogues.borrow(catalogue); rc.failed())
        reason = abortReason::of(rc);
    else if (node.find(*catalogue, request.node).failed())
        reason = abortReason::noMatch;
    else if (const Rc sent = SetStream(session, *catalogue, request).run(reason); sent.failed())
        return sent;
    if (const Rc rc = session.endQuestion(reason); rc.failed()) return rc;
    ReceivedVerb heard;
    if (const Rc rc = session.receive(heard); rc.failed()) return rc;
    if (!heard.is<verb::EndTxnResp>()) return refuseVerb(session.line, heard, verb::EndTxnResp::code);
    verb::EndObjectNoQueryRestore end;
    end.abortReasonCode = static_cast<std::uint8_t>(reason);
    return sendNow(session.line, end);
}

constexpr AnswerRow answers[] = {
    {verb::ObjectNoQueryRestore::code, When::always, makeSet},
};

}  // namespace

Rc sendSet(ClientSession& session, ObjectCatalogue& catalogue, const verb::ObjectNoQueryRestore& request,
           std::uint32_t days, std::uint16_t& reason) {
    return SetStream(session, catalogue, request, days).run(reason);
}

extern const VerbFamily setVerbs{answers};

}  // namespace zar
