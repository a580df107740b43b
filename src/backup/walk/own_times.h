// When backups ran from here. What the server took at other times came from somebody else with the same name:
// another user, or another computer of a cluster. Then nobody here has noted what it was sent from. The book
// may be lost: what is older than it counts as our own. For versions without a mark of their file, too.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zar {

class OwnTimes {
public:
    OwnTimes();

    // Of a FILETIME value.
    bool isForeign(std::uint64_t moment) const;

private:
    friend class OwnTime;
    struct Time {
        std::uint64_t from = 0, to = 0;  // 0: it runs, or was killed
    };
    static std::vector<Time> read(const std::string& text);

    std::vector<Time> times_;
};

// A run, for as long as it lives.
class OwnTime {
public:
    OwnTime();
    ~OwnTime();
    OwnTime(const OwnTime&) = delete;
    OwnTime& operator=(const OwnTime&) = delete;

private:
    const std::uint64_t from_;
};

}  // namespace zar
