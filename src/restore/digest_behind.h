// The digest of an object's data, made by a crew while its owner writes the same bytes. It takes as
// long as both together otherwise.
//
//     rc = digest.begin();
//     digest.add(bytes);          in pieces of any size
//     rc = digest.finish(value);
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "base/bytes.h"
#include "base/crew.h"
#include "base/rc.h"
#include "reduction/digest.h"

namespace zar {

class DigestBehind {
public:
    explicit DigestBehind(Crew& crew) : crew_(crew) {}
    ~DigestBehind() { drain(); }
    DigestBehind(const DigestBehind&) = delete;
    DigestBehind& operator=(const DigestBehind&) = delete;

    Rc begin();  // whatever became of the object before
    void add(ByteView bytes);
    Rc finish(Md5Value& value);

private:
    using Block = std::vector<std::uint8_t>;
    using Lock = std::unique_lock<std::mutex>;

    void send();
    void drain();
    void work();
    template <class Done>
    void waitUntil(Lock& lock, Done&& done);

    Crew& crew_;
    Digest md5_{DigestType::md5};
    Block block_;  // is being filled

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Block> full_;
    std::vector<Block> idle_;  // their memory is used again
    bool working_ = false;
    Rc rc_;
};

}  // namespace zar
