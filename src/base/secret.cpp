/*
 * Wipes a secret's memory, compares two secrets and prints a mask in place of the content.
 */
#include "base/secret.h"

#include <ostream>

namespace zar {

void wipe(void* memory, std::size_t size) {
    // Volatile writes count as visible effects, so they stay even when the memory is freed right
    // after.
    volatile unsigned char* byte = static_cast<volatile unsigned char*>(memory);
    while (size-- > 0) *byte++ = 0;
}

void Secret::clear() {
    // The capacity too: a shorter text may have replaced a longer one.
    text_.resize(text_.capacity());
    // Growing to the capacity never reallocates, so this is still the buffer that held the text.
    wipe(text_.data(), text_.size());
    text_.clear();
}

bool operator==(const Secret& a, const Secret& b) {
    if (a.text_.size() != b.text_.size()) return false;
    unsigned char difference = 0;
    for (std::size_t i = 0; i < a.text_.size(); ++i)
        difference = static_cast<unsigned char>(difference | (a.text_[i] ^ b.text_[i]));
    return difference == 0;
}

std::ostream& operator<<(std::ostream& out, const Secret&) {
    return out << "****";
}

}  // namespace zar
