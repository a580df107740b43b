#include "storage/verbs/set_keeping.h"

#include <array>
#include <memory>
#include <utility>

#include "base/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "storage/settings/settings_in_force.h"
#include "storage/settings/sound_time.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/streamed_restores.h"
#include "storage/verbs/verb_families.h"
#include "vserver/virtual_server.h"
#include "wire/all_verbs.h"
#include "wire/name_pattern.h"
#include "wire/names.h"

namespace zar {
namespace {

// What is sent over it stands in the set.
class IntoSet final : public BufferTransport {
public:
    explicit IntoSet(BackupSetFile& set) : set_(set) {}

    Rc give(BufferLease verb, std::size_t size, Urgency) override {
        const auto view = VerbView::of(ByteView(verb.room()).first(size));
        if (failed_.ok()) failed_ = view ? set_.put(*view) : Rc(rc::outOfSequence);
        return failed_.ok() ? rc::success : rc::commEnded;
    }
    Rc flush() override { return {}; }
    Rc take(BufferLease&) override { return rc::commEnded; }
    const std::shared_ptr<VerbBufferPool>& pool() const override { return pool_; }
    void abort() override {}
    Rc close() override { return {}; }

    Rc failed() const { return failed_; }

private:
    BackupSetFile& set_;
    const std::shared_ptr<VerbBufferPool> pool_ = VerbBufferPool::make();
    Rc failed_;
};

class SetsOfNode final : public KeptSets {
public:
    explicit SetsOfNode(const ClientSession& session) : session_(session) {}

    std::u16string fileOf(std::u16string_view name) const override {
        std::u16string upper(name);
        cuUpperNameW(upper);
        return keptSetFile(session_.store, session_.nodeName, upper);
    }
    Rc openKey(ByteView kept, Secret& key) const override {
        const ServerSession& session = session_.signedOnAs;
        if (const Rc rc = session_.store.vault.unseal(kept, key); rc.failed() || session.key.empty())
            return rc;
        const Secret clear = key;
        return sessionCipher(CipherMode::encrypt, session.cipherType, session.key, clear.revealBytes(), key);
    }

private:
    const ClientSession& session_;
};

Rc listSets(ClientSession& session, const verb::ObjectSetQuery& question) {
    const NamePattern wanted(question.objectSetName.wire());
    std::uint16_t reason = abortReason::noMatch;
    for (const KeptSet& set : keptSets(session.store, session.nodeName)) {
        const auto header = readVerb<verb::ObjectSetInsNorm>(*VerbView::of(set.header));
        if (!question.objectSetName.wire().empty() && !wanted.matches(header->objectSetName.wire())) continue;
        reason = 0;
        if (const Rc rc = send(session.line, *header); rc.failed()) return rc;
    }
    return session.endQuestion(reason);
}

constexpr AnswerRow answers[] = {
    answerBy<listSets>(When::always),
    {verb::FSObjectSetQry::code, When::always, answerFromKeptSet},
    {verb::ObjectSetContentsQuery::code, When::always, answerFromKeptSet},
};

}  // namespace

Rc keepSet(ObjectStore& store, SettingsInForce& settings, const StoredNode& node, const KeptSet& wanted,
           BackupSetFile& set) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    SoundTime time;
    if (const Rc rc = time.read(catalogue->sql(), secondsNow()); rc.failed()) return rc;
    set.keepKey = [&store](const Secret& key, std::vector<std::uint8_t>& kept) {
        return store.vault.seal(key, kept);
    };
    if (const Rc rc = psFileCreateDir(store.path(u"sets")); rc.failed()) return rc;
    removeOldSets(store, time);
    if (const Rc rc = set.begin(keptSetFile(store, toUtf16(node.name), wanted.name)); rc.failed()) return rc;
    auto transport = std::make_unique<IntoSet>(set);
    const IntoSet& written = *transport;
    CommObject line(CommMethod::tsMem, std::move(transport));
    line.largeVerbs = true;
    StreamedRestores none;
    ClientSession session(line, store, none, settings, {});
    session.node = session.agent = node.id;
    session.nodeName = toUtf16(node.name);
    session.signedOnAs.client.platform = toUtf16(node.platform);
    session.signedOnAs.functions = settings.current()->functions;
    constexpr ObjType types[] = {ObjType::filespace, ObjType::directory, ObjType::file};
    for (const ObjType type : types) {
        verb::ObjectNoQueryRestore asked, request;
        asked.objectSetName = std::u16string_view(wanted.name);
        asked.fsName = u"\\\\*";
        asked.hl = u"\\*";
        asked.ll = u"*";
        asked.owner = u"*";
        asked.objType = type;
        if (type != ObjType::filespace) asked.pitDate = verbDate(session.setBegan.name);
        asked.includeTopDir = type == ObjType::directory;
        asked.lastRequested = type == ObjType::file;
        std::array<std::uint8_t, 4096> room{};
        if (const Rc rc = writeVerb(asked, room, TextRules().with(Unicode::yes)); rc.failed()) return rc;
        if (const Rc rc = readVerb(*VerbView::of(room), request); rc.failed()) return rc;
        std::uint16_t reason = 0;
        const Rc sent = sendSet(session, *catalogue, request, wanted.days, reason);
        if (written.failed().failed()) return written.failed();
        if (sent.failed()) return sent;
        if (reason != 0) return Rc(reason);
    }
    return set.files() == 0 ? Rc(abortReason::noMatch) : set.commit();
}

Rc answerFromKeptSet(ClientSession& session, const ReceivedVerb& verb) {
    const SetsOfNode sets(session);
    QzcVirtualServerSession client(session.line);
    if (const Rc rc = client.sessInit(); rc.failed()) return rc;
    client.sessSetOpened();
    client.signedOn.client.node = session.nodeName;
    client.keptSets = &sets;
    const Rc rc = vsAnswerFromSet(client, verb);
    session.changes().forget();
    return rc;
}

extern const VerbFamily keptSetVerbs{answers};

}  // namespace zar
