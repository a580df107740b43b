// The way back: the stored verbs of each object between BeginObjData and
// EndObjData, in the order in which the client has asked for them.
#include <algorithm>
#include <span>
#include <vector>

#include "base/codes.h"
#include "base/text/format.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/containers/found_objects.h"
#include "storage/containers/piece_reader.h"
#include "storage/containers/stored_verbs.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/retrieval.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// Answers a list of object ids by sending, for each object, an opening verb, its stored verbs and
// an EndObjData that says how it went. send looks up a batch of ids; sendObject then opens each
// stream, begin sends the opening verb or lets the caller announce the object, and sendStream
// passes the data on, with sendPiece filling in what is stored as pieces. A failed Rc ends the
// work at once, a reason other than 0 stops the list, and damage to one object goes into its
// EndObjData while the list goes on. Catalogue, reader and pieces are shared, so objects are sent
// one after another.
class Retrieval {
public:
    explicit Retrieval(ClientSession& session, Announce announce = {})
        : session_(session), announce_(std::move(announce)) {}

    // All objects, or a reason to stop. A failure is one of the connection.
    Rc send(const ObjectIds& ids, std::uint16_t& reason) {
        // Without a catalogue the connection is still usable, so this returns success and leaves
        // the cause in reason.
        if (const Rc rc = session_.store.catalogues.borrow(catalogue_); rc.failed()) {
            reason = abortReason::of(rc);
            return {};
        }
        // They are looked up some at a time, and nothing of the catalogue is held while the
        // client takes them.
        constexpr std::size_t together = 256;
        std::vector<Place> places;
        // Steps by the size of the batch just sent: 600 ids go as 256, 256 and 88. A batch is not
        // empty, as first is below ids.size(), so the loop moves on each time.
        for (std::size_t first = 0; first < ids.size(); first += places.size()) {
            places.assign(std::min(ids.size() - first, together), {});
            pieces_.begin();
            {
                const SqlMoment moment(catalogue_->sql());
                // A failed lookup is only kept in found. It is judged when the object's turn
                // comes, so those before it are still sent.
                for (std::size_t i = 0; i < places.size(); ++i)
                    places[i].found = find(ids[first + i], places[i]);
            }
            for (std::size_t i = 0; i < places.size(); ++i) {
                at_ = first + i;
                const Rc rc = sendObject(ids[at_], std::span(places).subspan(i), reason);
                if (rc.failed() || reason != 0) return rc;
            }
        }
        return {};
    }

private:
    // firstPiece is the index of the object's first piece in pieces_ and counts only with
    // hasPieces set.
    struct Place : FoundObjects::Place {
        std::size_t firstPiece = 0;
        Rc found;
    };

    // Called again for the same object when opening or reading it fails; place then holds what the
    // catalogue says now.
    Rc find(std::uint64_t id, Place& place) {
        const Rc rc = found_.find(*catalogue_, id, place);
        if (rc.failed() || !place.has(StoredVersion::hasPieces)) return rc;
        std::vector<std::uint64_t> pieces;
        if (const Rc listed = piecesOf(catalogue_->sql(), id, pieces); listed.failed()) return listed;
        place.firstPiece = pieces_.expect(pieces);
        return {};
    }

    // What lies close behind the first one and is asked for next.
    static std::uint64_t bytesBehind(std::span<const Place> places) {
        // With the first stream at 1000 and 500 long, and the next at 1600 and 300 long, end goes
        // from 1500 to 1900 and the result is 400, gap included, provided that worthReadingOver is
        // at least 100.
        const StoredStream& first = places[0].stream;
        std::uint64_t end = first.start + first.length;
        for (const Place& next : places.subspan(1)) {
            // The window is compared with what has been gathered before next is added, so the
            // result may pass it by the last object.
            if (next.found.failed() || next.stream.container != first.container || next.stream.start < end ||
                next.stream.start > end + ContainerStore::Reader::worthReadingOver ||
                end - first.start > ContainerStore::Reader::windowSize)
                break;
            end = next.stream.start + next.stream.length;
        }
        return end - first.start - first.length;
    }

