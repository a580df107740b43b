/*
 * Runs a whole backup summary against a test server and a host that merely remembers the kinds of
 * message posted to it, then checks who was told what. The server is made to want five events, and
 * the count of its log requests at the end shows how many rows reached it.
 */
#include "vm/mover/run_summary.h"

#include <gtest/gtest.h>

#include "backup/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/test_peer.h"

namespace zar {
namespace {

struct Watched final : VmBackupHost {
    Rc vmBackupPostMessage(VmMessageKind kind, const std::u16string&) override {
        told.push_back(kind);
        return {};
    }
    Rc ovfPutConfiguration(std::vector<std::uint8_t>&) override { return {}; }

    std::vector<VmMessageKind> told;
};

TEST(BackupSummary, tellsPeopleAndTheServerWhatItAskedFor) {
    TestProcess process;
    TestPrompts people;
    TestPeer peer;
    std::vector<std::uint8_t> vector(125);
    // One bit for each event, counted from 14000, the highest of a byte first. For 14172 that is
    // byte 172 / 8 = 21 and bit 14172 % 8 = 4, so 0x08. The remainder needs no subtraction because
    // 14000 divides by 8.
    for (const int event : {14172, 14173, 14174, 14185, 14286})
        vector[static_cast<std::size_t>(event - 14000) / 8] |= static_cast<std::uint8_t>(0x80 >> (event % 8));
    peer.enhancedResponse.eventVector = vector;
    const auto session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    Watched host;
    vmBackupData_t backup(session, host);
    const BackupSummary summary(backup);
    EXPECT_EQ(summary.tellBegin(), Rc());
    for (const Rc rc : {rc::snapshotLater, rc::noMountPoint}) summary.tellEnd(rc);  // it is tried again
    summary.tellEnd(Rc(4379));
    EXPECT_EQ(host.told, (std::vector{VmMessageKind::information, VmMessageKind::error}));
    EXPECT_EQ(session->close(), Rc());
    peer.server().waitUntilServed(1);
    EXPECT_EQ(peer.count("EventLog"), 4);  // it begins, the code, whose run it is, it has failed
}

}  // namespace
}  // namespace zar
