#include "session/sign_on/credentials.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "session/codes.h"
#include "session/session_check.h"
#include "session/sign_on/authentication.h"
#include "session/test_peer.h"

namespace zar {
namespace {

TEST(Credentials, comeBackWhole) {
    TestProcess process;
    TestPeer peer;
    const std::shared_ptr<SessionObject> session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    CredentialObject ring(*session);
    const std::string longest(64, 'p');
    const auto put = [&](std::string_view user, std::string_view password, std::u16string_view name,
                         CredentialObject::Kind kind) {
        Secret first, second;
        EXPECT_EQ(sessEncryptField(*session, Secret(user).revealBytes(), first), Rc());
        EXPECT_EQ(sessEncryptField(*session, Secret(password).revealBytes(), second), Rc());
        return ring.putKeyOnRing(first.revealBytes(), second.revealBytes(), name, kind);
    };
    using enum CredentialObject::Kind;
    ASSERT_EQ(put("centre", "a", u"one", dataCenter), Rc());
    ASSERT_EQ(put("guest", longest, u"one", guest), Rc());
    ASSERT_EQ(put("second", "c", u"one", guest), Rc());
    EXPECT_EQ(put("u", std::string(97, 'p'), u"one", guest), rc::unexpected);
    EXPECT_EQ(put("u", "p", std::u16string(65, u'n'), guest), rc::unexpected);
    EXPECT_EQ(ring.count(), 3u);

    CredentialObject::Credential found;
    ASSERT_EQ(ring.getPassword(u"one", u"", found), Rc());
    EXPECT_EQ(found.userId.reveal(), "guest");
    EXPECT_EQ(found.password.reveal(), longest);
    ASSERT_EQ(ring.getPassword(u"other", u"one", found), Rc());
    EXPECT_EQ(found.userId.reveal(), "centre");
    ASSERT_EQ(ring.decryptCredential(3, found), Rc());
    EXPECT_EQ(found.password.reveal(), "c");
    EXPECT_EQ(ring.getPassword(u"two", u"", found), rc::refused);
    EXPECT_EQ(ring.decryptCredential(0, found), rc::refused);
    EXPECT_EQ(ring.decryptCredential(4, found), rc::refused);
}

}  // namespace
}  // namespace zar
