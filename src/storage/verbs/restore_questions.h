// What a restore that the server works through by itself asks for, in the order in which it is sent:
// directories, then files.
#pragma once

#include <algorithm>
#include <deque>
#include <span>
#include <vector>

#include "storage/catalogue/object_query.h"
#include "storage/catalogue/restore_moments.h"
#include "wire/restore_verbs.h"

namespace zar {

// The request must live as long.
class RestoreQuestions {
public:
    explicit RestoreQuestions(const verb::NoQueryRestoreEnh& request) {
        ObjectFilter filter;
        filter.completeGroups = true;
        filter.fileSpace = request.fsID;
        filter.owner = request.owner.wire();
        filter.hl = request.qualifier.hl.wire();
        filter.ll = request.qualifier.ll.wire();
        filter.at = secondsOf(request.pitRestDate);
        filter.state = filter.at ? ObjState::any : ObjState::active;
        if (request.objType == ObjType::image) {
            add(filter, ObjType::image);
            return;
        }
        if (request.includeTopDir != 0) addPath(filter);
        above_ = std::max<std::size_t>(questions_.size(), 1) - 1;
        if (request.objType != ObjType::file) add(filter, ObjType::directory);
        directories_ = questions_.size();
        if (request.objType != ObjType::directory) add(filter, ObjType::file);
    }

    // About what was there at the restore's beginning, unless it asks for an earlier moment: backups may
    // have changed that since.
    void askAsOf(const RestoreMoment& beginning) {
        if (beginning.firstLater == 0) return;  // nobody knows
        for (ObjectFilter& question : questions_) {
            if (question.at != 0) continue;
            question.firstLater = beginning.firstLater;
        }
    }
    std::span<const ObjectFilter> all() const { return questions_; }
    std::size_t directories() const { return directories_; }
    // One about the directory that is wanted or what it holds, not about those above it.
    bool isWanted(std::size_t question) const { return question >= above_; }

private:
    void add(ObjectFilter filter, ObjType type) {
        filter.type = type;
        questions_.push_back(filter);
    }
    // The directory itself and those above it.
    void addPath(ObjectFilter filter) {
        const ByteView path = filter.hl;
        const NamePattern pattern(path);
        const ByteView marker = hasUnicodeMarker(path) ? path.last(sizeof unicodeMarker) : ByteView();
        const ByteView text = pattern.isExact() ? path.first(path.size() - marker.size()) : pattern.prefix();
        if (text.empty()) return;
        const std::uint8_t delimiter = text.front();
        const auto named = [&](ByteView part) {
            std::vector<std::uint8_t>& name = texts_.emplace_back(copied(part));
            name.insert(name.end(), marker.begin(), marker.end());
            return ByteView(name);
        };
        for (std::size_t above = 0, next = 1; next < text.size(); ++next) {
            if (text[next] != delimiter) continue;
            filter.hl = named(text.first(above + 1));
            filter.ll = named(text.subspan(above + 1, next - above - 1));
            add(filter, ObjType::directory);
            above = next;
        }
    }

    std::deque<std::vector<std::uint8_t>> texts_;
    std::vector<ObjectFilter> questions_;
    std::size_t above_ = 0, directories_ = 0;
};

}  // namespace zar