    // The first of these places; others are sent after it.
    Rc sendObject(std::uint64_t id, std::span<Place> places, std::uint16_t& reason) {
        Place& place = places[0];
        Rc found = place.found;
        bool damaged = false;  // its container is gone
        // The question is ended here and the failure returned, so that retrieve does not end it a
        // second time.
        if (found == rc::accessDenied) {
            session_.log(formatText(u"Node '%s' asked for an object of another node; its session ends.\n",
                                    session_.signedOnAs.client.node));
            (void)session_.endQuestion(abortReason::noMatch);
            return found;
        }
        if (found.ok() && place.stream.length != 0) {
            found = reader_.open(session_.store.containers, place.stream, bytesBehind(places));
            // It may have moved to another container since it was looked up.
            if (found.failed()) {
                found = find(id, place);
                // If the new lookup fails, again stays a success and found alone tells why. A
                // removed object is thus not taken for a damaged one.
                const Rc again =
                    found.ok() ? reader_.open(session_.store.containers, place.stream) : rc::success;
                damaged = again.failed();
                if (again == rc::tooManyOpen) found = again;  // that says nothing of the data
            }
        }
        const bool isGone = found == rc::notFound && announce_;  // who asked does not know it yet
        // Without announce_ one missing object stops the list. With it, the object is announced,
        // closed with noMatch, and the next one follows.
        if (found.failed() && !isGone) {
            reason = found == rc::notFound ? abortReason::noMatch : abortReason::of(found);
            return {};
        }
        // When the announcer clears wanted_, not even EndObjData follows.
        if (const Rc rc = begin(id, place.has(StoredVersion::hasExtras) && !isGone); rc.failed() || !wanted_)
            return rc;
        verb::EndObjData end;
        end.versId = id;
        if (isGone) {
            end.abortReasonCode = abortReason::noMatch;
        } else if (place.stream.length == 0) {
            end.abortReasonCode = abortReason::noData;
        } else {
            bool sound = false;
            if (!damaged)
                if (const Rc rc = sendStream(place, sound); rc.failed()) return rc;
            // The order matters: removal is ruled out first, then a refusal by pieces_. Only what
            // remains is recorded as damage, or good data would be marked as bad.
            if (!sound && find(id, place) == rc::notFound) {  // removed while it was read
                end.abortReasonCode = abortReason::noMatch;
            } else if (!sound && place.has(StoredVersion::hasPieces) && pieces_.refusal().failed()) {
                end.abortReasonCode = abortReason::system;
            } else if (!sound) {
                (void)catalogue_->noteDamage(id);
                (void)noteDamagedPieces(session_.store.containers, catalogue_->sql(), id);
                end.abortReasonCode = abortReason::damagedData;
            }
        }
        return zar::send(session_.line, end);
    }

    Rc begin(std::uint64_t id, bool hasExtras) {
        VersionExtras extras;
        // For a client that does not announce version5_3 the key stays empty, and the plain
        // opening verb is used.
        if (hasExtras && session_.announces(ServerFunction::version5_3))
            if (const Rc rc = catalogue_->extras(id, extras); rc.failed()) return rc;
        if (extras.encryptionKey.empty()) {
            if (announce_) return announce_(at_, Secret(), wanted_);
            verb::BeginObjData begin;
            begin.versId = id;
            return zar::send(session_.line, begin);
        }
        const ServerSession& session = session_.signedOnAs;
        Secret clear;
        // The stored key is sealed by the vault. Once unsealed, it is encrypted under the session
        // key if the session has one, and that form replaces the copy in key.
        Rc rc = session_.store.vault.unseal(extras.encryptionKey, clear);
        Secret key = clear;
        if (rc.ok() && !session.key.empty())
            rc =
                sessionCipher(CipherMode::encrypt, session.cipherType, session.key, clear.revealBytes(), key);
        if (rc.failed()) return rc;
        if (announce_) return announce_(at_, key, wanted_);
        verb::BeginObjDataEnhanced begin;
        begin.version = 1;
        begin.versId = id;
        begin.clientEncrKey = key;
        return zar::send(session_.line, begin);
    }

