// Which names a file with several of them has. Directory listings fill it; it
// holds nothing of files with one name.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace zar {

class LinkIndex {
public:
    // Linux paths. A name that is known already is not added again.
    void add(std::uint64_t volume, std::uint64_t file, std::string_view directory, std::string_view name);

    // Names that were met; some may mean another file by now.
    std::vector<std::string> namesOf(std::uint64_t volume, std::uint64_t file) const;

private:
    struct Key {
        std::uint64_t volume;
        std::uint64_t file;
        friend bool operator==(const Key&, const Key&) = default;
    };
    struct Hash {
        std::size_t operator()(const Key& key) const {
            return (key.file ^ key.volume << 32) * 0x9E3779B97F4A7C15 >> 7;
        }
    };
    struct Part {
        mutable std::mutex mutex;
        std::unordered_map<Key, std::vector<std::string>, Hash> files;
    };

    std::array<Part, 64> parts_;
};

}  // namespace zar
