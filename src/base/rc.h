// The engine's return codes: one type for every result, and a name for each
// number that code compares with. Numbers are a contract with callers, stored
// reports and peers; they are never renumbered.
#pragma once

#include <cstdint>

namespace zar {

// 0 is success. There is no conversion to bool: write ok() or failed().
class [[nodiscard]] Rc {
public:
    constexpr Rc() = default;
    constexpr Rc(std::int32_t number) : number_(number) {}

    constexpr std::int32_t number() const { return number_; }
    constexpr bool ok() const { return number_ == 0; }
    constexpr bool failed() const { return number_ != 0; }

    friend constexpr bool operator==(Rc, Rc) = default;

private:
    std::int32_t number_ = 0;
};

// Keeps the first failure of several steps: that is the one to report.
class FirstFailure {
public:
    void note(Rc rc) {
        if (first_.ok()) first_ = rc;
    }
    Rc result() const { return first_; }

private:
    Rc first_;
};

// clang-format off
namespace rc {
inline constexpr Rc functionMissing{-304};    // a run-time library lacks a function
inline constexpr Rc libraryMissing{-303};     // a run-time library could not be loaded
inline constexpr Rc connectionClosed{-50};    // the peer closed the connection
inline constexpr Rc success{0};
inline constexpr Rc abortedByUser{101};       // a callback asked to stop
inline constexpr Rc noMemory{102};
inline constexpr Rc notFound{104};
inline constexpr Rc pathNotFound{105};
inline constexpr Rc accessDenied{106};
inline constexpr Rc alreadyExists{108};
inline constexpr Rc invalidParameter{109};
inline constexpr Rc diskFull{111};
inline constexpr Rc nameTooLong{119};
inline constexpr Rc finished{121};            // no more entries, end of data
inline constexpr Rc systemError{131};
inline constexpr Rc outOfSequence{136};       // a verb that does not belong here, or a malformed one
inline constexpr Rc authenticationFailure{137};
inline constexpr Rc proceed{140};             // a callback's "go on"
inline constexpr Rc readOnlyFileSystem{158};
inline constexpr Rc ioFailure{164};
inline constexpr Rc noPassword{168};
inline constexpr Rc notOffered{906};          // not on this platform
inline constexpr Rc limitReached{931};
inline constexpr Rc busy{932};
inline constexpr Rc fileInUse{933};
inline constexpr Rc timedOut{964};
}  // namespace rc
// clang-format on

}  // namespace zar
