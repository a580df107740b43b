/*
 * Brings files into a folder of the machine in two stages, so that a file is complete before it
 * appears under its name. begin() picks the folder and makes one of our own in it, add() writes
 * there, and settle() moves the items to their places. What finds none is reported with a key, by
 * which settleAs() or replace() can try again, until end() clears up. eachPiece() cuts a file's
 * data into pieces and passes over long runs of zeros.
 */
#include "vm/files_back/guest_way.h"

#include <archive.h>
#include <archive_entry.h>

#include <algorithm>
#include <ctime>
#include <iterator>
#include <random>
#include <string_view>
#include <utility>

#include "base/codes.h"
#include "base/text/format.h"
#include "platform/text/digits.h"

namespace zar {
namespace {

// A shorter run of zeros costs less room than another piece costs time.
constexpr std::int64_t shortestRun = 1 << 20;

// A string that begins with a zero and equals itself moved by one byte holds nothing but zeros.
bool isZeros(std::string_view data) {
    return data.empty() || (data.front() == 0 && data.substr(1) == data.substr(0, data.size() - 1));
}

bool isBelow(const std::string& name, const std::string& folder) {
    return name.size() > folder.size() && name.starts_with(folder) && name[folder.size()] == '/';
}

// All that a folder holds follows it at once.
bool isBefore(const std::string& a, const std::string& b) {
    // By plain bytes "a-b" would come between "a" and "a/x", since '-' is less than '/'. With '/'
    // lowest the order is "a", "a/x", "a-b", which the loops in put() and settle() rely on.
    const auto rank = [](char c) { return c == '/' ? 0 : static_cast<unsigned char>(c) + 1; };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

// ".zar-", when it was made, and a random number.
std::string nameOfOwnFolder() {
    std::random_device random;
    return formatNarrow(".zar-%08x%08x", static_cast<std::uint32_t>(std::time(nullptr)), random());
}

// Takes only names of the form that nameOfOwnFolder() gives, and reads the time from the first
// eight hex digits. A time in the future makes the difference negative, so such a folder stays.
bool isAbandoned(const std::string& name) {
    constexpr std::time_t days = 2 * 24 * 60 * 60;  // longer than any copy takes
    constexpr std::string_view begin = ".zar-";
    constexpr std::size_t length = 16;
    std::uint32_t since = 0;
    if (!name.starts_with(begin) || name.size() != begin.size() + length) return false;
    return readNumber(name.substr(begin.size(), length / 2), since, 16) &&
           std::time(nullptr) - static_cast<std::time_t>(since) > days;
}

}  // namespace

// `enough` is compared before a block is added, so pieces can be larger: with 100 and blocks of 64
// bytes one goes at 128. Zeros at the end of the file are not sent, so its length can't be told
// from the pieces.
Rc GuestWay::eachPiece(archive* source, std::size_t enough,
                       const std::function<Rc(std::uint64_t at, const std::string& piece)>& send) const {
    std::string piece;
    std::int64_t start = 0;
    const auto flush = [&]() -> Rc {
        if (!piece.empty())
            if (const Rc rc = send(static_cast<std::uint64_t>(start), piece); rc.failed()) return rc;
        const std::size_t gone = piece.size();
        piece.clear();
        return goesOn(gone) ? rc::success : rc::abortedByUser;
    };
    std::int64_t zeros = 0;  // read behind the piece: not every file system tells of its holes
    const void* data = nullptr;
    std::size_t length = 0;
    std::int64_t offset = 0;
    int answer = ARCHIVE_OK;
    while ((answer = archive_read_data_block(source, &data, &length, &offset)) == ARCHIVE_OK) {
        const std::string_view read(static_cast<const char*>(data), length);
        if (isZeros(read)) {
            zeros += static_cast<std::int64_t>(length);
            // Nothing is sent during a run of zeros, so the user's wish to stop is asked for here:
            // with blocks of 64 KiB, after each sixteenth.
            if (zeros % shortestRun == 0 && !goesOn(0)) return rc::abortedByUser;
            continue;
        }
        // The bytes between the end of the piece and this block. If they are more than the zeros
        // that were read, a hole is among them and the piece ends; a short run, say 4096 zeros, is
        // filled in instead.
        const std::int64_t gap = offset - start - static_cast<std::int64_t>(piece.size());
        if (gap != zeros || zeros >= shortestRun || piece.size() >= enough) {
            if (const Rc rc = flush(); rc.failed()) return rc;
        } else {
            piece.append(static_cast<std::size_t>(zeros), '\0');
        }
        zeros = 0;
        if (piece.empty()) start = offset;
        piece.append(read);
    }
    return answer == ARCHIVE_EOF ? flush() : rc::readFailed;
}

// Whoever made them was killed.
void NetworkWay::removeAbandoned(const std::string& folder) {
    for (const std::string& name : namesIn(folder))
        if (isAbandoned(name)) removeAll(base_ + name);
}

Rc NetworkWay::begin(std::span<const std::string> folders, std::size_t& found) {
    // `found` ends as the index of the first folder that is there, or as folders.size() with
    // rc::notFound.
    for (found = 0; found < folders.size(); ++found) {
        const std::string& folder = folders[found];
        if (kindOf(folder, true) != Kind::folder) continue;
        base_ = folder == "/" ? folder : folder + '/';
        const std::string own = base_ + nameOfOwnFolder();
        if (!makeFolder(own)) return rc::accessDenied;
        folder_ = own + '/';
        removeAbandoned(folder);
        return {};
    }
    return rc::notFound;
}

Rc NetworkWay::findTaken(std::span<const std::string> names, std::vector<std::string>& taken) {
    std::ranges::copy_if(names, std::back_inserter(taken),
                         [&](const std::string& name) { return kindOf(base_ + name) != Kind::missing; });
    return {};
}

Rc NetworkWay::add(archive_entry* entry, archive* source) {
    const std::string name = archive_entry_pathname(entry), path = folder_ + name;
    const auto type = archive_entry_filetype(entry);
    const char* const here = archive_entry_sourcepath(entry);
    Item item{name,
              type == AE_IFDIR,
              {static_cast<unsigned long>(archive_entry_perm(entry)),
               static_cast<unsigned long>(archive_entry_uid(entry)),
               static_cast<unsigned long>(archive_entry_gid(entry)),
               static_cast<unsigned long>(archive_entry_atime(entry)),
               static_cast<unsigned long>(archive_entry_mtime(entry)), here ? here : ""}};
    if (!canMake(entry)) {
        // The rest goes on without it. Its key is a name, not an index into items_, so it is not
        // one for settleAs() or replace().
        refused_.push_back({name, name, false});
        return {};
    }
    if (item.isFolder) {
        if (!makeFolder(path)) return rc::writeFailed;
    } else if (type == AE_IFLNK) {
        if (!makeLink(path, archive_entry_symlink(entry))) return rc::writeFailed;
    } else {
        if (const Rc rc = makeFile(path, source, archive_entry_size(entry)); rc.failed()) return rc;
        if (!setFacts(path, item.facts)) {  // nobody gets it with other rights than it had
            removeAll(path);
            refused_.push_back({name, name, false});
            return {};
        }
    }
    items_.push_back(std::move(item));
    return {};
}

// What a folder is, it becomes where it stays: until then others come into it.
bool NetworkWay::put(const Item& item, std::size_t index, const std::string& place) {
    const std::string to = base_ + place;
    if (!move(folder_ + item.name, to, item.isFolder)) return false;
    if (!item.isFolder) return true;
    // What the folder holds follows it, thanks to the order from settle(). Facts are set from the
    // last folder back to the outermost, whose rights might bar the way to those inside. If "docs"
    // was placed as "docs_1", "docs/a" is found at "docs_1/a".
    std::size_t end = index + 1;
    while (end < items_.size() && isBelow(items_[end].name, item.name)) ++end;
    while (end-- > index)
        if (items_[end].isFolder)
            (void)setFacts(to + items_[end].name.substr(item.name.size()), items_[end].facts);
    return true;
}

Rc NetworkWay::settle(std::vector<UnsettledFile>& unsettled) {
    unsettled = std::move(refused_);
    // From here on an item's index is its key, so the order must stay the same until end().
    std::ranges::sort(items_, isBefore, &Item::name);
    for (std::size_t i = 0; i < items_.size(); ++i) {
        const Item& item = items_[i];
        if (!goesOn(0)) return rc::abortedByUser;
        if (item.isFolder && kindOf(base_ + item.name) == Kind::folder) continue;  // its content joins
        // One move takes a folder with all below it, so those items are skipped: after "docs",
        // "docs/a" and "docs/b" comes "letter". If the move fails, they wait under the folder's
        // key.
        if (!put(item, i, item.name))
            unsettled.push_back({item.name, std::to_string(i), kindOf(base_ + item.name) != Kind::missing});
        while (i + 1 < items_.size() && isBelow(items_[i + 1].name, item.name)) ++i;
    }
    return {};
}

Rc NetworkWay::settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) {
    for (const UnsettledFile& file : files) {
        // The key still means the item as it was added, while `name` is the new place to try, so
        // nothing is written a second time.
        const std::size_t index = std::stoul(file.key);
        if (!put(items_.at(index), index, file.name))
            unsettled.push_back({file.name, file.key, kindOf(base_ + file.name) != Kind::missing});
    }
    return {};
}

// What was there waits in our own folder until the other has its place, and goes with it in the end.
Rc NetworkWay::replace(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) {
    for (const UnsettledFile& file : files) {
        const std::size_t index = std::stoul(file.key);
        const std::string there = base_ + file.name, before = folder_ + ".before-" + file.key;
        const bool isFile = file.taken && !items_.at(index).isFolder && kindOf(there) == Kind::file;
        if (isFile && move(there, before, false)) {
            if (put(items_[index], index, file.name)) continue;
            // The old file goes back before this one is reported, so a failed try leaves the place
            // as it was.
            if (!move(before, there, false)) return rc::writeFailed;
        }
        unsettled.push_back(file);
    }
    return {};
}

void NetworkWay::end() {
    // This also removes items that found no place and files that replace() set aside. With folder_
    // empty, a second call removes nothing.
    if (!folder_.empty()) removeAll(folder_.substr(0, folder_.size() - 1));
    folder_.clear();
    items_.clear();
}

}  // namespace zar
