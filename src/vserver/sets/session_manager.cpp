// Backup sets in place of a server: a client's questions and restores are answered from the volumes
// that it names.
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "session/codes.h"
#include "system/codes.h"
#include "verbs/codes.h"
#include "vserver/codes.h"
#include "vserver/object_set_codec.h"
#include "vserver/sets/volume_session.h"
#include "vserver/sign_on_codec.h"
#include "vserver/virtual_server.h"
#include "wire/all_verbs.h"
#include "wire/codes.h"
#include "wire/name_pattern.h"

namespace zar {
namespace {

std::uint8_t vsRcToReason(Rc rc) {
    constexpr Rc known[] = {rc::success, Rc(abortReason::noMatch), rc::notInSet, rc::crcMismatch,
                            rc::noBackupSet};
    constexpr Rc ofVolumes[] = {rc::invalidParameter, rc::notOpened, rc::setNotOpened,
                                rc::unmappedError,    rc::noTape,    rc::volumeFileFailed,
                                rc::volumeUnreadable, rc::wrongLabel};
    if (std::ranges::find(known, rc) != std::end(known)) return static_cast<std::uint8_t>(rc.number());
    if (std::ranges::find(ofVolumes, rc) != std::end(ofVolumes)) return abortReason::volumeFailed;
    return rc == rc::abortedByUser ? abortReason::byClient : abortReason::system;
}

// An older version that the object behind it is a difference to.
bool isBase(const verb::ObjectInsNorm& object) {
    return object.isGroupLeader != 0 && object.groupType == groupType::delta;
}

constexpr std::uint8_t severalSets = 2;  // the version from which a volume can hold them

// Who asks without Unicode can't read such a name.
bool canRead(Unicode asked, const verb::ObjectSetInsNorm& set, const verb::ObjectInsNorm& entry) {
    return asked == Unicode::yes || set.version < severalSets || entry.codepage != unicodeCodePage;
}

// How its disks were laid out is no file of the machine: it comes to who names it.
bool isOfDisks(ByteView hl) {
    constexpr std::string_view folder = "\\velk.sys\\ASR\\";
    return hl.size() >= folder.size() && std::ranges::equal(hl.first(folder.size()), folder);
}

// What a restore asks for.
class WantedObjects {
public:
    explicit WantedObjects(const Parsed<verb::ObjectNoQueryRestore>& request)
        : unicode_(request.rules.unicode),
          type_(request->objType),
          fsName_(request->fsName.wire()),
          ofDisks_(isOfDisks(request->hl.wire())),
          hl_(request->hl.wire()),
          ll_(request->ll.wire()),
          path_(request->includeTopDir != 0 ? request.text(request->hl) : std::u16string()),
          names_(request.text(request->ll)) {}

    bool operator()(const verb::ObjectSetInsNorm& set, const verb::ObjectInsNorm& object) const {
        if (!canRead(set, object)) return false;
        const ObjType type = object.objType == ObjType::delta ? ObjType::file : object.objType;
        // Images of volumes come only to who asks for them.
        if (type_ == ObjType::filesAndDirs ? type == ObjType::image : type_ != type) return false;
        if (!fsName_.matches(object.fsName.wire()) || (!ofDisks_ && isOfDisks(object.hl.wire())))
            return false;
        return hl_.matches(object.hl.wire()) && ll_.matches(object.ll.wire());
    }
    bool canRead(const verb::ObjectSetInsNorm& set, const verb::ObjectInsNorm& entry) const {
        return zar::canRead(unicode_, set, entry);
    }
    // The directory itself and those above it.
    bool isAbove(const verb::ObjectInsNorm& object) const { return !restBelow(object).empty(); }
    // The directory of which everything is asked for. It may be empty.
    bool isWhole(const verb::ObjectInsNorm& object) const {
        const std::u16string all{static_cast<char16_t>(object.dirDelim), u'*'};
        return names_ == u"*" && restBelow(object) == all;
    }

private:
    // Of the path that is asked for, behind this directory: from its delimiter on.
    std::u16string_view restBelow(const verb::ObjectInsNorm& object) const {
        if (path_.empty() || object.objType != ObjType::directory || !fsName_.matches(object.fsName.wire()))
            return {};
        const TextRules rules = TextRules().with(Unicode::byMarker);
        const std::u16string name = object.hl.text(rules) + object.ll.text(rules);
        const bool isBelow = path_.size() > name.size() && path_.starts_with(name) &&
                             path_[name.size()] == static_cast<char16_t>(object.dirDelim);
        return isBelow ? std::u16string_view(path_).substr(name.size()) : std::u16string_view();
    }

