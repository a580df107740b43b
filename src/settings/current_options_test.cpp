#include "settings/current_options.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/threads/thread_manager.h"
#include "settings/client_options.h"
#include "settings/codes.h"

namespace zar {
namespace {

TEST(CurrentOptions, areTheDefaultsWithoutAnEngine) {
    ASSERT_TRUE(optGetCurrentOptions());
    EXPECT_EQ(optGetCurrentOptions()->tcpPort, 1500);
    EXPECT_EQ(optCurrentSet(), nullptr);
}

TEST(CurrentOptions, aVersionStaysAsItIsWhileTheNextIsMade) {
    OptionSet set;
    const Present<OptionSet> present(set);
    const Options before = optGetCurrentOptions();
    EXPECT_EQ(set.change([](clientOptions& options) {
        options.tcpPort = 1600;
        return rc::success;
    }),
              rc::success);
    EXPECT_EQ(before->tcpPort, 1500);
    EXPECT_EQ(optGetCurrentOptions()->tcpPort, 1600);

    // A change that fails leaves nothing behind.
    EXPECT_EQ(set.change([](clientOptions& options) {
        options.tcpPort = 1;
        return rc::optionInvalid;
    }),
              rc::optionInvalid);
    EXPECT_EQ(optGetCurrentOptions()->tcpPort, 1600);
}

TEST(CurrentOptions, aThreadMayHaveItsOwnAndGivesThemToItsWorkers) {
    thrdMgr threads;
    const Present<thrdMgr> manager(threads);
    OptionSet process;
    const Present<OptionSet> present(process);
    clientOptions others;
    others.nodeName = u"OTHER";
    {
        const OwnOptions own(std::make_shared<OptionSet>(others));
        EXPECT_EQ(optGetCurrentOptions()->nodeName, u"OTHER");
        ManagedThread worker;
        ASSERT_EQ(BeginNamedThread(worker, u"worker",
                                   [] { EXPECT_EQ(optGetCurrentOptions()->nodeName, u"OTHER"); }),
                  rc::success);
        worker.join();
    }
    EXPECT_EQ(optGetCurrentOptions()->nodeName, u"");
}

TEST(CurrentOptions, readersSeeWholeVersionsOnly) {
    OptionSet set;
    const Present<OptionSet> present(set);
    std::vector<std::jthread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                const Options options = optGetCurrentOptions();
                ASSERT_EQ(options->tcpServerAddress.size(),
                          static_cast<std::size_t>(options->tcpPort - 1500));
            }
        });
    for (int port = 1501; port < 2000; ++port)
        EXPECT_EQ(set.change([&](clientOptions& options) {
            options.tcpPort = port;
            options.tcpServerAddress.assign(static_cast<std::size_t>(port - 1500), u'x');
            return rc::success;
        }),
                  rc::success);
}

}  // namespace
}  // namespace zar
