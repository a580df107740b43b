/*
 * Turns a name to upper case while noting which letters were small, and puts the case back from
 * those notes. UpperCase collects the bits with BitWriter and picks the mode at the end;
 * utConvertNameCase reads them with BitReader. Both walk the name in the same order and must agree
 * on which characters own a bit, or the later letters get their neighbours' case.
 */
#include "base/text/case_map.h"

#include <utility>

#include "base/text/strings.h"

namespace zar {
namespace {

constexpr char16_t capitalSigma = 0x3A3, finalSigma = 0x3C2, smallSigma = 0x3C3;
constexpr std::uint8_t allUpper = 0, oneByOne = 1, allLower = 2;

bool isSurrogate(char16_t unit) {
    return unit >= 0xD800 && unit < 0xE000;
}

class BitWriter {
public:
    void put(bool bit) {
        if (used_ == 8) {
            map.push_back(0);
            used_ = 0;
        }
        map.back() = static_cast<std::uint8_t>(map.back() | bit << used_);
        ++used_;
    }
    CaseMap map{0};

private:
    // The two lowest bits of the first byte are kept for the mode.
    unsigned used_ = 2;
};

class BitReader {
public:
    explicit BitReader(ByteView map) : map_(map) {}
    // A map that is too short for its name changes no more letters.
    bool next() {
        const std::size_t at = position_++;
        return at / 8 < map_.size() && map_[at / 8] >> at % 8 & 1;
    }

private:
    ByteView map_;
    std::size_t position_ = 2;
};

}  // namespace

CaseMap UpperCase(std::u16string& name) {
    BitWriter bits;
    bool onlyLower = true, onlyUpper = true, sawUpper = false, changed = false;
    for (char16_t& unit : name) {
        if (isSurrogate(unit)) {
            onlyLower = onlyUpper = false;
            continue;
        }
        const char16_t upper = CharToUpper(unit);
        if (!CharIsLower(unit) && (unit <= 127 || upper == unit)) {
            // Digits and signs take no bit; the matching test in utConvertNameCase skips them too.
            if (!CharIsAlpha(unit) && CharToLower(unit) == unit) continue;
            bits.put(false);
            onlyLower = false;
            sawUpper = true;
            continue;
        }
        onlyUpper = false;
        if (unit == finalSigma || unit == smallSigma) {
            bits.put(true);
            bits.put(unit == finalSigma);
            // The all-lower mode has no second bit to tell this form by.
            if (unit == finalSigma) onlyLower = false;
        } else if (CharToLower(upper) != unit) {
            // The upper form would not lead back to this letter, so it stays as it is, and the 0
            // bit makes the reader leave it alone.
            bits.put(false);
            onlyLower = false;
            continue;
        } else {
            bits.put(true);
        }
        unit = upper;
        changed = true;
    }
    if (changed && onlyLower) return {allLower};
    if (onlyUpper && sawUpper) return {allUpper};
    // For "ReadMe" the letters give 0, 1, 1, 1, 0, 1 from bit 2 on, which with mode 1 makes
    // 0b10111001.
    bits.map[0] |= oneByOne;
    return std::move(bits.map);
}

void utConvertNameCase(std::u16string& name, ByteView map, std::uint32_t mapVersion) {
    if (map.empty()) return;
    const std::uint8_t mode = map[0] & 3;
    if (mode == allLower) StrLwr(name);
    if (mode != oneByOne) return;

    BitReader bits(map);
    for (char16_t& unit : name) {
        if (isSurrogate(unit)) continue;
        const char16_t lower = CharToLower(unit);
        if (!CharIsAlpha(unit) && lower == unit && CharToUpper(unit) == unit) continue;
        if (!bits.next()) continue;
        unit = unit == capitalSigma && mapVersion >= 8 ? (bits.next() ? finalSigma : smallSigma) : lower;
    }
}

}  // namespace zar