    Unicode unicode_;
    ObjType type_;
    NamePattern fsName_;
    bool ofDisks_;
    NamePattern hl_, ll_;
    std::u16string path_, names_;
};

// Behind the last object. One damaged verb of these takes only itself.
bool endsObjects(const ReceivedVerb& verb) {
    return verb.is<verb::ObjectSetTOC>() || verb.is<verb::ObjectSetTOCIndex>() ||
           verb.is<verb::ObjectSetMTOC>() || verb.is<verb::ObjectSetMTOCIndex>();
}

// How many entries of a set can't be read. Those of older sets have no numbers.
class MissingEntries {
public:
    void some() { since_ = 1; }  // behind the last one that was passed
    void passed(std::uint64_t number) {
        count_ += number > last_ ? number - last_ - 1 : since_;
        last_ = number;
        since_ = 0;
    }
    std::uint64_t count() const { return count_ + since_; }

private:
    std::uint64_t last_ = 0, count_ = 0, since_ = 0;
};

class ObjectSets {
public:
    explicit ObjectSets(QzcVirtualServerSession& client) : client_(client), volumes_(client) {}

    Rc run() {
        if (const Rc rc = signOn(); rc.failed()) return rc;
        ReceivedVerb verb;
        while (true) {
            if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
            if (verb.is<verb::SignOff>() || verb.is<verb::SignOffEnhanced>()) return {};
            if (const Rc rc = answer(verb); rc.failed()) return rc;
        }
    }

    Rc answer(const ReceivedVerb& verb) {
        switch (verb.code()) {
            case verb::Ping::code:
                return flushed(vscuSendPingResp(client_));
            case verb::BeginTxn::code:
                inTransaction_ = true;
                return {};
            case verb::ObjectSetQuery::code:
                return endTransaction(tellSet(nodeIn<verb::ObjectSetQuery>(verb)));
            case verb::FSObjectSetQry::code:
                return endTransaction(tellFileSpaces(verb));
            case verb::ObjectDescQry::code:
                return endTransaction(tellDescription(nodeIn<verb::ObjectDescQry>(verb)));
            case verb::ObjectSetContentsQuery::code:
                return endTransaction(tellContents(nodeIn<verb::ObjectSetContentsQuery>(verb)));
            case verb::ObjectNoQueryRestore::code:
                return restore(verb);
            default:
                return inTransaction_ ? endTransaction({}) : rc::unexpected;
        }
    }

private:
    Rc signOn() {
        ReceivedVerb verb;
        Parsed<verb::Identify> identify;
        Parsed<verb::SignOn> signOn;
        Parsed<verb::SignOnEnhanced> enhanced;
        do {
            if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
        } while (verb.is<verb::Ping>() && vscuSendPingResp(client_).ok());
        if (const Rc rc = vscuGetIdentifyRequest(client_, verb, identify); rc.failed()) return rc;
        if (const Rc rc = vscuSendIdentifyResp(client_); rc.failed()) return rc;

        if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
        if (const Rc rc = vscuGetSignOn(client_, verb, signOn); rc.failed()) return rc;
        client_.signedOn.client.node = signOn.text(signOn->id);
        client_.line().largeVerbs = signOn->funcMap.has(ClientFunction::extendedData);
        if (const Rc rc = client_.receiveVerb(verb); rc.failed()) return rc;
        if (const Rc rc = vscuGetSignOnEnhanced(client_, verb, enhanced); rc.failed()) return rc;
        client_.signedOn.client.userId = enhanced.text(enhanced->userid);

        // Who can read the volumes can read it all: nobody has to prove who he is.
        if (const Rc rc = vsuSendSignOnEnhancedResp(client_, signOnResult::accepted); rc.failed()) return rc;
        if (const Rc rc = vsuSendSignOnResp(client_, 0, signOnResult::accepted); rc.failed()) return rc;
        return flushed(vscuSendAuthResultEx(client_, {}, {}, authVerdict::accepted, authVerdict::accepted));
    }

