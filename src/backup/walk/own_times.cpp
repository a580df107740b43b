/*
 * Keeps a list of runs as lines of two hexadecimal FILETIME values, and tells whether a moment
 * lies outside them. The constructor of OwnTime adds a line with an end of 0, its destructor
 * another with the same begin and the real end, and read() joins the two. OwnTimes reads the list
 * once, when it is made.
 */
#include "backup/walk/own_times.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "base/current.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "platform/files/shared_lines.h"
#include "platform/machine.h"
#include "platform/text/parts.h"
#include "platform/time.h"

namespace zar {
namespace {

std::uint64_t now() {
    return fromUnixSeconds(dateToTime(dateGetCurrent()));
}

bool open(SharedLines& file, std::string& text) {
    const Machine* const machine = current<Machine>();
    return machine && file.open(machine->file("backup-times"), text);
}

std::string lineOf(std::uint64_t from, std::uint64_t to) {
    return formatNarrow("%llx %llx\n", from, to);
}

}  // namespace

std::vector<OwnTimes::Time> OwnTimes::read(const std::string& text) {
    std::vector<Time> times;
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = takePart(rest, '\n');
        Time time;
        const char* const end = line.data() + line.size();
        const auto from = std::from_chars(line.data(), end, time.from, 16);
        // The test against end has to stand before the pointer is read. A line that doesn't parse
        // is passed over and the rest still count.
        if (from.ec != std::errc() || from.ptr == end || *from.ptr != ' ') continue;
        if (std::from_chars(from.ptr + 1, end, time.to, 16).ec != std::errc()) continue;
        // "a 0", "b 0", "a c" become (a, c) and (b, 0): an end goes to the entry that its begin
        // left, which keeps the order of the begins. An end without a begin becomes an entry of
        // its own.
        const auto begun = std::ranges::find_if(
            times, [&](const Time& other) { return other.from == time.from && other.to == 0; });
        if (time.to != 0 && begun != times.end())
            begun->to = time.to;
        else
            times.push_back(time);
    }
    return times;
}

OwnTimes::OwnTimes() {
    SharedLines file;
    std::string text;
    if (open(file, text)) times_ = read(text);
    // Of a killed run nobody knows how long it went on.
    for (std::size_t i = 0; i < times_.size(); ++i)
        if (times_[i].to == 0) times_[i].to = i + 1 < times_.size() ? times_[i + 1].from : now();
}

// With runs of 10 to 20 and 30 to 40, the moments 25 and 50 are foreign, while 5, 20 and 30 are
// not.
bool OwnTimes::isForeign(std::uint64_t moment) const {
    return !times_.empty() && moment > times_.front().from &&
           std::ranges::none_of(times_,
                                [&](const Time& time) { return time.from <= moment && moment <= time.to; });
}

OwnTime::OwnTime() : from_(now()) {
    SharedLines file;
    std::string text;
    if (open(file, text)) (void)file.add(lineOf(from_, 0));
}

OwnTime::~OwnTime() {
    constexpr std::size_t many = 2000;
    SharedLines file;
    std::string text;
    if (!open(file, text)) return;
    (void)file.add(lineOf(from_, now()));
    const std::vector<OwnTimes::Time> times = OwnTimes::read(text);
    if (times.size() < many) return;
    // Who backs up has compared what was foreign long ago.
    std::string lines;
    // Of 2000 entries those from 1000 on stay. The text was read before the end of this run was
    // added, so its own entry gets the end here. Other open ones keep their 0, for their end lines
    // still to come.
    for (std::size_t i = many / 2; i < times.size(); ++i)
        lines += lineOf(times[i].from, times[i].from == from_ ? now() : times[i].to);
    (void)file.replace(lines);
}

}  // namespace zar
