// The DES block cipher (FIPS 46-3). One key enciphers and deciphers any number of blocks.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zar {

class DesKey {
public:
    // The lowest bit of each byte does not count.
    explicit DesKey(std::span<const std::uint8_t, 8> key);
    ~DesKey();
    DesKey(const DesKey&) = default;
    DesKey& operator=(const DesKey&) = default;

    // A block as a big-endian number.
    std::uint64_t encrypt(std::uint64_t block) const;
    std::uint64_t decrypt(std::uint64_t block) const;

private:
    // Six bits for each S-box, in the low bits of a byte: boxes 1, 3, 5, 7 and 2, 4, 6, 8.
    struct RoundKey {
        std::uint32_t odd, even;
    };
    template <bool backwards>
    std::uint64_t run(std::uint64_t block) const;

    std::array<RoundKey, 16> rounds_;
};

}  // namespace zar
