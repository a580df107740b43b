// The base of what is there once: its objects are neither copied nor moved.
#pragma once

namespace zar {

class NoCopy {
public:
    NoCopy() = default;
    NoCopy(const NoCopy&) = delete;
    NoCopy& operator=(const NoCopy&) = delete;
};

}  // namespace zar
