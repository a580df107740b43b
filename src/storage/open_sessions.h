// The sessions of all nodes, and how much of the server each node has: sessions, memory, lines in the log.
//
// Whoever has signed on may stay as long as he likes: a person may sit at a question. Only when there is no
// room for others a session ends that says and reads nothing, of the node that has most of them.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <mutex>

namespace zar {

class CommObject;

class OpenSessions {
    using Clock = std::chrono::steady_clock;

public:
    static constexpr std::size_t memoryOfNode = 256 << 20;

    // So many in all, by what the system allows.
    // Silent is who has neither said nor taken anything for some time.
    explicit OpenSessions(std::size_t room, std::chrono::seconds silence = std::chrono::seconds(5))
        : room_(room), silence_(silence) {}

    // One of them, until it is destroyed. It has no place when the node has its share already.
    class Place {
    public:
        Place(OpenSessions& all, CommObject& line, std::int64_t node);
        ~Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

        bool isThere() const { return isThere_; }
        void moved() { since_ = Clock::now(); }  // something was said, or taken
        std::size_t sessionsOfNode() const;

    private:
        friend class OpenSessions;
        OpenSessions& all_;
        CommObject& line_;
        const std::int64_t node_;
        std::atomic<Clock::time_point> since_;
        bool isThere_ = false, ends_ = false;
    };

    // Ends those of the nodes for which it answers true.
    void end(const std::function<bool(std::int64_t node)>& isMeant);

    // False when the node would have more than its share. What it took is given back as a negative number.
    bool takeMemory(std::int64_t node, std::ptrdiff_t bytes);
    // Whether there may be another line in the log because of this node: some in an hour.
    bool mayLog(std::int64_t node);

private:
    struct Share {
        std::size_t sessions = 0;
        std::ptrdiff_t memory = 0;
        Clock::time_point hour;
        unsigned lines = 0;
    };
    bool makeRoom();

    const std::size_t room_;
    const std::chrono::seconds silence_;
    std::mutex mutex_;
    std::list<Place*> places_;
    std::map<std::int64_t, Share> shares_;
};

}  // namespace zar