    Rc flushed(Rc rc) { return rc.ok() ? client_.flushVerbs() : rc; }
    Rc endTransaction(Rc result) {
        inTransaction_ = false;
        if (isCommFailure(result)) return result;
        return flushed(vscuSendEndTxnResp(client_, vsRcToReason(result)));
    }

    // Whose set a question is about: a volume can hold those of several.
    template <class Verb>
    std::u16string nodeIn(const ReceivedVerb& verb) const {
        Verb question;
        std::u16string node;
        if (verb.read(question).ok()) node = question.node.text(client_.textRules());
        return node.empty() ? client_.signedOn.client.node : node;
    }

    // The header of the set, from which the volume is read on.
    Rc locateObjectSet(ReceivedVerb& verb, verb::ObjectSetInsNorm& header, std::u16string_view node,
                       std::uint8_t dataType = 0) {
        constexpr std::uint8_t anyData = 255;
        if (const Rc rc = volumes_.goToStart(); rc.failed()) return rc;
        bool isFirst = true;
        std::u16string others;
        while (true) {
            const Rc rc = volumes_.readVerb(verb);
            if (isFirst && (rc == rc::outOfSequence || (rc.ok() && !verb.is<verb::ObjectSetInsNorm>())))
                return rc::noBackupSet;
            if (rc.failed()) return rc;
            isFirst = false;
            if (verb.is<verb::ObjectSetMTOC>() || verb.is<verb::ObjectSetMTOCIndex>()) {
                if (!std::exchange(toldOthers_, true)) nlPrintf(26450, node, others);
                return rc::notInSet;
            }
            if (!verb.is<verb::ObjectSetInsNorm>()) continue;
            if (vscuGetObjectSetInsNorm(verb.view(), header).failed()) return rc::noBackupSet;
            const TextRules rules = client_.textRules().with(Unicode::byMarker);
            const std::u16string whose = header.nodeName.text(rules);
            const bool isIts = whose == node && (dataType == anyData || header.dataType == dataType);
            if (header.version < severalSets || isIts) return {};
            others += (others.empty() ? u"" : u", ") + whose;
        }
    }

    Rc tellSet(std::u16string_view node) {
        ReceivedVerb stored;
        verb::ObjectSetInsNorm header;
        if (const Rc rc = locateObjectSet(stored, header, node); rc.failed()) return rc;
        return client_.sendVerb(stored.take());
    }

    Rc tellDescription(std::u16string_view node) {
        ReceivedVerb stored;
        verb::ObjectSetInsNorm header;
        if (const Rc rc = locateObjectSet(stored, header, node); rc.failed()) return rc;
        verb::ObjectDescQryResp answer;
        answer.descr.setWire(header.descr.wire());
        return send(client_, answer);
    }

    Rc tellFileSpaces(const ReceivedVerb& verb) {
        Parsed<verb::FSObjectSetQry> question;
        if (const Rc rc = vscuGetObjectSetFsQueryRequest(client_, verb, question); rc.failed()) return rc;
        const NamePattern wanted(question->fsName.wire());
        ReceivedVerb stored;
        verb::ObjectSetInsNorm header;
        const Rc located =
            locateObjectSet(stored, header, nodeIn<verb::FSObjectSetQry>(verb), question->dataType);
        if (located.failed()) return located;
        // The first answer names none: the set is there, and its file spaces follow.
        if (const Rc rc = vscuSendObjectSetFsQueryResp(client_, {}); rc.failed()) return rc;
        std::vector<std::vector<std::uint8_t>> names;
        std::uint32_t told = 0;
        bool areWhole = true;
        while (true) {
            if (const Rc rc = volumes_.readEntry(stored); rc.failed()) return rc;
            areWhole &= !volumes_.hasGap() && !volumes_.isDamaged();
            verb::ObjectInsNorm entry;
            const bool isEntry = !volumes_.isDamaged() && stored.read(entry).ok();
            // They stand at the beginning. Where one of them can't be read, its objects name it.
            if (endsObjects(stored) || (areWhole && (!isEntry || entry.objType != ObjType::filespace)))
                return told == 0 ? Rc(abortReason::noMatch) : rc::success;
            if (!isEntry || !canRead(question.rules.unicode, header, entry)) continue;
            const ByteView name = entry.fsName.wire();
            if (std::ranges::any_of(names, [&](const auto& one) { return std::ranges::equal(one, name); }))
                continue;
            names.emplace_back(name.begin(), name.end());
            if (!wanted.matches(name)) continue;
            verb::FSQryRespEnhanced2 answer;
            answer.fsName.setWire(name);
            // A set has none: a client finds them again by its place.
            answer.fsID = static_cast<std::uint32_t>(names.size());
            answer.fsType.setWire(entry.fsType.wire());
            if (entry.objType == ObjType::filespace) answer.fsInfo = entry.objInfo;
            answer.dirDelimiter = entry.dirDelim;
            answer.codePage = entry.codepage;
            if (const Rc rc = vscuSendObjectSetFsQueryResp(client_, answer); rc.failed()) return rc;
            ++told;
        }
    }

