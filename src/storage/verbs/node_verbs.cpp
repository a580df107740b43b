// Nodes register themselves and change their passwords.
#include "base/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "storage/catalogue/node_keys.h"
#include "storage/verbs/change_run.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

// What the node gives to be known by: a password, or a key of its own. An abort reason, or 0.
std::uint16_t sealKeys(const ChangeRun& run, ByteView given, StoredNode& node) {
    // The given bytes stand as the keys when the client brings its own. In the other branch they
    // are read as password text, and makeNodeKeys replaces them with keys derived from it.
    Secret keys(given);
    if (run.context.session.client.functions.has(verb::usesOwnKeys)) {
        if (!isOwnKey(keys)) return abortReason::passwordRefused;
    } else {
        const Secret password = passwordFromClient(given, CS_ASCII);
        // The limits hold for the converted text: 1 to 64 units pass, 0 and 65 are refused.
        if (password.empty() || password.size() > 64) return abortReason::passwordRefused;
        if (const Rc rc = makeNodeKeys(password, keys); rc.failed()) return abortReason::of(rc);
    }
    node.keysSet = passwordTime(node, run.now);
    return abortReason::of(run.context.store.vault.seal(keys, node.keys));
}

// Only a session that was let in to register gets this far without a node.
std::uint16_t openReg(ChangeRun& run, const verb::OpenReg& verb) {
    const ClientFacts& client = run.context.session.client;
    if (!run.context.settings.openRegistration || client.sessionType != sessionType::openRegistration)
        return abortReason::notServed;
    StoredNode node;
    node.name = toUtf8(client.node);
    // Here rc::notFound is the good outcome. Success means that the name is taken, and any other
    // failure of the catalogue is passed on as itself.
    if (const Rc rc = run.catalogue.findNode(node.name, node); rc != rc::notFound)
        return rc.ok() ? abortReason::duplicateObject : abortReason::of(rc);
    // Keys are sealed before anything is saved, so a refused password leaves no node behind.
    if (const std::uint16_t refused = sealKeys(run, verb.verifier.wire(), node)) return refused;
    node.contact = toUtf8(verb.contact.text(TextRules()));
    node.platform = toUtf8(client.platform);
    node.registered = run.now;
    const Rc rc = run.catalogue.saveNode(node);
    run.objects.description.rows(Told::nodes, node.id);
    return abortReason::of(rc);
}

std::uint16_t verUpd(ChangeRun& run, const verb::VerUpd& verb) {
    const ServerSession& session = run.context.session;
    // Gives back the verifier as it was before the session enciphered it. Without a session key
    // the bytes stay as they came; with one, the deciphered text replaces them, and false means
    // that this failed.
    const auto clear = [&](const SecretBytes& verifier, Secret& text) {
        text = verifier.secret();
        return session.key.empty() ||
               sessionCipher(CipherMode::decrypt, session.cipherType, session.key, verifier.bytes, text).ok();
    };
    StoredNode node;
    if (const Rc rc = run.catalogue.findNode(run.context.agent, node); rc.failed())
        return abortReason::of(rc);
    Secret before, after, known;
    if (!verb.oldVerifier.bytes.empty()) {
        if (!clear(verb.oldVerifier, before)) return abortReason::passwordRefused;
        const KeyVault& vault = run.context.store.vault;
        before = passwordFromClient(before.revealBytes(), CS_ASCII);
        if (vault.unseal(node.keys, known).failed() || !isPasswordOf(vault, node.name, known, before))
            return abortReason::passwordRefused;
    }
    if (!clear(verb.newVerifier, after)) return abortReason::passwordRefused;
    // The new keys go into the node just read from the catalogue, so that its other fields are
    // saved again unchanged. A refusal returns before saveNode, and the old password stays in
    // force.
    if (const std::uint16_t refused = sealKeys(run, after.revealBytes(), node)) return refused;
    if (run.context.place) run.context.place->learn(node.keysSet);  // others don't know the new one
    const Rc rc = run.catalogue.saveNode(node);
    run.objects.description.rows(Told::nodes, node.id);
    return abortReason::of(rc);
}

// The first row carries When::registering, because that verb comes from a session that has no node
// yet. The second takes the default.
constexpr ChangeRow changes[] = {
    {verb::OpenReg::code, Data::none, changeBy<openReg>, When::registering},
    {verb::VerUpd::code, Data::none, changeBy<verUpd>},
};

}  // namespace

extern const VerbFamily nodeVerbs{.changes = changes};

}  // namespace zar
