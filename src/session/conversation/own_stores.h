// The backups that a home has begun itself, in its file "stores.own". Disks go from hand to hand, and say of
// themselves what their last holder likes.
#pragma once

#include <string>
#include <string_view>

namespace zar {

class OwnStores {
public:
    explicit OwnStores(const std::string& home) : file_(home + "/stores.own") {}

    // Its key tells which store it is, and only to who has had it; empty while it has none.
    static std::string markOf(const std::string& store);
    // What stands there for the backups of one node in a store with this mark.
    static std::string lineOf(const std::string& mark, std::u16string_view node);

    bool has(const std::string& line) const;  // a mark: the whole store
    void note(const std::string& line) const;
    const std::string& file() const { return file_; }

private:
    const std::string file_;
};

}  // namespace zar
