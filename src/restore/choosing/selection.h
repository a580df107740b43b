// What typed words mean: which of the names that a store tells are asked for, and what of their paths is kept
// below a destination. Restores, deletions and lists all ask it, so that they mean the same.
//
//     const Selection selection({.named = spec});      "t/*/photos"
//     for (const auto& [hl, ll] : selection.questions()) ask(hl, ll);
//     if (selection.means(object.hl, object.ll)) use(object);
//
// It never changes: all threads that work on one typed name share it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "object/file_spec.h"
#include "restore/restore_spec.h"

namespace zar {

class Selection {
public:
    enum class Contents : std::uint8_t { none, files, all };  // of a folder that is named
    struct Words {
        // Of a folder its own name; "*" and "?" stand for text within one name. Without any name: all that
        // the file space has.
        fileSpec_t named;
        Contents contents = Contents::all;
        bool inSubfolders = false;  // the last name in all folders below, too
        bool isFolder = false;      // and never a file of that name
        std::optional<PreservePath> preserve = {};
    };
    explicit Selection(const Words& words);
    // For who knows nothing but the names that a store is asked for: with subfolders "\\d", "\\*" is all of
    // "\\d".
    static Selection ofRequest(const restoreSpec& request);

    // What a store is asked. For it "*" runs over any number of folders, so it may answer more than is meant,
    // and an object may answer two questions.
    struct Question {
        std::u16string hl, ll;
    };
    std::vector<Question> questions() const;
    // For one that knows no patterns: what is named, and all below top().
    std::vector<Question> plainQuestions() const;

    // above: a folder on the way; inside: in a folder that is named.
    enum class Part : std::uint8_t { none, above, itself, inside };
    Part partOf(std::u16string_view hl, std::u16string_view ll) const;
    bool means(std::u16string_view hl, std::u16string_view ll) const {
        return partOf(hl, ll) >= Part::itself;
    }
    bool leavesOutFile(std::u16string_view hl, std::u16string_view ll) const {
        return isFolder_ && partOf(hl, ll) == Part::itself;
    }

    // What of the path to an object comes below a destination: from the first pattern on, or the last name,
    // unless `preserve` says otherwise. None: the object lies above.
    std::optional<std::u16string_view> kept(std::u16string_view hl) const;
    // Whether two objects may get one name there.
    bool placesMayMeet() const;

    // The folder or object that all of it lies in, or is.
    std::u16string top() const { return pathOf(firstPattern_); }
    bool hasPatterns() const { return firstPattern_ < names_.size(); }
    Contents contents() const { return contents_; }

private:
    std::u16string pathOf(std::size_t names) const;
    bool fits(std::u16string_view name, std::size_t level) const;

    const char16_t delimiter_;
    const bool ignoreCase_;
    const Contents contents_;
    const bool isFolder_;
    bool inSubfolders_;
    std::vector<std::u16string> names_;
    std::size_t firstPattern_;  // names_.size(): there is none
    std::size_t keptFrom_ = 0;  // so many folders above stay out of a destination
    static constexpr std::size_t all = SIZE_MAX;
};

// Of objects that answer several questions each is used once.
class AnsweredOnce {
public:
    void begins(bool isLastQuestion) { notes_ = !isLastQuestion; }
    bool isNew(std::uint64_t id) {
        if (id == 0) return true;  // nobody knows it
        return notes_ ? ids_.insert(id).second : !ids_.contains(id);
    }

private:
    std::unordered_set<std::uint64_t> ids_;
    bool notes_ = false;
};

// A request that came without words has those of its names.
void settleSelection(restoreSpec& request);

}  // namespace zar
