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

}  // namespace zar
