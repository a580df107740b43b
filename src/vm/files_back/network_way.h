// What the ways over a network have in common: files wait in a folder of our own there until all have come.
#pragma once

#include <string>
#include <vector>

#include "vm/files_back/guest_way.h"

namespace zar {

class NetworkWay : public GuestWay {
public:
    Rc begin(std::span<const std::string> folders, std::size_t& found) override;
    Rc findTaken(std::span<const std::string> names, std::vector<std::string>& taken) override;
    Rc add(archive_entry* entry, archive* source) override;
    Rc settle(std::vector<UnsettledFile>& unsettled) override;
    Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override;
    void end() override;
    bool knowsHardLinks() const override { return false; }

protected:
    enum class Kind { missing, file, folder };
    struct Facts {
        unsigned long mode = 0, user = 0, group = 0, accessed = 0, changed = 0;
        std::string source = {};  // the file here
    };

    // Links are files, but where `follows` says so.
    virtual Kind kindOf(const std::string& path, bool follows = false) = 0;
    virtual bool makeFolder(const std::string& path) = 0;
    virtual bool makeLink(const std::string& path, const std::string& to) = 0;
    virtual Rc makeFile(const std::string& path, archive* source, std::int64_t size) = 0;
    virtual bool setFacts(const std::string& path, const Facts& facts) = 0;
    virtual bool move(const std::string& from, const std::string& to,
                      bool isFolder) = 0;  // never onto something
    virtual std::vector<std::string> namesIn(const std::string& folder) = 0;
    virtual void removeAll(const std::string& path) = 0;  // also one file
    virtual bool canMake(archive_entry* entry) const = 0;

    static constexpr std::size_t underWay = 4 << 20;  // so much of a file at once

private:
    struct Item {
        std::string name;
        bool isFolder = false;
        Facts facts = {};
    };

    void removeAbandoned(const std::string& folder);
    bool put(const Item& item, std::size_t index, const std::string& place);

    std::string base_, folder_;           // where all belongs, with a slash at its end; and our own there
    std::vector<Item> items_;             // in the order of the walk, until they settle
    std::vector<UnsettledFile> refused_;  // what this way can't make
};

}  // namespace zar