    // All of them: the question's names choose nothing.
    Rc tellContents(std::u16string_view node) {
        ReceivedVerb stored;
        verb::ObjectSetInsNorm header;
        if (const Rc rc = locateObjectSet(stored, header, node); rc.failed()) return rc;
        std::vector<std::uint64_t> told;
        MissingEntries missing;
        bool areWhole = true;
        while (true) {
            if (const Rc rc = volumes_.readEntry(stored); rc.failed()) return rc;
            areWhole &= !volumes_.hasGap() && !volumes_.isDamaged();
            if (endsObjects(stored)) {
                if (volumes_.hasGap()) missing.some();
                if (areWhole) return {};
                const Rc rc = tellTable(stored, std::move(told));
                return rc.failed() ? rc : tellMissing(std::max<std::uint64_t>(missing.count(), 1), true);
            }
            verb::ObjectInsNorm object;
            if (volumes_.isDamaged() || stored.read(object).failed()) {
                missing.some();
                continue;
            }
            missing.passed(object.seqNo);
            told.push_back(object.objId);
            if (object.objType == ObjType::filespace || isBase(object)) continue;
            if (const Rc rc = client_.sendVerb(stored.take()); rc.failed()) return rc;
        }
    }

    // Of objects that can't be read any more a set with a table of contents still has the names.
    Rc tellTable(ReceivedVerb& stored, std::vector<std::uint64_t> told) {
        std::ranges::sort(told);
        while (stored.is<verb::ObjectSetTOC>()) {
            verb::ObjectSetTOC entry;
            const bool isNew = !volumes_.isDamaged() && stored.read(entry).ok() &&
                               entry.objType != ObjType::filespace &&
                               !std::ranges::binary_search(told, entry.objId);
            if (isNew)
                if (const Rc rc = client_.sendVerb(stored.take()); rc.failed()) return rc;
            if (const Rc rc = volumes_.readEntry(stored); rc.failed()) return rc;
        }
        return {};
    }

    Rc restore(const ReceivedVerb& verb) {
        Parsed<verb::ObjectNoQueryRestore> request;
        if (const Rc rc = vscuGetObjectNoQueryRestoreRequest(client_, verb, request); rc.failed()) return rc;
        const Rc result =
            sendObjects(WantedObjects(request), nodeIn<verb::ObjectNoQueryRestore>(verb), request->dataType);
        if (const Rc rc = endTransaction(result); rc.failed()) return rc;
        ReceivedVerb heard;
        if (const Rc rc = client_.receiveVerb(heard); rc.failed()) return rc;
        return flushed(vscuSendEndObjectNoQueryResp(client_, vsRcToReason(result)));
    }

