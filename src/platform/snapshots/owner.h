// Whose a running program is, and what on the disks is theirs: they are asked about that, with their rights.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"

namespace zar {

struct Owner {
    uid_t user = 0;
    gid_t group = 0;

    // Nothing for programs that act for somebody else.
    static std::optional<Owner> whoRuns(const std::string& process);
    // Nor for root's, and where we can't act as their owner.
    static std::optional<Owner> ofProcess(const std::string& number);
    static std::optional<Owner> ofFolder(const Descriptor& folder);

    // Whether it is theirs and lies there itself: no link of anybody else leads to it.
    bool has(const std::string& path) const;

    std::string text() const { return std::to_string(user) + ':' + std::to_string(group); }  // "1000:1000"
    static std::optional<Owner> fromText(std::string_view text);
};

// Whose share of what there is for each person a user has: one person may have thousands of users without an
// account, and those have one together.
uid_t personOf(uid_t user);

// What anybody could use up for all, each person may have so much of. Root may have all.
class Shares {
public:
    explicit Shares(std::size_t most) : most_(most) {}
    // Whether he has had his before, and with this.
    bool areUsedUp(uid_t user, std::size_t more);

private:
    const std::size_t most_;
    std::mutex mutex_;
    std::map<uid_t, uid_t> people_;
    std::map<uid_t, std::size_t> taken_;
};

// The machine's own service that runs a process, if its name begins so. Services of users may be called the
// same and are none.
std::string serviceOf(const std::string& process, std::string_view begins);

}  // namespace zar
