#include "backup/walk/names_of_files.h"

#include <functional>

namespace zar {

std::uint64_t NamesOfFiles::keyOf(std::u16string_view path, std::u16string_view name) {
    constexpr std::hash<std::u16string_view> hash;
    return hash(path) * 31 + hash(name);
}

void NamesOfFiles::note(std::u16string_view path, std::u16string_view name, std::uint64_t number) {
    if (number == 0 || count_ == most) return;
    noted_.emplace_back(keyOf(path, name), number);
    ++count_;
}

void NamesOfFiles::settle(const std::vector<MissedFiles::File>& missed) {
    std::unordered_set<std::uint64_t> lost;
    for (const MissedFiles::File& file : missed) {
        lost.insert(keyOf(file.spec.hl, file.spec.ll));
        if (file.number != 0) missing_.insert(file.number);
    }
    for (const auto& [name, number] : std::exchange(noted_, {})) {
        lastFiles_.insert_or_assign(name, number);
        if (firstNames_.try_emplace(number, name).first->second != name) moved_.insert(number);
        if (!lost.contains(name))
            stored_.insert(number);
        else
            missing_.insert(number);
    }
    std::erase_if(missing_, [this](std::uint64_t number) { return stored_.contains(number); });
}

std::uint64_t NamesOfFiles::numberOf(std::u16string_view path, std::u16string_view name) const {
    const auto found = lastFiles_.find(keyOf(path, name));
    return found == lastFiles_.end() ? 0 : found->second;
}

bool NamesOfFiles::hasSeen(std::u16string_view path, std::u16string_view name) const {
    return count_ == most || numberOf(path, name) != 0;
}

std::uint64_t NamesOfFiles::numberOf(const MissedFiles::File& file) const {
    return file.number != 0 ? file.number : numberOf(file.spec.hl, file.spec.ll);
}

}  // namespace zar
