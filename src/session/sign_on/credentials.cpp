#include "session/sign_on/credentials.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/sign_on/authentication.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestText = 64;
constexpr std::size_t longestCipher = longestText + 16;  // the cipher fills up its last block

}  // namespace

CredentialObject::~CredentialObject() {
    ZAR_TRACE(TR_SESSION, "Cleaning up the Credential Object\n");
}

Rc CredentialObject::putKeyOnRing(ByteView userId, ByteView password, std::u16string_view name, Kind kind) {
    if (name.size() > longestText || userId.size() > longestCipher || password.size() > longestCipher)
        return rc::unexpected;
    ring_.push_back({std::u16string(name), Secret(userId), Secret(password), kind});
    ZAR_TRACE(TR_SESSION, "%s:- placed entry %d on encrypt key ring for object %s Total entry=%d.\n",
              __func__, ring_.size(), name, ring_.size());
    return {};
}

Rc CredentialObject::decryptCredential(std::size_t number, Credential& credential) const {
    if (number == 0 || number > ring_.size()) {
        ZAR_TRACE(TR_SESSION, "Exiting %s - entry is empty\n", __func__);
        return rc::refused;
    }
    const Entry& entry = ring_[number - 1];
    FirstFailure failure;
    failure.note(sessDecryptField(session_, entry.userId.revealBytes(), credential.userId));
    failure.note(sessDecryptField(session_, entry.password.revealBytes(), credential.password));
    return failure.result().ok() ? rc::success : rc::refused;
}

Rc CredentialObject::getPassword(std::u16string_view guest, std::u16string_view dataCenter,
                                 Credential& credential) const {
    const Kind kind = dataCenter.empty() ? Kind::guest : Kind::dataCenter;
    const std::u16string_view name = dataCenter.empty() ? guest : dataCenter;
    ZAR_TRACE(TR_SESSION, "%s: Entry entry for guest %s\n", __func__, guest);
    const auto found = std::find_if(ring_.begin(), ring_.end(), [&](const Entry& entry) {
        return entry.kind == kind && entry.name == name;
    });
    if (found == ring_.end()) {
        ZAR_TRACE(TR_SESSION, "Exiting %s - Unable to find an entry\n", __func__);
        return rc::refused;
    }
    return decryptCredential(static_cast<std::size_t>(found - ring_.begin()) + 1, credential);
}

}  // namespace zar
