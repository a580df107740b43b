#include "verbs/object_keys.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "reduction/key_ring.h"
#include "session/session.h"
#include "session/sign_on/authentication.h"
#include "verbs/codes.h"

namespace zar {

static constexpr std::array<std::uint8_t, 4> marks{0xA5, 0xA5, 0xA5, 0xA5};

Rc cuPutObjectKey(SessionObject& session, const Secret& password, Secret& field) {
    std::array<std::uint8_t, marks.size() + longestKeyText> text;
    const auto bytes = password.revealBytes();
    if (bytes.size() > longestKeyText) return rc::invalidParameter;
    std::ranges::copy(marks, text.begin());
    std::ranges::copy(bytes, text.begin() + marks.size());
    const Rc rc = sessEncryptField(session, ByteView(text).first(marks.size() + bytes.size()), field);
    wipe(text.data(), text.size());
    return rc;
}

Rc cuTakeObjectKey(const SessionObject& session, ByteView field, Secret& password) {
    Secret text;
    if (const Rc rc = sessDecryptField(session, field, text); rc.failed()) {
        ZAR_TRACE(TR_ENCRYPT, "Decrypt err %d\n", rc);
        return rc;
    }
    const ByteView bytes = text.revealBytes();
    if (bytes.size() > marks.size() + longestKeyText || bytes.size() <= marks.size() ||
        !std::ranges::equal(bytes.first(marks.size()), marks)) {
        ZAR_TRACE(TR_ENCRYPT, "No encryption key in a field of %d bytes\n", bytes.size());
        return rc::encryptionKeyWrong;
    }
    password = Secret(bytes.subspan(marks.size()));
    return {};
}

}  // namespace zar
