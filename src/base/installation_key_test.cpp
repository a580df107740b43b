#include "base/installation_key.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>
#include <vector>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(InstallationKey, isMadeOnceAndOnlyForItsOwner) {
    const TestMachine machine;
    std::vector<Secret> keys(8);
    std::vector<std::thread> threads;
    for (Secret& key : keys)
        threads.emplace_back([&key] { EXPECT_TRUE(installationKey(u"C:\\zar.key", key).ok()); });
    for (std::thread& thread : threads) thread.join();
    for (const Secret& key : keys) EXPECT_EQ(key, keys[0]);
    EXPECT_EQ(keys[0].size(), installationKeySize);

    struct stat file;
    ASSERT_EQ(stat((machine.linuxPath("zar.key")).c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);

    machine.write("zar.key", "short");
    Secret key;
    EXPECT_TRUE(installationKey(u"C:\\zar.key", key).failed());
    EXPECT_TRUE(key.empty());
}

}  // namespace
}  // namespace zar
