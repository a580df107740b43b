#include "storage/verbs/inserted_versions.h"

#include "session/session.h"
#include "session/sign_on/password_cipher.h"

namespace zar {

std::uint16_t keepObjectKey(ChangeRun& run, const SecretBytes& field, NewVersion& version) {
    if (field.bytes.empty()) return 0;
    const ServerSession& session = run.context.session;
    Secret key = field.secret();
    if (!session.key.empty() &&
        sessionCipher(CipherMode::decrypt, session.cipherType, session.key, field.bytes, key).failed())
        return abortReason::damagedData;
    return run.context.store.vault.seal(key, version.extras.encryptionKey).ok() ? 0 : abortReason::system;
}

}  // namespace zar