    // Verbs go out as they were stored, read straight into the buffer that is sent.
    Rc sendStream(const Place& place, bool& sound) {
        // The length in the container at first; readPacked changes it to the unpacked length.
        std::uint64_t length = place.stream.sent();
        if (place.isPacked() && !readPacked(place, length)) return {};
        StoredVerbs verbs(length, [&](std::span<std::uint8_t> room) {
            if (!place.isPacked()) return reader_.read(room);
            // length is what is left, counted from the end: with 1000 bytes unpacked and 600 left,
            // the copy starts at byte 400. The room must not be larger than what is left.
            std::copy_n(unpacked_.end() - static_cast<std::ptrdiff_t>(length), room.size(), room.begin());
            length -= room.size();
            return rc::success;
        });
        // Marks are matched to pieces by order alone: the second mark in the stream takes the
        // piece at firstPiece + 1.
        std::size_t piece = place.firstPiece;
        while (!verbs.atEnd()) {
            session_.moved();
            BufferLease buffer = session_.line.getBuffer();
            if (!buffer) return rc::commEnded;
            std::size_t size = 0;
            // Success with sound still false tells sendObject that the data failed and not the
            // line.
            if (verbs.next(buffer.room(), size).failed()) return {};  // not sound
            const auto view = VerbView::of(ByteView(buffer.room()).first(size));
            // A client that got anything else would give up the other objects, too.
            if (!view || !isStoredVerb(*view)) return {};
            if (isPieceMark(*view)) {
                // The mark is not passed on. Its buffer is given back before sendPiece sends verbs
                // of its own.
                buffer = {};
                bool isPieceSound = false;
                if (const Rc rc = sendPiece(piece++, isPieceSound); rc.failed()) return rc;
                if (!isPieceSound) return {};
                continue;
            }
            const auto end = readVerb<verb::EndDataStream>(*view);
            // An empty MD5 is filled in from the piece sent last, hence piece - 1. If no piece
            // came before, the verb goes out as it is.
            if (end && end->MD5Value.empty() && piece > place.firstPiece) {
                buffer = {};
                bool isPieceSound = false;
                if (const Rc rc = sendDigestOfPiece(*end, piece - 1, isPieceSound); rc.failed()) return rc;
                if (!isPieceSound) return {};
                continue;
            }
            // A verb too long for this session is cut into Data verbs. The buffer is moved away
            // only if the verb goes whole, since view still looks into it.
            const bool fits = isAllowedSize(view->code(), size, session_.line.largeVerbs);
            const Rc rc = fits ? session_.line.sendVerb(std::move(buffer))
                               : sendAs<verb::Data>(view->body(), longestSmallVerb);
            if (rc.failed()) return rc;
        }
        sound = reader_.sound();
        return {};
    }

    bool readPacked(const Place& place, std::uint64_t& length) {
        // The buffer is capped at mostBesideChunks, so a longer stream fails the size comparison
        // before anything is read.
        std::vector<std::uint8_t> packed(static_cast<std::size_t>(std::min(length, mostBesideChunks)));
        const bool isRead = packed.size() == length && reader_.read(packed).ok() && reader_.sound() &&
                            unpackBytes(packed, unpacked_);
        length = unpacked_.size();
        const PieceReader::Piece* const first =
            place.has(StoredVersion::hasPieces) ? pieces_.take(catalogue_->sql(), place.firstPiece) : nullptr;
        if (first) fillInSize(unpacked_, first->stored.chunk.size);
        return isRead;
    }

    Rc sendPiece(std::size_t index, bool& sound) {
        const PieceReader::Piece* const piece = pieces_.take(catalogue_->sql(), index);
        sound = piece && piece->sound;
        // While pieces_ reports a refusal, the piece is not marked as damaged, matching the choice
        // in sendObject.
        if (piece && !sound && pieces_.refusal().ok())
            (void)notePieceDamage(catalogue_->sql(), piece->stored.id, true);
        if (!sound) return {};
        verb::DistDedupChunk mark;
        if (piece->stored.chunk.type == DigestType::sha256) mark.version = verb::withSha256;
        mark.chunkLength = piece->stored.chunk.size;
        mark.SHAvalue = piece->stored.chunk.digest;
        // The bytes go out as stored, so the mark has to say whether they are compressed.
        mark.compressed = piece->stored.compressed;
        mark.sendData = 1;
        if (const Rc rc = zar::send(session_.line, mark); rc.failed()) return rc;
        const ByteView bytes = pieces_.bytesOf(*piece);
        return session_.line.largeVerbs ? sendAs<verb::ExtData>(bytes, longestVerb)
                                        : sendAs<verb::Data>(bytes, longestSmallVerb);
    }

