// File systems that programs of ordinary users serve, and that never answer: whoever waits for one can't even
// be killed. Root's walk asks none, but somebody may put one over a folder in which root is just at work.
#pragma once

#include <chrono>
#include <map>
#include <set>
#include <string>

namespace zar {

class SilentMounts {
public:
    explicit SilentMounts(std::chrono::seconds patience = std::chrono::seconds(30));

    // Ends those that this process has waited for too long, and tells it. Good to be called often. Those that
    // were there before have ten times as long.
    void end();

private:
    using Clock = std::chrono::steady_clock;
    struct Wait {
        std::string runs;  // how often the thread has run: another number is another wait
        Clock::time_point since;
    };
    Clock::duration longestWait(Clock::time_point now);

    const std::chrono::seconds patience_;
    Clock::time_point next_;
    std::set<std::string> earlier_;                    // connections that were there before this
    std::map<std::string, Wait> waits_;                // by thread
    std::map<std::string, Clock::time_point> silent_;  // connections on which somebody waits, and since when
};

}  // namespace zar
