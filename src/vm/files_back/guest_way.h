// The way of files into a running machine. First all of them go into a folder of their own there; then each
// takes its place in one step, unless something is there already. Whatever breaks off leaves nothing.
//
//     way.begin({"/srv/shop", "/srv", "/"}, found);
//     way.add(entry, source);                 // "shop", then "shop/prices.db"
//     way.settle(unsettled);                  // "shop/prices.db" is there already
//     way.settleAs({{..., "shop/prices.2026-12-20-18-30-00.db"}}, unsettled);
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"

struct archive;
struct archive_entry;

namespace zar {

// What has not found its place yet. A folder has all with it that it holds.
struct UnsettledFile {
    std::string name;    // where it belongs, below the folder of begin()
    std::string key;     // of the way
    bool taken = false;  // something else is there; else it can't be put there at all
};

class GuestWay {
public:
    virtual ~GuestWay() = default;

    // In the first of these folders that is there. rc::accessDenied where the login may not write.
    virtual Rc begin(std::span<const std::string> folders, std::size_t& found) = 0;
    // Which of these names are taken there. They lie below the folder of begin().
    virtual Rc findTaken(std::span<const std::string> names, std::vector<std::string>& taken) = 0;
    // Folders before what they hold. `source` has the bytes of a file.
    virtual Rc add(archive_entry* entry, archive* source) = 0;
    virtual Rc settle(std::vector<UnsettledFile>& unsettled) = 0;
    // Once more, by the names that these have now.
    virtual Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) = 0;
    // In the place of what is there. Ways that can't do that leave all of them unsettled.
    virtual Rc replace(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) {
        unsettled.assign(files.begin(), files.end());
        return {};
    }
    // What still waits there is removed.
    virtual void end() = 0;
    // Else each name brings its own content.
    virtual bool knowsHardLinks() const { return true; }
    // Access lists, extended attributes and capabilities.
    virtual bool knowsAttributes() const { return true; }

    // Told of the bytes that have gone since the last time; false stops.
    std::function<bool(std::uint64_t bytes)> goesOn = [](std::uint64_t) { return true; };

protected:
    // The bytes of a file without its holes and long runs of zeros, in pieces of about this size.
    Rc eachPiece(archive* source, std::size_t enough,
                 const std::function<Rc(std::uint64_t at, const std::string& piece)>& send) const;
};

// What the ways over a network have in common: files wait in a folder of our own there until all have come.
class NetworkWay : public GuestWay {
public:
    Rc begin(std::span<const std::string> folders, std::size_t& found) override;
    Rc findTaken(std::span<const std::string> names, std::vector<std::string>& taken) override;
    Rc add(archive_entry* entry, archive* source) override;
    Rc settle(std::vector<UnsettledFile>& unsettled) override;
    Rc settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override;
    Rc replace(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) override;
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