    // That of a small file is not stored. Its piece may have come anew since, and compressed.
    Rc sendDigestOfPiece(verb::EndDataStream end, std::size_t index, bool& sound) {
        const PieceReader::Piece* const piece = pieces_.take(catalogue_->sql(), index);
        if (!piece || !piece->sound) return {};
        ByteView bytes = pieces_.bytesOf(*piece);
        // Declared outside the branch because bytes looks into it until the digest is taken, which
        // is one of the uncompressed bytes.
        std::vector<std::uint8_t> plain;
        if (piece->stored.compressed) {
            if (expandChunk(bytes, piece->stored.chunk.size, plain).failed())
                return notePieceDamage(catalogue_->sql(), piece->stored.id, true);
            bytes = plain;
        }
        Md5Value value;
        if (const Rc rc = digestOf(DigestType::md5, bytes, value); rc.failed()) return rc;
        end.MD5Value = value;
        sound = true;
        return zar::send(session_.line, end);
    }

    template <class Verb>
    Rc sendAs(ByteView content, std::size_t longest) {
        // The verb's header counts towards longest. With a limit of 1000 and a header of 4, 2500
        // bytes go as 996, 996 and 508. Empty content sends nothing.
        while (!content.empty()) {
            Verb piece;
            piece.data = content.first(std::min(content.size(), longest - verbHeaderSize(Verb::code)));
            if (const Rc rc = zar::send(session_.line, piece); rc.failed()) return rc;
            content = content.subspan(piece.data.size());
        }
        return {};
    }

    // Must stay ahead of pieces_ and found_, which are initialised from it in the order of
    // declaration.
    ClientSession& session_;
    const Announce announce_;
    std::size_t at_ = 0;  // among the ids
    bool wanted_ = true;  // the data of the object there
    CataloguePool::Lease catalogue_;
    ContainerStore::Reader reader_;
    PieceReader pieces_{session_.store.containers};
    // sendStream reads from it until the object is done, so nothing may refill it in between.
    std::vector<std::uint8_t> unpacked_;  // stream of the object at hand
    FoundObjects found_{session_.asker()};
};

// Serves both verbs, as it needs only their repository and versIdList. A failed Rc is passed on
// without ending the question.
Rc retrieve(ClientSession& session, const auto& question) {
    if (question.repository == Repository::disasterBackup) return session.endQuestion(abortReason::noMatch);
    std::uint16_t reason = 0;
    const Rc rc = Retrieval(session).send(question.versIdList, reason);
    return rc.ok() ? session.endQuestion(reason) : rc;
}

constexpr AnswerRow answers[] = {
    answerBy<retrieve<verb::ObjRtrv>>(When::inTransaction),
    answerBy<retrieve<verb::ObjRtrvEnhanced>>(When::inTransaction),
};

}  // namespace

// Leaves it to the caller to end the question with reason, except after a refused access, where
// sendObject has done so.
Rc sendObjects(ClientSession& session, const ObjectIds& ids, Announce announce, std::uint16_t& reason) {
    return Retrieval(session, std::move(announce)).send(ids, reason);
}

Rc findBase(ObjectCatalogue& catalogue, std::uint64_t delta, std::uint64_t& base) {
    std::vector<Membership> memberships;
    if (const Rc rc = catalogue.memberships(delta, memberships); rc.failed()) return rc;
    // Other kinds of group are skipped: with a peer leader 70 and a delta leader 42, base becomes
    // 42. If the memberships can't be read, base is left untouched.
    const auto found = std::ranges::find(memberships, groupType::delta, &Membership::type);
    base = found == memberships.end() ? 0 : found->leader;
    return {};
}

extern const VerbFamily retrievalVerbs{answers};

}  // namespace zar
