#include "session/sign_on/guessing.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {
namespace {

using Time = std::chrono::steady_clock::time_point;

class Lanes {
public:
    bool judge(const Guesser& who, const std::function<bool()>& isRight) {
        constexpr std::chrono::milliseconds pause(500);
        const std::string node = "node " + toUtf8(who.name);
        const std::string lane = who.isKnown ? node : networkOf(who.address) + " " + node;
        while (true) {
            std::unique_lock lock(mutex_);
            const Time now = theClock().steady();
            std::erase_if(next_, [&](const auto& entry) { return entry.second <= now; });
            const auto found = next_.find(lane);
            if (found == next_.end() || !who.waits) {
                if (isRight()) return true;
                if (who.waits) next_[lane] = now + pause;
                tell(who, now);
                return false;
            }
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(found->second - now);
            lock.unlock();
            if (psThreadDelay(left).failed()) return false;
        }
    }

private:
    // Of each node once a minute. Who tries many names fills no log.
    void tell(const Guesser& who, Time now) {
        constexpr std::chrono::minutes seldom(1);
        constexpr std::size_t most = 20;
        ++wrong_;
        std::erase_if(told_, [&](const auto& entry) { return entry.second + seldom <= now; });
        if (told_.size() == most || !told_.emplace(who.name, now).second) return;
        (void)errorLogWrite(formatText(u"A wrong password for '%s' came from %s; %d wrong ones so far.\n",
                                       who.name, who.address.empty() ? u"this machine" : who.address,
                                       wrong_));
    }

    std::mutex mutex_;
    std::map<std::string, Time> next_;  // of the lanes that wait
    std::map<std::u16string, Time> told_;
    std::uint64_t wrong_ = 0;
};

}  // namespace

std::string networkOf(const std::u16string& address) {
    const std::string text = toUtf8(address);
    std::optional<winsock::Address> parsed = winsock::Address::parse(text);
    if (!parsed || parsed->family != winsock::Family::ipv6) return text;
    std::fill(parsed->ip.begin() + parsed->ip.size() / 2, parsed->ip.end(), BYTE{0});
    return parsed->text();
}

bool judgePassword(const Guesser& who, const std::function<bool()>& isRight) {
    static Lanes lanes;
    return lanes.judge(who, isRight);
}

}  // namespace zar
