#include "programs/shown_names.h"

#include "base/messages.h"
#include "platform/path_map.h"
#include "platform/text.h"
#include "status/return_code_messages.h"
#include "system/unc_names.h"

namespace zar {
namespace {

std::string withoutControls(std::string text) {
    for (char& c : text)
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) c = '?';
    return text;
}

struct Advice {
    Rc rc;
    std::string_view text;
};

constexpr std::string_view whereTheServerIs =
    "Does the server run? TCPSERVERADDRESS and TCPPORT say where it is looked for.";
constexpr std::string_view whomToTrust =
    "Put the server's certificate, or that of its signer, into \"zarcert.kdb\" beside the options file.";

constexpr Advice advices[] = {
    {rc::connectionClosed, whereTheServerIs},
    {rc::serverNotResolved, whereTheServerIs},
    {rc::outOfSequence, "Does a storage server answer at TCPSERVERADDRESS and TCPPORT, or something else?"},
    {rc::tlsFailed, "Does the server speak TLS? The end of \"zarerror.log\" says more."},
    {rc::keyDatabaseMissing, whomToTrust},
    {rc::certificateUntrusted, whomToTrust},
    {rc::certificateUnknown, whomToTrust},
    {rc::certificateNamesOther, "Use the name in TCPSERVERADDRESS that the certificate was made for."},
    {Rc(2), "With -latest deleted files come back, too; 'zarc query backup FOLDER -inactive' lists them."},
    {rc::dbCorrupt,
     "The catalogue of the backups is damaged or missing; 'zarc check -repair' makes it anew."},
    {Rc(11), "The storage folder needs a larger disk, or older backups must go."},
};

}  // namespace

std::string shownPath(std::u16string_view windowsPath) {
    LocalName local;
    if (psGetNonUncName(windowsPath, local).ok() && local.sameComputer) {
        const LinuxPath path(local.path);
        if (path.error() == 0 && !path.isShortened()) return withoutControls(std::string(path.view()));
    }
    return withoutControls(toUtf8(windowsPath));
}

std::string shownPath(const ObjectNames& names) {
    const bool known = !names.fs.empty() && names.fs != u":";
    return shownPath((known ? names.fs : u"C:") + names.hl + names.ll);
}

std::string shownMessage(std::u16string_view message) {
    constexpr std::u16string_view begins = u"'C:\\";
    std::string shown;
    std::size_t start = 0, end = 0;
    while ((start = message.find(begins)) != message.npos &&
           (end = message.find(u'\'', start + begins.size())) != message.npos) {
        shown += toUtf8(message.substr(0, start + 1)) + shownPath(message.substr(start + 1, end - start - 1));
        shown += '\'';
        message.remove_prefix(end + 1);
    }
    return shown + toUtf8(message);
}

std::string failureText(Rc rc, std::string_view path, Issue issue) {
    const MessageNumber message = QzcRCMap::ccMap(rc);
    std::string text =
        issue == Issue::logged ? nlMsgTextLog(message, path, "", "") : nlMsgText(message, path, "", "");
    while (text.ends_with('\n')) text.pop_back();
    if (!path.empty() && text.find(path) == text.npos) text.append(" (").append(path).append(")");
    return text;
}

std::string_view adviceFor(Rc rc) {
    for (const Advice& advice : advices)
        if (advice.rc == rc) return advice.text;
    return {};
}

}  // namespace zar
