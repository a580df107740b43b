/*
 * Keeps a file of paths with pattern-like characters that were used as plain names, and answers
 * whether a path is among them. noteMeantName reads the file, sets today's day for the parts
 * concerned and replaces the file when something has changed; wasMeantAsName reads it anew for
 * each question. Both go through namesIn, which leaves out old entries, so these vanish from the
 * file with the next write.
 */
#include "platform/names/meant_names.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "platform/machine.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::int64_t keptDays = 30;
constexpr std::u16string_view marks = u"[\xF02A\xF03F\xF03A";  // "*", "?" and ":" as letters of a name

std::int64_t today() {
    using namespace std::chrono;
    return duration_cast<days>(system_clock::now().time_since_epoch()).count();
}

// Each with the day on which a line has meant it last.
std::map<std::string, std::int64_t> namesIn(const std::string& file) {
    std::string text;
    std::map<std::string, std::int64_t> names;
    if (readWholeFile(file, text) != 0) return names;
    for (std::string_view rest = text; !rest.empty();) {
        // A line is a day, a space and the name. takePart leaves in name what follows the first
        // space, so names with spaces stay whole. An entry of day 100 counts up to day 130.
        std::string_view name = takePart(rest, '\n');
        std::int64_t day = 0;
        if (readNumber(takePart(name, ' '), day) && day + keptDays >= today()) names.emplace(name, day);
    }
    return names;
}

// Held from reading the file to replacing it, or one thread would write back a list without the
// name that another has just added.
std::mutex oneAtATime;

}  // namespace

void noteMeantName(std::u16string_view path) {
    const Machine* const machine = current<Machine>();
    if (!machine || path.find_first_of(marks) == path.npos) return;
    const std::lock_guard lock(oneAtATime);
    const std::string file = machine->file("meant-names");
    std::map<std::string, std::int64_t> names = namesIn(file);
    bool isNew = false;
    // The path is cut before its backslashes. C:\a[1]\b has the parts C:, \a[1] and \b; the second
    // has a mark, so C:\a[1] is noted.
    for (std::size_t end = 0; end < path.size();) {
        const std::size_t begin = end;
        end = std::min(path.find(u'\\', begin + 1), path.size());
        if (path.substr(begin, end - begin).find_first_of(marks) == path.npos) continue;
        // A new name starts with day 0, which differs from today and so causes a write.
        std::int64_t& day = names[toUtf8(path.substr(0, end))];
        isNew |= day != today();
        day = today();
    }
    if (!isNew) return;
    std::string text;
    for (const auto& [name, day] : names) text += std::to_string(day) + ' ' + name + '\n';
    (void)replaceFile(file, text, 0600);  // a home that takes no files has no lines that delete
}

bool wasMeantAsName(std::u16string_view path) {
    const Machine* const machine = current<Machine>();
    return machine && namesIn(machine->file("meant-names")).contains(toUtf8(path));
}

}  // namespace zar