    // As they stand on the volume, with their data.
    Rc sendObjects(const WantedObjects& wanted, std::u16string_view node, std::uint8_t dataType) {
        constexpr std::uint8_t newestProtocol = 7;
        ReceivedVerb stored;
        verb::ObjectSetInsNorm header;
        if (const Rc rc = locateObjectSet(stored, header, node, dataType); rc.failed()) return rc;
        const bool isNewer = header.protocol > newestProtocol;
        if (const Rc rc = client_.sendVerb(stored.take()); rc.failed()) return rc;
        if (isNewer) {
            nlPrintf(9782);
            return rc::newerSet;
        }
        bool any = false;
        bool isOpen = false;     // the object at hand has no end yet
        bool isWanted = false;   // so has one that goes to the client
        bool isSpoiled = false;  // its data
        std::uint64_t id = 0;
        MissingEntries missing;
        while (true) {
            if (const Rc rc = volumes_.readVerb(stored); rc.failed()) return rc;
            isSpoiled |= volumes_.hasGap() || volumes_.isDamaged();
            const bool begins = stored.is<verb::ObjectInsNorm>();
            if ((begins || endsObjects(stored)) && isWanted)
                if (const Rc rc = endSpoiled(id); rc.failed()) return rc;
            if (endsObjects(stored)) {
                if (volumes_.hasGap() && !isOpen) missing.some();
                return tellMissing(missing.count(), any);
            }
            if (verb::ObjectInsNorm object; begins) {
                isSpoiled = isWanted = false;
                isOpen = true;
                if (volumes_.isDamaged() || stored.read(object).failed()) {
                    missing.some();
                    continue;
                }
                missing.passed(object.seqNo);
                // Those of file spaces go ahead of the objects, and have no data.
                if (object.objType == ObjType::filespace) {
                    isOpen = false;
                    if (!wanted.canRead(header, object)) continue;
                    if (const Rc rc = client_.sendVerb(stored.take()); rc.failed()) return rc;
                    continue;
                }
                isWanted = wanted(header, object);
                any |= isWanted || wanted.isWhole(object);
                isWanted |= wanted.isAbove(object);
                id = object.objId;
            }
            const bool ends = stored.is<verb::EndObjData>();
            isOpen &= !ends;
            if (!std::exchange(isWanted, isWanted && !ends)) continue;
            // Its server could not read all of it when the set was made. The others are whole.
            verb::EndObjData end;
            isSpoiled |= ends && stored.read(end).ok() && end.abortReasonCode == abortReason::system;
            if (isSpoiled) {
                if (ends)
                    if (const Rc rc = endSpoiled(id); rc.failed()) return rc;
                continue;
            }
            const bool fits = isAllowedSize(stored.code(), stored.view().size(), client_.line().largeVerbs);
            const Rc rc = begins ? sendEntry(stored)
                          : fits ? client_.sendVerb(stored.take())
                                 : sendInPieces(stored.view().body());
            if (rc.failed()) return rc;
        }
    }

    // With the key that a server has kept for it.
    Rc sendEntry(ReceivedVerb& stored) {
        verb::ObjectInsNorm object;
        if (!client_.keptSets || stored.read(object).failed() || object.clientEncrKey.bytes.empty())
            return client_.sendVerb(stored.take());
        Secret key;
        if (const Rc rc = client_.keptSets->openKey(object.clientEncrKey.bytes, key); rc.failed()) return rc;
        object.clientEncrKey = key;
        return send(client_, object);
    }

    Rc endSpoiled(std::uint64_t id) {
        verb::EndObjData end;
        end.versId = id;
        end.abortReasonCode = abortReason::damagedData;
        return send(client_, end);
    }

    // Nobody knows any more what they were.
    Rc tellMissing(std::uint64_t count, bool foundAny) {
        if (count == 0) return foundAny ? rc::success : Rc(abortReason::noMatch);
        if (!std::exchange(toldMissing_, true))
            nlPrintf(1609, formatNarrow("%llu entries of the backup set are damaged: nobody can tell what "
                                        "they were.",
                                        count));
        return rc::crcMismatch;
    }

    // Data from a client that took larger verbs than this one does.
    Rc sendInPieces(ByteView data) {
        while (!data.empty()) {
            verb::Data piece;
            piece.data = data.first(std::min(data.size(), longestSmallVerb - shortHeader));
            if (const Rc rc = send(client_, piece); rc.failed()) return rc;
            data = data.subspan(piece.data.size());
        }
        return {};
    }

    QzcVirtualServerSession& client_;
    QzcPvrSession volumes_;
    bool inTransaction_ = false;
    bool toldOthers_ = false;
    bool toldMissing_ = false;
};

}  // namespace

Rc vsAnswerFromSet(QzcVirtualServerSession& session, const ReceivedVerb& verb) {
    return ObjectSets(session).answer(verb);
}

void vsObjectSetSessionHandler(QzcVirtualServerSession& session) {
    const Rc rc = ObjectSets(session).run();
    ZAR_TRACE(TR_SESSION, "Object set session ends, rc = %d\n", rc);
}

}  // namespace zar
