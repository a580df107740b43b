#include "session/sign_on/guessing.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {
namespace {

using Time = std::chrono::steady_clock::time_point;

// Somebody with IPv6 has as many addresses as he likes, all with the same first half.
std::string networkOf(const std::u16string& address) {
    const std::string text = toUtf8(address);
    std::optional<winsock::Address> parsed = winsock::Address::parse(text);
    if (!parsed || parsed->family != winsock::Family::ipv6) return text;
    std::fill(parsed->ip.begin() + parsed->ip.size() / 2, parsed->ip.end(), BYTE{0});
    return parsed->text();
}

// Wrong ones for one node hold up others for that node, and only for a moment those for all nodes from there:
// who shares an address with somebody that guesses still signs on for the first time.
struct Lane {
    std::string name;
    std::chrono::milliseconds pause;
};
std::vector<Lane> lanesOf(const Guesser& who) {
    constexpr std::chrono::milliseconds ofNode(500), ofNetwork(100);
    const std::string node = "node " + toUtf8(who.name);
    if (who.isKnown) return {{node, ofNode}};
    const std::string network = networkOf(who.address);
    return {{network + " " + node, ofNode}, {network, ofNetwork}};
}

class Lanes {
public:
    bool judge(const Guesser& who, const std::function<bool()>& isRight) {
        const std::vector<Lane> lanes = lanesOf(who);
        while (true) {
            std::unique_lock lock(mutex_);
            const Time now = theClock().steady();
            std::erase_if(next_, [&](const auto& entry) { return entry.second <= now; });
            Time open = now;
            for (const Lane& lane : lanes)
                if (const auto found = next_.find(lane.name); found != next_.end())
                    open = std::max(open, found->second);
            if (open == now) {
                if (isRight()) return true;
                for (const Lane& lane : lanes) next_[lane.name] = now + lane.pause;
                tell(who, now);
                return false;
            }
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(open - now);
            lock.unlock();
            if (psThreadDelay(left).failed()) return false;
        }
    }

private:
    void tell(const Guesser& who, Time now) {
        constexpr std::chrono::minutes seldom(1);
        ++wrong_;
        if (told_ != Time() && now < told_ + seldom) return;
        (void)errorLogWrite(formatText(u"A wrong password for '%s' came from %s; %d wrong ones so far.\n",
                                       who.name, who.address.empty() ? u"this machine" : who.address,
                                       wrong_));
        told_ = now;
    }

    std::mutex mutex_;
    std::map<std::string, Time> next_;  // of the lanes that wait
    Time told_;
    std::uint64_t wrong_ = 0;
};

}  // namespace

bool judgePassword(const Guesser& who, const std::function<bool()>& isRight) {
    static Lanes lanes;
    return lanes.judge(who, isRight);
}

}  // namespace zar
