/*
 * Keeps a chain of steps between snapshots and answers which areas of a disk have changed since an
 * older one. add() closes the step from the last id to the new one and replaces the picture of the
 * disks, with which the next add() compares. since() goes from the step that begins at the asked
 * id to the end of the chain and joins the areas on the way. write() and read() carry all this
 * through a text file with a checksum, and read() also takes the former title.
 */
#include "vm/host/machines/change_steps.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <sstream>
#include <utility>

#include "base/crc32.h"
#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

// Changes of years of nights. Who has an older id gets the whole disk.
constexpr std::size_t mostSteps = 1000;
constexpr std::string_view title = "changes 3", formerTitle = "changes 2";

std::string sumOf(const std::string& text) {
    return "sum " +
           std::to_string(crc32c({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, 0)) +
           '\n';
}

void putAreas(std::string& text, const Areas& areas) {
    for (const vmExtent& area : areas)
        text += std::to_string(area.start) + ' ' + std::to_string(area.count) + '\n';
}

// Of a = sectors 0 to 9 and b = 5 to 14 the inner call leaves 0 to 4, and a without these is 5 to
// 9.
Areas common(const Areas& a, const Areas& b) {
    return without(a, without(a, b));
}

}  // namespace

void ChangeSteps::add(ChangeId to, std::vector<DiskChange> changes) {
    std::map<std::string, Disk> disks;
    for (DiskChange& change : changes) {
        const auto found = disks_.find(change.disk);
        // Changes count only against the same file as at the last snapshot. An empty identity
        // matches nothing, not even another empty one.
        if (found == disks_.end() || change.identity.empty() || found->second.identity != change.identity) {
            change.areas.reset();
        } else if (change.areas) {
            const Disk& before = found->second;
            if (before.size < change.size)  // it has grown
                change.areas = joined(*change.areas, {{before.size, change.size - before.size}});
            // What was empty and still is has not changed, though a guest may have told again that it is
            // free. Of a disk that was shortened and grew again QEMU does not tell that its end is empty now.
            const Areas freed = without(before.inUse, change.inUse);
            // Say 0 to 99 were in use, now 0 to 59 and 100 to 119 are, and 50 to 139 are told: the
            // cut leaves 50 to 59 and 100 to 119, and the freed 60 to 99 come back in. Growth is
            // joined before, so that its empty part is cut off here too.
            change.areas = joined(common(*change.areas, change.inUse), freed);
        }
        // Only now may inUse be moved away, as the lines above still read it.
        disks[change.disk] = {std::move(change.identity), change.size, std::move(change.inUse),
                              std::move(change.mark), std::move(change.state)};
    }
    // A disk that is missing from a step breaks the chain for since(). Those that stay all have
    // areas, so that since() and write() need not look before they use them.
    std::erase_if(changes, [](const DiskChange& change) { return !change.areas; });
    if (changes.empty())
        steps_.clear();  // nobody can ask about anything before
    else
        steps_.push_back({last_, std::move(changes)});
    // A call adds one step at most, so dropping one is enough.
    if (steps_.size() > mostSteps) steps_.erase(steps_.begin());
    // Not earlier, for the new step begins at the id before.
    last_ = std::move(to);
    disks_ = std::move(disks);
}

// Without this the next add() would meet another identity and drop the areas. If the disk is not
// at the expected old file, nothing is altered.
void ChangeSteps::hasMoved(const std::string& disk, const std::string& from, const std::string& to) {
    const auto found = disks_.find(disk);
    if (found != disks_.end() && found->second.identity == from) found->second.identity = to;
}

std::string ChangeSteps::markOf(const std::string& disk) const {
    const auto found = disks_.find(disk);
    return found == disks_.end() ? "" : found->second.mark;
}
std::string ChangeSteps::stateOf(const std::string& disk) const {
    const auto found = disks_.find(disk);
    return found == disks_.end() ? "" : found->second.state;
}

std::optional<Areas> ChangeSteps::since(const ChangeId& id, const std::string& disk) const {
    if (id.empty() || !disks_.contains(disk)) return std::nullopt;
    // An empty list says that nothing has changed, while nullopt says that it can't be told.
    if (id == last_) return Areas();
    // With the ids A, B and last C the steps begin at A and B: asking for A joins both, asking for
    // B takes the second alone.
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

// Lines: the title, the last id, "now SIZE NAME IDENTITY" for each disk with "mark" and "state", "from ID"
// for each step with "disk NAME" for what has changed, "START COUNT" for each area of both, and in the end a
// checksum of all that.
Rc ChangeSteps::write(const std::string& file) const {
    std::string text = std::string(title) + "\nlast " + last_ + '\n';
    for (const auto& [name, disk] : disks_) {
        text += "now " + std::to_string(disk.size) + ' ' + name + ' ' + disk.identity + '\n';
        // An empty one gets no line: read() takes it with >>, which would swallow the next word
        // instead.
        if (!disk.mark.empty()) text += "mark " + disk.mark + '\n';
        if (!disk.state.empty()) text += "state " + disk.state + '\n';
        putAreas(text, disk.inUse);
    }
    for (const Step& step : steps_) {
        text += "from " + step.from + '\n';
        for (const DiskChange& change : step.changes) {
            text += "disk " + change.disk + '\n';
            putAreas(text, *change.areas);
        }
    }
    return replaceStateFile(file, text + sumOf(text));
}

ChangeSteps ChangeSteps::read(const std::string& file) {
    std::ifstream in(file, std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(in), {});
    // Only digits and a line break follow the one that write() puts last; an earlier match may be
    // part of a name.
    const std::size_t sum = text.rfind("sum ");
    const bool isFormer = text.starts_with(formerTitle);
    if ((!isFormer && !text.starts_with(title)) || sum == text.npos ||
        text.substr(sum) != sumOf(text.substr(0, sum)))
        return {};
    ChangeSteps steps;
    // Both titles have nine characters, so the size of one fits either.
    std::istringstream lines(text.substr(title.size(), sum - title.size()));
    Areas* areas = nullptr;
    Disk* now = nullptr;
    for (std::string word; lines >> word;) {
        if (word == "last") {
            lines >> steps.last_;
        } else if (word == "now") {
            std::uint64_t size = 0;
            lines >> size >> word;
            Disk& disk = steps.disks_[word];
            now = &disk;
            // Last id "abc" and disk "vda" give "abc-vda". This needs the "last" line in front of
            // the first "now".
            if (isFormer) disk.mark = steps.last_ + '-' + word;
            disk.size = size;
            // The ignored character is the space after the name; the rest of the line may be empty
            // or have spaces in it.
            std::getline(lines.ignore(), disk.identity);
            areas = &disk.inUse;
        } else if (word == "mark") {
            lines >> now->mark;
        } else if (word == "state") {
            std::getline(lines.ignore(), now->state);
        } else if (word == "from") {
            lines >> steps.steps_.emplace_back().from;
        } else if (word == "disk") {
            DiskChange& change = steps.steps_.back().changes.emplace_back();
            lines >> change.disk;
            // Areas go to the list opened last. The pointer is set anew for each disk, since a
            // growing vector may move its elements.
            areas = &change.areas.emplace();
        } else {
            vmExtent& area = areas->emplace_back();
            area.start = std::stoull(word);
            lines >> area.count;
        }
    }
    return steps;
}

}  // namespace zar
