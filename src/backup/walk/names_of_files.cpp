#include "backup/walk/names_of_files.h"

#include <functional>

namespace zar {

std::uint64_t NamesOfFiles::keyOf(std::u16string_view path, std::u16string_view name) {
    constexpr std::hash<std::u16string_view> hash;
    return hash(path) * 31 + hash(name);
}

// Half of the room stays for those that are sent.
void NamesOfFiles::add(std::u16string_view path, std::u16string_view name, std::uint64_t number,
                       bool isSeen) {
    if (number == 0 || count_ >= (isSeen ? most : most / 2)) return;
    noted_.emplace_back(keyOf(path, name), File{number, isSeen});
    ++count_;
}

void NamesOfFiles::settle(const std::vector<MissedFiles::File>& missed) {
    std::unordered_set<std::uint64_t> lost;
    for (const MissedFiles::File& file : missed) {
        lost.insert(keyOf(file.spec.hl, file.spec.ll));
        if (file.number != 0) missing_.insert(file.number);
    }
    for (const auto& [name, file] : std::exchange(noted_, {})) {
        const std::uint64_t number = file.number;
        File& last = lastFiles_[name];
        last = {number, last.isSeen || file.isSeen};
        if (firstNames_.try_emplace(number, name).first->second != name) moved_.insert(number);
        if (!file.isSeen) continue;
        if (!lost.contains(name))
            stored_.insert(number);
        else
            missing_.insert(number);
    }
    std::erase_if(missing_, [this](std::uint64_t number) { return stored_.contains(number); });
}

std::uint64_t NamesOfFiles::numberOf(std::u16string_view path, std::u16string_view name) const {
    const auto found = lastFiles_.find(keyOf(path, name));
    return found == lastFiles_.end() ? 0 : found->second.number;
}

bool NamesOfFiles::hasSeen(std::u16string_view path, std::u16string_view name) const {
    const auto found = lastFiles_.find(keyOf(path, name));
    return count_ == most || (found != lastFiles_.end() && found->second.isSeen);
}

std::uint64_t NamesOfFiles::numberOf(const MissedFiles::File& file) const {
    return file.number != 0 ? file.number : numberOf(file.spec.hl, file.spec.ll);
}

}  // namespace zar
