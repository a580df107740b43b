/*
 * Converts single dates between UTC and local time, and rewrites the dates inside a verb's bytes.
 * A table, built once by reading an empty verb of each kind, holds the places of the dates; kinds
 * whose layout depends on the sender are read again for each verb instead. turnDates finds the row
 * by the verb's code and passes each date through the function that its caller chose.
 */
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

// A month or day of 0 means no date, and the year of neverDate means never, whatever the month and
// day.
bool isMoment(const dsDate& date) {
    return date.month != 0 && date.day != 0 && date.year() != neverDate.year();
}

using Turn = dsDate (*)(const dsDate&);

// Reads a verb, and finds its dates.
class DateFinder : public VerbReader {
public:
    using VerbReader::VerbReader;

    using VerbReader::operator();
    void operator()(const char* name, dsDate& date) {
        const std::size_t at = position();
        VerbReader::operator()(name, date);
        // An unmoved position means that nothing was read. gmtDate is in UTC by its meaning and
        // must not be turned: of TimeQryResp only serverDate is noted.
        if (position() != at && name != std::string_view("gmtDate")) places.push_back(at);
    }
    template <class... Field>
    void later(Field&&... field) {
        dependsOnSender = true;
        (*this)(field...);
    }
    void variableArea(std::size_t start) {
        dependsOnSender = true;
        VerbReader::variableArea(start);
    }
    std::size_t dataOffset(const char* name, std::size_t start) {
        dependsOnSender = true;
        return VerbReader::dataOffset(name, start);
    }

    std::vector<std::size_t> places;
    bool dependsOnSender = false;
};

template <class Verb>
DateFinder findDates(const VerbView& view) {
    DateFinder dates(view, Verb::code, Verb::fixedPart);
    Verb().fields(dates);
    return dates;
}

struct DatedVerb {
    std::uint32_t code;
    // Counted from the start of the verb, header included.
    std::vector<std::size_t> places;      // in every one with the same header
    DateFinder (*find)(const VerbView&);  // null: they are known
};

const std::vector<DatedVerb>& datedVerbs() {
    static const std::vector<DatedVerb> verbs = [] {
        std::vector<DatedVerb> all;
        verb::All::forEach([&]<class Verb> {
            // Zeros as long as the fixed part are enough to reach each fixed field. Verbs without
            // dates get no row.
            std::vector<std::uint8_t> empty(Verb::fixedPart);
            putVerbHeader(empty, Verb::code, empty.size());
            const DateFinder dates = findDates<Verb>(*VerbView::of(empty));
            if (dates.dependsOnSender)
                all.push_back({Verb::code, {}, findDates<Verb>});
            else if (!dates.places.empty())
                all.push_back({Verb::code, dates.places, nullptr});
        });
        // The binary search in turnDates needs this order.
        std::ranges::sort(all, {}, &DatedVerb::code);
        return all;
    }();
    return verbs;
}

}  // namespace

std::int64_t utcDateToTime(const dsDate& date) {
    // A copy of its own, since timegm may change the fields it is given.
    std::tm time = dateToTm(date);
    return timegm(&time);
}
dsDate utcDateFromTime(std::int64_t seconds) {
    const std::time_t time = seconds;
    std::tm fields{};
    // gmtime_r gives null for a year that it cannot hold; the result is then an empty date.
    return gmtime_r(&time, &fields) ? dateFromTm(fields) : dsDate();
}

dsDate localFromUtc(const dsDate& date) {
    // Answers come in the order in which objects were stored: most repeat the last second.
    thread_local dsDate last, local;
    // Stands before the comparison, so that a missing date between two answers does not displace
    // the remembered pair.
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
    // Noted places assume the usual header for the code. If this one is 8 bytes longer, a date
    // noted at 4 lies at 12. Places just read from this verb already count its real header.
    const std::size_t longerHeader = found->find ? 0 : view->headerSize() - verbHeaderSize(found->code);
    for (const std::size_t place : found->find ? found->find(*view).places : found->places) {
        const std::size_t at = place + longerHeader;
        dsDate::Bytes date;
        // Measured against the verb and not the whole span, so that no date reaches into the bytes
        // behind it.
        if (at + date.size() > view->size()) return;
        std::memcpy(date.data(), verb.data() + at, date.size());
        date = turn(dsDate::fromBytes(date)).bytes();
        std::memcpy(verb.data() + at, date.data(), date.size());
    }
}

}  // namespace zar
