// The options that say as which node the client signs on.
#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/text/strings.h"
#include "options/codes.h"
#include "options/node_name.h"
#include "options/table/option_callbacks.h"
#include "platform/system_info.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"
#include "system/machine/users.h"

namespace zar {
namespace {

constexpr std::size_t longestNodeName = 64;

Rc readNodeName(OptionValue& value, std::u16string& name) {
    if (const Rc rc = optReadWord(value.text, name); rc.failed()) return rc;
    if (name.empty() || name.size() > longestNodeName) return rc::optionInvalid;
    // Put in capitals before it is stored or compared, so names that differ in case are one node.
    StrUpr(name);
    return optIsNodeName(name) ? rc::success : rc::nodeNameInvalid;
}

}  // namespace

bool optIsNodeName(std::u16string_view name) {
    return !name.empty() && name.size() <= longestNodeName &&
           std::ranges::all_of(name, [](char16_t c) { return c != u'*' && c != u'#' && CharIsPrint(c); });
}

std::u16string optComputerName() {
    std::array<WCHAR, 256> name{};
    // Goes in as the buffer's size and comes back as the name's length without its null.
    DWORD size = name.size();
    if (!GetComputerNameW(name.data(), &size)) return {};
    std::u16string upper(name.data(), size);
    StrUpr(upper);
    return upper;
}

std::u16string optOwnNodeName() {
    constexpr std::size_t longestUser = longestNodeName / 2;
    std::u16string user;
    if (psGetOwnerEx(user).failed()) return optComputerName();
    // Without a backslash rfind gives npos, and npos + 1 is 0, so the name is taken from its
    // start. "HOME\anna" gives "anna".
    user = user.substr(user.rfind(u'\\') + 1, longestUser);
    StrUpr(user);
    // The user's part is kept and the machine's is cut: with 32 characters of user, 31 of the
    // machine and the dash make 64.
    return optComputerName().substr(0, longestNodeName - 1 - user.size()) + u'-' + user;
}

void optBeOtherNode(clientOptions& options, std::u16string_view name) {
    options.virtualNodeName = options.nodeNameGiven = true;
    options.nodeName = name;
    options.passwordAccess = PasswordAccess::prompt;
    if (options.encryptKey == EncryptKey::save) options.encryptKey = EncryptKey::prompt;
}

Rc optNodeNameCallback(OptionValue& value) {
    std::u16string name;
    // When nothing is to be stored, the result of the checks is returned before the options are
    // touched.
    if (const Rc rc = readNodeName(value, name); rc.failed() || !value.store()) return rc;
    if (value.row.id != OptionId::nodeName) {
        value.row.field->setText(value.options(), name);
        return rc::success;
    }
    clientOptions& options = value.options();
    // The virtual node keeps its name: another NODENAME is ignored, except in the system file,
    // where a different one is a conflict.
    if (options.virtualNodeName) {
        if (value.input.from == optionFrom::systemFile && name != options.nodeName)
            return rc::nodeNameConflict;
    } else {
        options.nodeName = name;
    }
    options.nodeNameGiven = true;
    return rc::success;
}

Rc optVirtualNodeNameCallback(OptionValue& value) {
    std::u16string name;
    if (const Rc rc = readNodeName(value, name); rc.failed() || !value.store()) return rc;
    clientOptions& options = value.options();
    // A different NODENAME read before this is a conflict, while a virtual name given again may
    // replace the earlier one. The machine's own name is refused, as that would be no other node.
    const bool otherNodeGiven = options.nodeNameGiven && !options.virtualNodeName && name != options.nodeName;
    if (otherNodeGiven || name == optComputerName()) return rc::nodeNameConflict;
    optBeOtherNode(options, name);
    return rc::success;
}

Rc optAsNodeNameCallback(OptionValue& value) {
    std::u16string name;
    if (optReadWord(value.text, name).failed()) return rc::unmatchedQuote;
    // An editor may hand over an empty name; it is accepted and nothing is stored.
    if (name.empty() && value.source == optionSource::editor) return rc::success;
    if (name.empty() || name.size() > longestNodeName) return rc::optionInvalid;
    StrUpr(name);
    if (!optIsNodeName(name)) return rc::nodeNameInvalid;
    if (value.store()) value.options().asNodeName = name;
    return rc::success;
}

}  // namespace zar
