/*
 * Turns mount settings and dates into text, and filters text by a set of characters.
 */
#include "vm/mount/mount_parameters.h"

#include "base/text/format.h"

namespace zar {

std::string vmFileLevelRestoreParameter::print() const {
    return formatNarrow(
        "\nvmFileLevelRestoreParameter:\n"
        "  m_bExportFs (1=bTrue)   : %d\n"
        "  m_strExportParameter    : %s\n"
        "  m_strMountPoint         : %s\n"
        "  m_strMountTag           : %s\n",
        m_bExportFs ? 1 : 0, m_strExportParameter, m_strMountPoint, m_strMountTag);
}

// Each part is padded with zeros, so 6 May 2026, 07:08:09 becomes 2026-05-06-07_08_09 and such
// names sort by time. foldersAbove relies on this form.
std::string formatBackupDate(const dsDate& date) {
    return formatNarrow("%.4d-%.2d-%.2d-%.2d_%.2d_%.2d", date.year(), date.month, date.day, date.hour,
                        date.minute, date.second);
}

std::string keepAllowedCharacters(std::string text, std::string_view allowed) {
    std::erase_if(text, [&](char c) { return allowed.find(c) == allowed.npos; });
    return text;
}

}  // namespace zar
