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

// Finds the dates of a verb by the sizes of the fields in front of them.
class DateTurner {
public:
    DateTurner(const VerbView& view, std::span<std::uint8_t> verb, std::size_t fixedPart, Turn turn)
        : read_(view, view.code(), fixedPart),
          verb_(verb),
          turn_(turn),
          shift_(view.headerSize() - verbHeaderSize(view.code())),
          at_(view.headerSize()),
          end_(std::min(fixedPart + shift_, view.size())) {}

    template <class T>
    void operator()(const char* name, T& value) {
        read_(name, value);
        if constexpr (std::is_same_v<T, dsDate>)
            if (at_ + sizeof(dsDate) <= end_ && name != std::string_view("gmtDate")) {
                const dsDate::Bytes turned = turn_(value).bytes();
                std::memcpy(verb_.data() + at_, turned.data(), turned.size());
            }
        at_ += sizeOf(value);
    }
    template <class T>
    void operator()(const char* name, const char* second, T& value) {
        read_(name, second, value);
        at_ += sizeOfPair(value);
    }
    template <class... Field>
    void later(Field&&... field) {
        (*this)(field...);
    }
    void place() {}
    void reserved(std::size_t count) {
        read_.reserved(count);
        at_ += count;
    }
    void variableArea(std::size_t start) {
        read_.variableArea(start);
        if (start != 0) end_ = std::min(end_, start + shift_);
    }
    void dataOffset(const char* name, std::size_t start) {
        end_ = std::min(end_, read_.dataOffset(name, start) + shift_);
        at_ += sizeof(std::uint16_t);
    }
    template <class T>
    void ahead(std::size_t offset, T& value) {
        read_.ahead(offset, value);
    }
    void rest(const char*, ByteView&) {}

private:
    static constexpr std::size_t pointer = 4;  // offset and length of what stands in the variable area

    template <class T>
    static constexpr std::size_t sizeOf(const T&) {
        if constexpr (std::is_integral_v<T> || std::is_enum_v<T> || std::is_same_v<T, dsDate>)
            return sizeof(T);
        else
            return pointer;
    }
    template <class T, std::size_t count>
    static constexpr std::size_t sizeOf(const std::array<T, count>&) {
        return count * sizeof(T);
    }
    template <class Function>
    static constexpr std::size_t sizeOf(const FunctionMap<Function>&) {
        return FunctionMap<Function>::size / 8;
    }
    static constexpr std::size_t sizeOfPair(const std::uint64_t&) { return sizeof(std::uint64_t); }
    template <class Format>
    static constexpr std::size_t sizeOfPair(const EntryList<Format>&) {
        return sizeof(std::uint32_t) + pointer;
    }
    template <class Start>
    static constexpr std::size_t sizeOfPair(const NameQualifier<Start>&) {
        return sizeof(std::uint16_t) + sizeof(Start);
    }

    VerbReader read_;
    std::span<std::uint8_t> verb_;
    Turn turn_;
    std::size_t shift_, at_, end_;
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
    DateTurner turner(view, verb, Verb::fixedPart, turn);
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
