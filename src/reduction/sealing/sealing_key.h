// The keys under which objects are sealed: made slowly of what people type, and once for each text and salt.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/sealing/seal_format.h"

struct evp_mac_ctx_st;

namespace zar {

using SealedKey = std::array<std::uint8_t, 32>;

class SealingKey {
public:
    // Takes a quarter of a second with the usual costs.
    static Rc of(const Secret& text, const SealSalt& salt, SealingKey& key);

    // Tells keys apart, for headers.
    std::uint32_t check() const { return check_; }
    // The key of one object. Any thread may call.
    Rc ofObject(ByteView header, SealedKey& key) const;

private:
    std::shared_ptr<const evp_mac_ctx_st> made_;
    std::uint32_t check_ = 0;
};

// Those that were made in this process. A ring of keys has one.
class SealingKeys {
public:
    // Who asks for one that is being made gets it then. Any thread may call.
    Rc find(const Secret& text, const SealSalt& salt, SealingKey& key);
    // For what is sealed from now on, where nobody knows a lasting one.
    const SealSalt& saltOfProcess();

private:
    struct Made {
        Secret text;
        SealSalt salt;
        SealingKey key;
    };
    std::mutex mutex_;
    std::deque<Made> made_;
    SealSalt salt_;
    bool hasSalt_ = false;
};

}  // namespace zar
