// Visits everything below a directory. Removal, listings, sizes and copies of trees
// all come through here, so one place decides what happens to links and loops.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/codes.h"
#include "platform/files/directory_reader.h"
#include "system/codes.h"

namespace zar {

struct TreePolicy {
    bool recurse = true;

    // What is done with a link or junction to a directory. It is visited in either
    // case. Entered ones show what is in them, but no directory is entered that is on
    // the way to it already.
    enum class Links : std::uint8_t { never, enter } links = Links::never;

    enum class Order : std::uint8_t { directoryFirst, contentsFirst } order = Order::directoryFirst;
};

struct TreeEntry {
    std::u16string_view path;  // whole; good during the visit
    const DirectoryEntry& facts;
    bool isDirectory;  // or a link to one, where links are entered

    bool isLink() const;
};

// A failure of the visit ends the walk and is its answer; rc::abortedByUser as well when
// the thread is asked to stop. A directory that can't be read is left out, and the walk
// answers rc::notOpened when it is over. One that vanishes meanwhile is no failure.
Rc walkTree(std::u16string_view directory, const TreePolicy& policy,
            const std::function<Rc(const TreeEntry&)>& visit);

}  // namespace zar
