/*
 * Remembers which areas of each disk changed from one change id to the next, and joins them for
 * whoever asks with an older id. Each step holds the id it starts from; it ends where the next
 * step starts, the newest one at last_. add appends a step, since walks from the step with the
 * asked id to the newest, and write and read carry everything through a text file with a checksum.
 * Wherever the chain has a gap the answer is nullopt, which is not the same as an empty list: that
 * one says nothing has changed.
 */
#include "vm/host/change_steps.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <sstream>
#include <utility>

#include "base/crc32.h"
#include "vm/host/state_files.h"

namespace zar {
namespace {

// Changes of years of nights. Who has an older id gets the whole disk.
constexpr std::size_t mostSteps = 1000;
constexpr std::string_view title = "changes 1";

// The line is compared as a whole, its newline included, so a file cut off or continued after the
// sum does not match either.
std::string sumOf(const std::string& text) {
    return "sum " +
           std::to_string(crc32c({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, 0)) +
           '\n';
}

}  // namespace

// Both lists must be sorted by start. Areas that overlap or touch become one: {0, 8} and {8, 8}
// give {0, 16}. The larger end counts, so {0, 10} with {2, 3} inside stays {0, 10}.
Areas joined(const Areas& a, const Areas& b) {
    Areas all;
    all.reserve(a.size() + b.size());
    std::ranges::merge(a, b, std::back_inserter(all), {}, &vmExtent::start, &vmExtent::start);
    Areas areas;
    for (const vmExtent& area : all) {
        if (!areas.empty() && areas.back().end() >= area.start)
            areas.back().count = std::max(areas.back().end(), area.end()) - areas.back().start;
        else
            areas.push_back(area);
    }
    return areas;
}

void ChangeSteps::add(ChangeId to, std::vector<DiskChange> changes) {
    std::map<std::string, std::uint64_t> sizes;
    for (DiskChange& change : changes) {
        sizes[change.disk] = change.size;
        // A disk that was not there last time has nothing to be compared with and loses its areas.
        // One that grew from 100 to 150 gets {100, 50} added, whatever the caller reported.
        const auto before = sizes_.find(change.disk);
        if (before == sizes_.end())
            change.areas.reset();
        else if (change.areas && before->second < change.size)  // it has grown
            change.areas = joined(*change.areas, {{before->second, change.size - before->second}});
    }
    // From here on each change in a step has areas, and since and write dereference them without
    // asking. A disk dropped here is missing from the step, which makes since return nullopt for
    // ids from before.
    std::erase_if(changes, [](const DiskChange& change) { return !change.areas; });
    if (changes.empty())
        steps_.clear();  // nobody can ask about anything before
    else
        steps_.push_back({last_, std::move(changes)});
    // One step is added per call, so taking away one is enough. Its id is then no longer found.
    if (steps_.size() > mostSteps) steps_.erase(steps_.begin());
    // Only now, since the step above needed the old id as its start.
    last_ = std::move(to);
    sizes_ = std::move(sizes);
}

std::optional<Areas> ChangeSteps::since(const ChangeId& id, const std::string& disk) const {
    // A history without steps has an empty last_, which an empty id would equal; that would pass
    // for "nothing changed".
    if (id.empty() || !sizes_.contains(disk)) return std::nullopt;
    if (id == last_) return Areas();
    // With steps from A and B and last_ at C, A joins both steps and B takes the second alone.
    auto step = std::ranges::find(steps_, id, &Step::from);
    if (step == steps_.end()) return std::nullopt;
    Areas areas;
    for (; step != steps_.end(); ++step) {
        const auto change = std::ranges::find(step->changes, disk, &DiskChange::disk);
        if (change == step->changes.end()) return std::nullopt;
        areas = joined(areas, *change->areas);
    }
    return areas;
}

// Lines: the title, the last id, "size SIZE NAME" for each disk, "from ID" for each step, "disk NAME" and
// "START COUNT" for each area, and in the end a checksum of all that.
Rc ChangeSteps::write(const std::string& file) const {
    std::string text = std::string(title) + "\nlast " + last_ + '\n';
    for (const auto& [disk, size] : sizes_) text += "size " + std::to_string(size) + ' ' + disk + '\n';
    for (const Step& step : steps_) {
        text += "from " + step.from + '\n';
        for (const DiskChange& change : step.changes) {
            text += "disk " + change.disk + '\n';
            for (const vmExtent& area : *change.areas)
                text += std::to_string(area.start) + ' ' + std::to_string(area.count) + '\n';
        }
    }
    return replaceStateFile(file, text + sumOf(text));
}

ChangeSteps ChangeSteps::read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(in), {});
    const std::size_t sum = text.rfind("sum ");
    if (!text.starts_with(title) || sum == text.npos || text.substr(sum) != sumOf(text.substr(0, sum)))
        return {};
    ChangeSteps steps;
    std::istringstream lines(text.substr(title.size(), sum - title.size()));
    // A word that is no keyword is the start of an area. Each back() relies on the order in which
    // write puts the lines: a step before its disks, a disk before its areas.
    for (std::string word; lines >> word;) {
        if (word == "last") {
            lines >> steps.last_;
        } else if (word == "size") {
            std::uint64_t size = 0;
            lines >> size >> word;
            steps.sizes_[word] = size;
        } else if (word == "from") {
            lines >> steps.steps_.emplace_back().from;
        } else if (word == "disk") {
            DiskChange& change = steps.steps_.back().changes.emplace_back();
            lines >> change.disk;
            // Set even if no area follows: the disk is known and unchanged, not unknown.
            change.areas.emplace();
        } else {
            vmExtent& area = steps.steps_.back().changes.back().areas->emplace_back();
            area.start = std::stoull(word);
            lines >> area.count;
        }
    }
    return steps;
}

}  // namespace zar
