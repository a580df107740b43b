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

// Only a session that was let in to register gets this far without a node.
std::uint16_t openReg(ChangeRun& run, const verb::OpenReg& verb) {
    const ClientFacts& client = run.context.session.client;
    if (!run.context.settings.openRegistration || client.sessionType != sessionType::openRegistration)
        return abortReason::notServed;
    const Secret password = passwordFromClient(verb.verifier.wire(), CS_ASCII);
    if (password.empty() || password.size() > 64) return abortReason::passwordRefused;
    StoredNode node;
    node.name = toUtf8(client.node);
    if (const Rc rc = run.catalogue.findNode(node.name, node); rc != rc::notFound)
        return rc.ok() ? abortReason::duplicateObject : abortReason::of(rc);
    Secret keys;
    Rc rc = makeNodeKeys(password, keys);
    if (rc.ok()) rc = run.context.store.vault.seal(keys, node.keys);
    node.contact = toUtf8(verb.contact.text(TextRules()));
    node.platform = toUtf8(client.platform);
    node.registered = node.keysSet = run.now;
    if (rc.ok()) rc = run.catalogue.saveNode(node);
    run.objects.description.rows(Told::nodes, node.id);
    return rc.ok() ? 0 : abortReason::of(rc);
}

std::uint16_t verUpd(ChangeRun& run, const verb::VerUpd& verb) {
    const ServerSession& session = run.context.session;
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
    if (const Rc rc = run.catalogue.findNode(run.context.agent, node); rc.failed())
        return abortReason::of(rc);
    Secret before, after, known, keys;
    if (!verb.oldVerifier.bytes.empty()) {
        if (!clear(verb.oldVerifier, before)) return abortReason::passwordRefused;
        const KeyVault& vault = run.context.store.vault;
        if (vault.unseal(node.keys, known).failed() || !isPasswordOf(vault, node.name, known, before))
            return abortReason::passwordRefused;
    }
    if (!clear(verb.newVerifier, after) || after.empty() || after.size() > 64)
        return abortReason::passwordRefused;
    Rc rc = makeNodeKeys(after, keys);
    if (rc.ok()) rc = run.context.store.vault.seal(keys, node.keys);
    node.keysSet = run.now;
    if (rc.ok()) rc = run.catalogue.saveNode(node);
    run.objects.description.rows(Told::nodes, node.id);
    return rc.ok() ? 0 : abortReason::of(rc);
}

constexpr ChangeRow changes[] = {
    {verb::OpenReg::code, Data::none, changeBy<openReg>, When::registering},
    {verb::VerUpd::code, Data::none, changeBy<verUpd>},
};

}  // namespace

extern const VerbFamily nodeVerbs{.changes = changes};

}  // namespace zar
