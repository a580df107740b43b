/*
 * Keeps what is known of a version as text and turns it into numbers, names and dates when asked,
 * so a text that can't be read shows up as 0 or as the zero date and not as an error.
 */
#include "versions/data_container.h"

#include <algorithm>

#include "base/text/dates.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"

namespace zar {

CDataContainer::CDataContainer(std::u16string id, SnapVolumeList pairs) : matchingList(std::move(pairs)) {
    // The id is copied here because the next line moves it away.
    setProperty(LmProperty::LM_DC_ID, id);
    setProperty(LmProperty::LM_GLOBAL_UNIQUE_ID, std::move(id));
    setProperty(LmProperty::LM_DC_STATE, u"2");
}

int CDataContainer::number() const {
    const int own = leadingNumber<int>(toUtf8(getProperty(LmProperty::LM_VERSION_NUMBER)));
    return own == 0 ? numberOfId() : own;
}

int CDataContainer::numberOfId() const {
    const std::string id = toUtf8(getDcId());
    const std::size_t mark = id.find('_');
    // In "FSSNAPDC_2" the mark is at 8, so the number is read from "2".
    return mark == id.npos ? 0 : leadingNumber<int>(id.substr(mark + 1));
}

std::u16string CDataContainer::versionName() const {
    return getDcId() + u" " + getProperty(LmProperty::LM_BACKUP_DATE);
}

dsDate CDataContainer::date() const {
    return parseBackupDateString(getProperty(LmProperty::LM_BACKUP_DATE));
}

std::uint64_t numberIn(const std::u16string& property) {
    return leadingNumber<std::uint64_t>(toUtf8(property));
}

dsDate parseBackupDateString(std::u16string_view text) {
    const auto isDigit = [](char16_t unit) { return unit >= u'0' && unit <= u'9'; };
    if (text.size() != 14 || !std::ranges::all_of(text, isDigit)) return {};
    const dsDate date = dateFromWString(text);
    // Fourteen digits can still name a day that doesn't exist, such as one in month 13; that gives
    // the zero date too.
    return hostDateIsValid(dateToHost(date)) ? date : dsDate();
}

}  // namespace zar
