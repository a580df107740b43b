// What a request found to be gone from the client. The server hears of it when all that is new in the run
// is stored: whatever cuts a run off, a file that got another name is there by one of both.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "backup/walk/places_now.h"
#include "base/codes.h"
#include "platform/files/descriptor.h"

namespace zar {

struct TxnItem;

class GoneObjects {
public:
    // A few wait in memory, the others in a file without a name in the machine's folder.
    Rc add(const fileSpec_t& object, const attrib_t& attrib, PlaceNow place);
    bool empty() const { return count_ == 0; }
    // Whether this file is among them, or may be: there are too many to know.
    bool mayHave(const fileSpec_t& file) const {
        return added_.size() == mostKnown || added_.contains(keyOf(file, false));
    }
    // The walk has found it there later: a folder, or a file or link.
    void comesBack(const fileSpec_t& object, bool isFolder) { back_.insert(keyOf(object, isFolder)); }
    // Somebody has exchanged this folder meanwhile: what is gone from there may lie where nobody has looked.
    void keepAllIn(const fileSpec_t& folder) { exchanged_.push_back(folder); }
    // This run stores other rights for the folder, or those of another one that has its name: below them
    // nothing stays that this run has not found there.
    void hasOtherRights(const fileSpec_t& folder) { changed_.insert(keyOf(folder, true)); }
    // It is gone there again, or is added a second time.
    void goesOnce(const fileSpec_t& object, bool isFolder);
    // The next ones, at most so many, in the same order. What is back may have been stored by another request
    // of the run: it stays.
    Rc take(std::size_t most, std::vector<TxnItem>& gone, std::vector<fileSpec_t>& back);
    void drop() { *this = {}; }

private:
    static std::size_t keyOf(const fileSpec_t& object, bool isFolder);
    void append(const fileSpec_t& object, const attrib_t& attrib, PlaceNow place);
    bool isKept(const fileSpec_t& folder) const;
    bool isOfExchanged(const fileSpec_t& object) const;
    bool isOfChanged(const fileSpec_t& object) const;
    Rc write();
    Rc read();

    std::size_t count_ = 0;
    std::vector<fileSpec_t> forms_;     // one for each file space: the others differ from it by their names
    std::vector<std::uint8_t> coming_;  // the last block
    Descriptor file_;                   // has the others
    std::deque<std::size_t> blocks_;    // their sizes
    std::uint64_t written_ = 0, read_ = 0;
    std::vector<std::uint8_t> going_;  // the block that objects are taken from
    std::size_t at_ = 0;               // in it
    std::u16string text_;
    PlacesNow places_;
    static constexpr std::size_t mostKnown = 1 << 16;
    std::unordered_set<std::size_t> added_, back_;
    std::vector<fileSpec_t> exchanged_;
    std::unordered_set<std::size_t> changed_;
    std::unordered_map<std::size_t, bool> once_;  // and whether they were taken
    fileSpec_t kept_;                             // the last one that stayed
};

}  // namespace zar
