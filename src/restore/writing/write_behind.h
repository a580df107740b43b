// Small objects that have come whole are written to their places by a few threads, while their
// owner takes the next ones from the server.
//
//     WriteBehind behind(crew);
//     behind.give({entry, replace, std::move(stream)});
//     while (std::optional<WholeObject> object = behind.take(Wait::no)) ...
//
// A directory takes one new name at a time, so neighbours go to the same thread. Links change the
// ways to other objects: they come back at the end, and the owner writes them.
//
// The threads ask nobody and tell nobody: an object that could not be written comes back with
// its stream, and the owner tries again where he can ask.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/threads/crew.h"
#include "reduction/digest.h"
#include "reduction/lzw.h"
#include "restore/choosing/restore_list.h"
#include "restore/global_data.h"
#include "restore/writing/object_place.h"

namespace zar {

// An object's stream as it has come, deciphered but still compressed.
struct KeptStream {
    static constexpr std::size_t largest = 1 << 20;

    struct Part {
        std::vector<std::uint8_t> bytes;
        bool compressed = false;
        bool isChunk = false;  // it goes on with the part before; others have a marker in front
    };
    std::vector<Part> parts;
    std::optional<Md5Value> digest;  // of all chunks

    std::size_t size() const;
    // `room` is for expanded data. rc::digestMismatch when the chunks are not what was sent.
    Rc writeTo(ObjectPlace& place, cmExpandObj& expander, std::span<std::uint8_t> room) const;
};

struct WholeObject {
    restListEntry* entry = nullptr;
    ReplaceAnswer replace = ReplaceAnswer::ask;
    KeptStream stream;
    std::function<Rc(FilePlace&)> copy = {};  // in place of the stream: the thread gets it itself
    std::size_t bytes = 0;                    // of the stream, also when it has served and is gone

    // --- What FilePlace::close said ---
    Rc rc{};
    bool stands = false;
};

// A small file or a link.
bool mayBeWrittenBehind(const restListEntry& entry);

class WriteBehind {
public:
    explicit WriteBehind(Crew& crew) : crew_(crew) {}
    ~WriteBehind() { crew_.wait(); }
    WriteBehind(const WriteBehind&) = delete;
    WriteBehind& operator=(const WriteBehind&) = delete;

    void give(WholeObject object);

    // Another object is on its way to the place of this one.
    bool isTaken(const restListEntry& place) const { return places_.contains(placeOf(place)); }

    // They come back in the order in which they were given. None when there is none left, or the
    // next one is still to be written and nobody waits; with too much in memory everybody does.
    enum class Wait : bool { no, yes };
    std::optional<WholeObject> take(Wait wait);

private:
    struct Group {
        std::vector<WholeObject> objects;
        std::size_t bytes = 0, taken = 0;
        std::atomic<bool> written{false};
    };
    using Place = std::array<std::u16string_view, 3>;
    struct HashPlace {
        std::size_t operator()(const Place& place) const;
    };
    static Place placeOf(const restListEntry& entry) { return {entry.destFs, entry.destHl, entry.destLl}; }

    bool belongsToLast(const WholeObject& object) const;
    void sendLast();

    Crew& crew_;
    std::deque<Group> groups_;
    std::deque<WholeObject> links_;
    bool lastIsOpen_ = false;  // nobody writes it yet
    std::size_t bytes_ = 0;
    std::unordered_set<Place, HashPlace> places_;
};

}  // namespace zar
