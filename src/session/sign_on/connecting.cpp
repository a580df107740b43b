#include "session/sign_on/connecting.h"

#include "base/codes.h"
#include "base/trace/trace.h"
#include "reduction/key_ring.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/password_file.h"
#include "session/sign_on/password_utilities.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"

namespace zar {
namespace {

void afterSignOn(SessionObject& session) {
    SessionNames& names = session.attr.names;
    if (names.queryOwner().empty()) names.setQueryOwner(names.owner());
    const Options options = session.options();
    if (options->migrateEncryptKey) {
        const bool saved = options->encryptKey == EncryptKey::save && keepsPassword(session);
        migrateEncryptKey(storeNames(session), saved ? KeysSaved::yes : KeysSaved::no);
    }
}

}  // namespace

void fillStartUpFromOptions(SessionObject& session) {
    const Options options = session.options();
    SessionStartUp startUp;
    startUp.serverAddress = options->tcpServerAddress;
    startUp.port = options->tcpPort;
    startUp.nodeName = options->nodeName;
    startUp.method = options->commMethod;
    // Through a storage agent each verb passes one more thread.
    startUp.largeVerbs = options->useLargeBuffers || session.attr.mode == SessionMode::lanFree;
    startUp.language = options->languageCode;
    startUp.namedPipe = options->namedPipeName;
    session.fillStartUp(startUp);
}

Rc OpenSessComm(SessionObject& session) {
    if (session.state() == sUninit) {
        fillStartUpFromOptions(session);
        if (Rc rc = session.init(); rc.failed()) return rc;
    }
    return session.open();
}

Rc scOpenAndSignOn(SessionObject& session, LockStore wantsLock) {
    if (Rc rc = session.open(); rc.failed()) return rc;
    PasswordFileLock lock;
    if (wantsLock == LockStore::yes && testFlag(TEST_LOCKPWDFILE) && keepsPassword(session) &&
        !session.attr.noPasswordStore)
        if (Rc rc = lock.lock(); rc.failed()) return rc;
    const Rc rc = session.routines.signOn ? session.routines.signOn(session) : rc::success;
    if (rc.failed() && rc != rc::passwordExpires) return rc;
    const ServerProof proof = session.attr.sessionKeyEstablished ? ServerProof::password : ServerProof::none;
    if (const Rc kept = session.connection().keepServer(proof); kept.failed()) {
        session.breakOff();
        return kept;
    }
    afterSignOn(session);
    return rc;
}

}  // namespace zar
