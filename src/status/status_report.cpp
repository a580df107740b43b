/*
 * Turns the figures and failures of a status block into one HTML page and writes it into the
 * directory of the error log. The page grows from front to back: a comment with the time and a
 * count, the head with the totals, then a table of failures if there are any. Message texts and
 * names are escaped before they enter the templates, which hold the markup.
 */
#include "status/status_report.h"

#include "base/files/file_replacement.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/trace/trace.h"
#include "platform/table.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Takes eight inserts, in the order in which statusReport() passes them.
constexpr std::string_view pageHead =
    "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.01 Transitional//EN\" "
    "\"http://www.w3.org/TR/html4/loose.dtd\">\n"
    "<html>\n<head>\n<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf8\">\n"
    "<title>%s</title>\n<style type=\"text/css\">\n"
    "h2 {color: #17497C;}\nh3 {color: #17497C;}\nbody {font-family: Arial; font-size: 14px;}\n</style>\n"
    "</head>\n<body bgcolor=#FFFFFF text=#000000>\n"
    "<h2><u>%s</u></h2>\n%s\n<h3>%s</h3>\n%s<br>\n<h3>%s</h3>\n%s<br>\n%s\n";
constexpr std::string_view tableHead =
    "<h3>%s</h3>\n<table width=75%% border=1 cellspacing=0 cellpadding=2>\n<tr>\n"
    "  <td bgcolor=#A5C3D1>%s</td>\n  <td bgcolor=#A5C3D1>%s</td>\n</tr>\n";

// Names come from the disk, so they may hold anything.
std::string escaped(std::u16string_view text) {
    constexpr std::pair<char, std::string_view> names[] = {
        {'<', "&lt;"}, {'>', "&gt;"}, {'&', "&amp;"}, {'"', "&quot;"}};
    std::string out;
    // In UTF-8 the bytes of a longer sequence are all 0x80 or above, so going byte by byte can't
    // hit one of the four by mistake. The fallback views the letter in place, hence the reference.
    for (const char& letter : toUtf8(text)) out += valueIn(names, letter, {&letter, 1});
    return out;
}

// Escapes the finished message, inserts included, so inserts must come in plain: one escaped
// beforehand would have its ampersands escaped again.
template <class... Args>
std::string text(MessageNumber message, const Args&... inserts) {
    return escaped(nlMsgTextW(message, inserts...));
}

}  // namespace

std::string statusReport(const QzcStatusBlock& block) {
    const dsHostDate now = dateToHost(dateGetCurrent());
    std::string page = formatNarrow("<!-- %d %d %d %d %d %d %d -->\n", now.year, now.month, now.day, now.hour,
                                    now.minute, now.second, block.total.objectsSent);
    // From microseconds, the fraction dropped: 90.9e6 gives 90, shown as 1 minute and 30 seconds.
    const auto seconds = static_cast<std::uint32_t>(block.elapsedTime / 1e6);
    const auto failures = static_cast<std::uint32_t>(block.failures.size());
    const std::string summary =
        block.runName.empty()
            ? text(11618, failures, seconds / 60, seconds % 60, block.total.objectsSent)
            : text(11617, block.runName, failures, seconds / 60, seconds % 60, block.total.objectsSent);
    page += formatNarrow(pageHead, text(11627), text(11615), text(11616), text(11628), summary, text(11629),
                         text(11619, utFormatByteCount(block.total.bytesTransferred)),
                         text(11625, utFormatRate(block.total.bytesTransferred, block.elapsedTime)));
    if (!block.failures.empty()) {
        page += formatNarrow(tableHead, text(11661), text(11622), text(11624));
        for (const FailureEntry& failure : block.failures)
            page += formatNarrow("<tr>\n   <td>%s</td>\n   <td>%s</td>\n</tr>\n", escaped(failure.name),
                                 escaped(failure.text));
        page += formatNarrow("</table>\n<br>\n<A HREF=\"%s\">%s</a>\n", "zarerror.log", text(11626));
    }
    return page + "</body>\n</html>\n";
}

void writeStatusReport(const QzcStatusBlock& block, std::u16string_view errorLogName) {
    // Keeps the last backslash. Without one, rfind() gives npos, adding 1 wraps to 0 and the
    // directory is empty, so the report gets a bare file name.
    const std::u16string_view directory = errorLogName.substr(0, errorLogName.rfind(u'\\') + 1);
    const Rc rc = replaceFile(std::u16string(directory) + u"zarreport.html", statusReport(block));
    if (rc.failed()) ZAR_TRACE(TR_GENERAL, "the status report was not written, rc = %d", rc);
}

}  // namespace zar
