// A server with one client that has a file space, for tests that begin so.
#pragma once

#include <gtest/gtest.h>

#include "session/test_server.h"
#include "storage/test_client.h"
#include "storage/test_server.h"

namespace zar {

class ServedStore : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        fs = client.addFileSpace(u"fs");
    }

    TestProcess process;
    TestStorageServer server;
    StorageTestClient client;
    std::uint32_t fs = 0;
};

}  // namespace zar
