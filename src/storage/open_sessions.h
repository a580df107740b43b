// The sessions of all nodes, and how much of the server each node has: sessions, memory, lines in the log.
//
// Whoever has signed on may stay as long as he likes: a person may sit at a question. Only when there is no
// room for others a session ends that says and reads nothing, of the node that has most of them.
//
// Names cost nothing: new nodes (catalogue/new_nodes.h) have a share together, and none of the rest. Known
// ones share by the network from which they come, too, and some places are for administrators alone.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

namespace zar {

class CommObject;

class OpenSessions {
    using Clock = std::chrono::steady_clock;

public:
    static constexpr std::ptrdiff_t memoryOfNode = 256 << 20;
    static constexpr std::ptrdiff_t memoryOfNewNodes = 3 * memoryOfNode,
                                    memoryOfKnownNodes = 9 * memoryOfNode;

    struct Guest {
        std::int64_t node = 0;  // WriteTurns::administrator for all of these
        bool isNew = false;
        std::string network = {};   // none for programs of the server's own machine
        std::int64_t password = 0;  // when the one was set that it has proven
    };

    // What a session stands on.
    struct Rights {
        std::int64_t node = 0;
        std::int64_t actsFor = 0;          // 0: for itself
        std::set<std::int64_t> passwords;  // that it knows: when they were set
    };

    // So many in all, by what the system allows.
    // Silent is who has neither said nor taken anything for some time.
    explicit OpenSessions(std::size_t room, std::chrono::seconds silence = std::chrono::seconds(5))
        : room_(room), silence_(silence) {}

    // One of them, until it is destroyed. It has no place when the node has its share already.
    class Place {
    public:
        Place(OpenSessions& all, CommObject& line, Guest guest);
        ~Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

        bool isThere() const { return isThere_; }
        void moved() { since_ = Clock::now(); }  // something was said, or taken
        std::size_t sessionsOfShare() const;     // its node's, or those of all new nodes

        void actFor(std::int64_t node);
        void learn(std::int64_t password);
        // It speaks with another client, too, over a line with this mark: see wire/line_owner.h.
        void claimLine(std::string mark);

    private:
        friend class OpenSessions;
        OpenSessions& all_;
        CommObject& line_;
        const Guest guest_;
        const Clock::time_point began_ = Clock::now();
        Rights rights_;
        std::deque<std::string> lines_;  // the newest
        std::atomic<Clock::time_point> since_;
        bool isThere_ = false, ends_ = false;
    };

    // Of those that had begun by then. Younger ones know better.
    void endWithout(Clock::time_point then, const std::function<bool(const Rights& rights)>& areGood);

    // The nodes whose line it is, or for which its client acts.
    std::set<std::int64_t> ownersOfLine(std::string_view mark);

    // False when the node would have more than its share. Where all together have too much, the sessions of
    // the node that has most of it end, unless that is the one that asks. What it took is given back as a
    // negative number.
    bool takeMemory(std::int64_t node, std::ptrdiff_t bytes);
    // Whether there may be another line in the log because of this node: some in an hour.
    bool mayLog(std::int64_t node);

private:
    struct Share {
        bool isNew = false;
        std::size_t sessions = 0;
        std::ptrdiff_t memory = 0;
        bool givesBack = false;  // its sessions end for the memory that they have
        Clock::time_point hour;
        unsigned lines = 0;
    };
    using Among = std::function<bool(const Guest& guest)>;
    bool hasRoom(std::size_t most, const Among& among);
    bool makeRoom(const Among& among);
    void endAll(const std::function<bool(const Place& place)>& isMeant);
    bool freeMemory(const Share& asking, std::ptrdiff_t wanted);
    std::size_t sessionsBeside(const Guest& guest) const;

    const std::size_t room_;
    const std::chrono::seconds silence_;
    std::mutex mutex_;
    std::list<Place*> places_;
    std::map<std::int64_t, Share> shares_;
    std::size_t newSessions_ = 0;
};

}  // namespace zar
