#include "wire/verb_dates.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string_view>
#include <vector>

#include "base/text/dates.h"
#include "wire/all_verbs.h"
#include "wire/verb_reader.h"

namespace zar {
namespace {

bool isMoment(const dsDate& date) {
    return date.month != 0 && date.day != 0 && date.year() != neverDate.year();
}

using Turn = dsDate (*)(const dsDate&);

// Reads a verb, and turns its dates where they stand.
class DateTurner : public VerbReader {
public:
    DateTurner(const VerbReader& reader, std::span<std::uint8_t> verb, Turn turn)
        : VerbReader(reader), verb_(verb), turn_(turn) {}

    using VerbReader::operator();
    void operator()(const char* name, dsDate& date) {
        const std::size_t at = position();
        VerbReader::operator()(name, date);
        if (position() == at || name == std::string_view("gmtDate")) return;
        const dsDate::Bytes turned = turn_(date).bytes();
        std::memcpy(verb_.data() + at, turned.data(), turned.size());
    }

private:
    std::span<std::uint8_t> verb_;
    Turn turn_;
};

// Tells which verbs have dates at all.
struct HasDate {
    bool found = false;

    template <class... Field>
    void operator()(Field&&...) {
        found = found || (std::is_same_v<std::remove_cvref_t<Field>, dsDate> || ...);
    }
    template <class... Field>
    void later(Field&&...) {}
    void place() {}
    void reserved(std::size_t) {}
    void variableArea(std::size_t) {}
    void dataOffset(const char*, std::size_t) {}
    template <class T>
    void ahead(std::size_t, T&) {}
    void rest(const char*, ByteView&) {}
};

struct DatedVerb {
    std::uint32_t code;
    void (*turnDates)(const VerbView&, std::span<std::uint8_t> verb, Turn);
};

template <class Verb>
void turnDatesOf(const VerbView& view, std::span<std::uint8_t> verb, Turn turn) {
    DateTurner turner(VerbReader(view, Verb::code, Verb::fixedPart), verb, turn);
    Verb().fields(turner);
}

const std::vector<DatedVerb>& datedVerbs() {
    static const std::vector<DatedVerb> verbs = [] {
        std::vector<DatedVerb> all;
        verb::All::forEach([&]<class Verb> {
            HasDate dates;
            Verb().fields(dates);
            if (dates.found) all.push_back({Verb::code, turnDatesOf<Verb>});
        });
        std::ranges::sort(all, {}, &DatedVerb::code);
        return all;
    }();
    return verbs;
}

}  // namespace

std::int64_t utcDateToTime(const dsDate& date) {
    std::tm time = dateToTm(date);
    return timegm(&time);
}
dsDate utcDateFromTime(std::int64_t seconds) {
    const std::time_t time = seconds;
    std::tm fields{};
    return gmtime_r(&time, &fields) ? dateFromTm(fields) : dsDate();
}

dsDate localFromUtc(const dsDate& date) {
    // Answers come in the order in which objects were stored: most repeat the last second.
    thread_local dsDate last, local;
    if (!isMoment(date)) return date;
    if (date != last) {
        local = dateFromTime(utcDateToTime(date));
        last = date;
    }
    return local;
}
dsDate utcFromLocal(const dsDate& date) {
    return isMoment(date) ? utcDateFromTime(dateToTime(date)) : date;
}

void turnDates(std::span<std::uint8_t> verb, Turn turn) {
    const std::optional<VerbView> view = VerbView::of(verb);
    if (!view) return;
    const std::vector<DatedVerb>& verbs = datedVerbs();
    const auto found = std::ranges::lower_bound(verbs, view->code(), {}, &DatedVerb::code);
    if (found == verbs.end() || found->code != view->code()) return;
    found->turnDates(*view, verb, turn);
}

}  // namespace zar
