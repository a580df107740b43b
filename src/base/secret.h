// Text or bytes that must not be seen: passwords, keys, verifiers. The memory
// is wiped when the object ends or changes, and whatever prints it shows "****".
#pragma once

#include <cstdint>
#include <iosfwd>
#include <span>
#include <string>
#include <string_view>

namespace zar {

// Overwrites memory in a way that the compiler keeps.
void wipe(void* memory, std::size_t size);

class Secret {
public:
    Secret() = default;
    explicit Secret(std::string_view text) : text_(text) {}
    explicit Secret(std::span<const std::uint8_t> bytes)
        : text_(reinterpret_cast<const char*>(bytes.data()), bytes.size()) {}
    Secret(const Secret&) = default;
    Secret(Secret&& other) noexcept : text_(other.text_) { other.clear(); }
    Secret& operator=(const Secret& other) {
        if (this != &other) {
            clear();
            text_ = other.text_;
        }
        return *this;
    }
    Secret& operator=(Secret&& other) noexcept {
        if (this != &other) {
            clear();
            text_ = other.text_;
            other.clear();
        }
        return *this;
    }
    ~Secret() { clear(); }

    bool empty() const { return text_.empty(); }
    std::size_t size() const { return text_.size(); }
    void clear();

    // The only ways to the content. Never hand it to a trace, message or command line.
    std::string_view reveal() const { return text_; }
    std::span<const std::uint8_t> revealBytes() const {
        return {reinterpret_cast<const std::uint8_t*>(text_.data()), text_.size()};
    }

    // Takes the same time wherever the two differ.
    friend bool operator==(const Secret& a, const Secret& b);
    friend std::ostream& operator<<(std::ostream& out, const Secret&);

private:
    std::string text_;
};

}  // namespace zar
