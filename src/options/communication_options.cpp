// The options of the way to the server: method and buffer sizes, web ports.
#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/table/option_callbacks.h"
#include "platform/table.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

constexpr OptionKeyword commMethods[] = {
    {u"TCPIP", 3, static_cast<int>(CommMethod::tcpip)},
    {u"V6TCPIP", 3, static_cast<int>(CommMethod::v6Tcpip)},
    {u"NAMEDPIPES", 4, static_cast<int>(CommMethod::namedPipes)},
    {u"SHAREDMEM", 5, static_cast<int>(CommMethod::sharedMem)},
    {u"TSMEM", 3, static_cast<int>(CommMethod::tsMem)},
};

constexpr std::int64_t largestSocketBuffer = 2048;  // kilobytes; more is not given by the system

Rc readMethod(OptionValue& value) {
    std::u16string word(StrGetToken(value.text));
    StrUpr(word);
    const std::optional<std::int64_t> method = optKeywordValue(commMethods, word);
    const bool storageAgent = value.row.id == OptionId::lanFreeCommMethod;
    if (!method || (storageAgent && *method == static_cast<int>(CommMethod::tsMem))) return rc::optionInvalid;
    if (value.store()) value.row.field->setNumber(value.options(), *method);
    return rc::success;
}

Rc readSocketBuffer(OptionValue& value, std::int64_t given) {
    const std::int64_t allowed = std::clamp<std::int64_t>(given, 0, largestSocketBuffer);
    if (allowed != given && value.row.id == OptionId::tcpWindowSize) {
        nlPrintf(5245, given, allowed);
    } else if (allowed != given) {
        const std::string text = formatNarrow(
            "TCPSENDBUFFSIZE value specified %d is not supported by OS. It will be set to the allowed size - "
            "%d.\n",
            given, allowed);
        (void)errorLogWrite(text);
        ZAR_TRACE(TR_CONFIG, "%s", text);
    }
    if (value.store()) value.row.field->setNumber(value.options(), allowed * 1024);
    return rc::success;
}

}  // namespace

Rc optCommMethodCallback(OptionValue& value) {
    const OptionId id = value.row.id;
    if (id == OptionId::commMethod || id == OptionId::lanFreeCommMethod) return readMethod(value);

    const std::optional<std::int64_t> kilobytes = optReadNumber(value.text);
    if (!kilobytes || *kilobytes < 0) return rc::optionInvalid;
    if (id != OptionId::tcpBuffSize) return readSocketBuffer(value, *kilobytes);

    if (*kilobytes < 1 || *kilobytes > 512) return rc::optionInvalid;
    // A verb buffer is never larger than this.
    if (value.store()) value.options().tcpBuffSize = std::min<std::uint32_t>(*kilobytes * 1024, 524287);
    return rc::success;
}

Rc optWebPortsCallback(OptionValue& value) {
    const std::u16string list = optCommaToBlank(value.text);
    std::u16string_view rest = list;
    std::array<std::int32_t, 2> ports{};
    for (std::int32_t& port : ports) {
        const std::optional<std::int64_t> number = optReadNumber(rest);
        if (!number || (*number != 0 && (*number < 1000 || *number > 32767))) return rc::optionInvalid;
        port = static_cast<std::int32_t>(*number);
    }
    if (value.store()) value.options().webPorts = ports;
    return rc::success;
}

std::u16string_view optCommMethodWord(CommMethod method) {
    return optKeywordToName(commMethods, static_cast<int>(method));
}

std::u16string_view optCommMethodName(CommMethod method) {
    constexpr std::pair<CommMethod, std::u16string_view> names[] = {
        {CommMethod::tcpip, u"TCP/IP"},
        {CommMethod::v6Tcpip, u"V6TCP/IP"},
        {CommMethod::namedPipes, u"Named Pipe"},
        {CommMethod::sharedMem, u"Shared Memory"},
        {CommMethod::tsMem, u"Thread Shared Memory"},
    };
    return valueIn(names, method, u"INVALID");
}

}  // namespace zar
