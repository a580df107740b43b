// Runs the tests of one program and gives each of them a time limit: a test
// that hangs ends the program with its name instead of blocking the run. The limit is far above
// what any test needs, since the machine may be slow or have much else to do.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <thread>

namespace {

class TimeLimit : public testing::EmptyTestEventListener {
public:
    explicit TimeLimit(std::chrono::seconds limit) : limit_(limit), watcher_([this] { watch(); }) {}
    ~TimeLimit() override {
        {
            std::lock_guard lock(mutex_);
            done_ = true;
        }
        changed_.notify_all();
        watcher_.join();
    }

    void OnTestStart(const testing::TestInfo& test) override {
        begin(std::string(test.test_suite_name()) + "." + test.name());
    }
    void OnTestEnd(const testing::TestInfo&) override { begin(""); }

private:
    void begin(std::string name) {
        {
            std::lock_guard lock(mutex_);
            running_ = std::move(name);
            ++turn_;
        }
        changed_.notify_all();
    }

    // Counts only seconds in which this program could run: the whole machine may stand still for minutes.
    void watch() {
        std::unique_lock lock(mutex_);
        unsigned long turn = turn_;
        std::chrono::seconds ran{0};
        while (!done_) {
            if (changed_.wait_for(lock, std::chrono::seconds(1), [&] { return done_ || turn_ != turn; })) {
                turn = turn_;
                ran = {};
            } else if (++ran >= limit_ && !running_.empty()) {
                std::fprintf(stderr, "%s ran longer than %lld s\n", running_.c_str(),
                             static_cast<long long>(limit_.count()));
                std::fflush(stderr);
                std::abort();
            }
        }
    }

    const std::chrono::seconds limit_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::string running_;
    unsigned long turn_ = 0;
    bool done_ = false;
    std::thread watcher_;
};

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    umask(022);  // some tests let other users at their files
    const char* limit = std::getenv("ZAR_TEST_SECONDS");
    testing::UnitTest::GetInstance()->listeners().Append(
        new TimeLimit(std::chrono::seconds(limit ? std::atoi(limit) : 3000)));
    return RUN_ALL_TESTS();
}
