/*
 * Puts a time stamp into a file name before its first dot, and finds and removes such a stamp
 * again. The names are only computed here; whether one is free on the disk is for the caller to
 * find out.
 */
#include "vm/files_back/restored_names.h"

#include <algorithm>

#include "base/text/dates.h"
#include "base/text/format.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

// How long the stamp at the beginning of this text is; 0 for none.
std::size_t stampLength(std::string_view text) {
    constexpr std::string_view form = ".0000-00-00-00-00-00";
    if (text.size() < form.size()) return 0;
    // A zero in the form takes any digit, so month 99 passes as well.
    for (std::size_t i = 0; i < form.size(); ++i)
        if (form[i] == '0' ? !isAsciiDigit(text[i]) : text[i] != form[i]) return 0;
    std::size_t end = form.size();
    // "_2" belongs to the stamp, "_x" does not.
    if (end + 1 < text.size() && text[end] == '_' && isAsciiDigit(text[end + 1]))
        for (++end; end < text.size() && isAsciiDigit(text[end]);) ++end;
    return end;
}

}  // namespace

std::string stripRestoreDateSuffix(std::string_view name) {
    // When the stamp is the end, rfind gives the stamp's own dot, and both pieces join to the
    // unchanged name.
    for (std::size_t at = name.find('.'); at != name.npos; at = name.find('.', at + 1))
        if (stampLength(name.substr(at)) != 0)
            return std::string(name.substr(0, at)) + std::string(name.substr(name.rfind('.')));
    return std::string(name);
}

std::string datedRestoreName(std::string_view name, std::int64_t changed, unsigned number) {
    const dsHostDate date = dateToHost(dateFromTime(changed));
    std::string stamp = formatNarrow(".%.4d-%.2d-%.2d-%.2d-%.2d-%.2d", date.year, date.month, date.day,
                                     date.hour, date.minute, date.second);
    if (number > 0) stamp += '_' + std::to_string(number);
    // Without a dot the stamp goes to the end.
    const std::size_t dot = std::min(name.find('.'), name.size());
    return std::string(name.substr(0, dot)) + stamp + std::string(name.substr(dot));
}

}  // namespace zar
