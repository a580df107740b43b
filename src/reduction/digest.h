// Message digests: MD5 and SHA-1 of data streams and chunks, SHA-256 of keys.
//
//     Digest digest(DigestType::md5);
//     Rc rc = digest.DigestInit();
//     rc = digest.DigestData(bytes);        // as often as there are bytes
//     rc = digest.DigestFinal(value);       // and from DigestInit again
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"

struct evp_md_ctx_st;
struct evp_md_st;

namespace zar {

enum class DigestType : std::int32_t { md5 = 1, sha1 = 2, sha256 = 3 };

using Md5Value = std::array<std::uint8_t, 16>;
using Sha1Value = std::array<std::uint8_t, 20>;
using Sha256Value = std::array<std::uint8_t, 32>;

// One thread at a time uses an object.
class Digest {
public:
    explicit Digest(DigestType type);
    ~Digest();
    Digest(Digest&&) noexcept;
    Digest& operator=(Digest&&) noexcept;

    // Bytes of a value.
    std::size_t size() const;

    // rc::cryptoMissing, -1 for an unknown type, rc::digestFailed for any other failure.
    Rc DigestInit();
    Rc DigestData(ByteView data);
    // rc::invalidParameter when the value does not fit.
    Rc DigestFinal(std::span<std::uint8_t> value);
    // All three, for bytes that are there as a whole.
    Rc of(std::initializer_list<ByteView> parts, std::span<std::uint8_t> value);

private:
    struct FreeContext {
        void operator()(evp_md_ctx_st* context) const;
    };
    const evp_md_st* algorithm_ = nullptr;
    std::unique_ptr<evp_md_ctx_st, FreeContext> context_;
    Rc made_;
};

// Of bytes that are there as a whole.
Rc digestOf(DigestType type, ByteView data, std::span<std::uint8_t> value);
// Eight bytes that stand for a text in files of this machine.
std::uint64_t shortDigestOf(std::string_view text);

}  // namespace zar
