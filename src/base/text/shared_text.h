// Wide text that never changes and that copies share: file-space names, paths
// and object names, which stand in very many records at once. A copy costs one
// count; a new value replaces the whole text. Reads like std::u16string_view.
#pragma once

#include <algorithm>
#include <compare>
#include <concepts>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace zar {

class SharedText {
public:
    SharedText() = default;
    SharedText(std::u16string_view text) : size_(text.size()) {
        if (text.empty()) return;
        auto units = std::make_shared_for_overwrite<char16_t[]>(text.size());
        std::copy(text.begin(), text.end(), units.get());
        units_ = std::move(units);
    }
    SharedText(const std::u16string& text) : SharedText(std::u16string_view(text)) {}
    SharedText(const char16_t* text) : SharedText(std::u16string_view(text)) {}
    SharedText(const SharedText&) = default;
    SharedText(SharedText&& other) noexcept
        : units_(std::move(other.units_)), size_(std::exchange(other.size_, 0)) {}
    SharedText& operator=(const SharedText&) = default;
    SharedText& operator=(SharedText&& other) noexcept {
        units_ = std::move(other.units_);
        size_ = std::exchange(other.size_, 0);
        return *this;
    }

    // The view holds as long as some SharedText keeps this text.
    std::u16string_view view() const { return {units_.get(), size_}; }
    operator std::u16string_view() const { return view(); }
    std::u16string str() const { return std::u16string(view()); }

    bool empty() const { return size_ == 0; }
    std::size_t size() const { return size_; }
    char16_t operator[](std::size_t at) const { return units_[static_cast<std::ptrdiff_t>(at)]; }

    friend bool operator==(const SharedText& a, const SharedText& b) {
        return a.units_ == b.units_ || a.view() == b.view();
    }
    friend auto operator<=>(const SharedText& a, const SharedText& b) { return a.view() <=> b.view(); }

    template <std::convertible_to<std::u16string_view> Text>
    friend bool operator==(const SharedText& a, const Text& b) {
        return a.view() == std::u16string_view(b);
    }

private:
    std::shared_ptr<const char16_t[]> units_;
    std::size_t size_ = 0;
};

}  // namespace zar
