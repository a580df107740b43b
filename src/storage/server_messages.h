// What a server has to say: who comes and goes, what it does by itself, and what goes wrong. Nothing is
// kept for those who do not listen.
//
//     ServerMessages::Follower follower(store.messages);
//     for (const std::string& line : follower.wait(std::chrono::seconds(1))) answer.say(line);
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/log_file.h"

namespace zar {

class ServerMessages final : public LogListener {
public:
    void tell(std::string_view text);
    void wrote(std::string_view text) override { tell(text); }

    class Follower {
    public:
        explicit Follower(ServerMessages& all);
        ~Follower();
        Follower(const Follower&) = delete;
        Follower& operator=(const Follower&) = delete;

        // What was said since the last time, each with its hour. Nothing when the limit is over.
        std::vector<std::string> wait(std::chrono::milliseconds limit);

    private:
        friend class ServerMessages;
        ServerMessages& all_;
        std::vector<std::string> lines_;
        std::size_t leftOut_ = 0;
    };

private:
    std::mutex mutex_;
    std::condition_variable said_;
    std::set<Follower*> followers_;
    std::atomic<bool> isFollowed_{false};
};

}  // namespace zar
