#include "vm/described/wmi_util.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <limits>
#include <optional>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "platform/system_info.h"
#include "system/machine/cluster.h"
#include "vm/described/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestQuery = 16382;

struct Row {
    HRESULT hr;
    std::string_view name;
    Rc rc;
    std::optional<MessageNumber> message = {};  // of those after which nothing works
    bool isEnd = message.has_value();           // nothing works afterwards
};
// clang-format off
constexpr Row rows[] = {
    {S_OK,                      "S_OK",                       rc::success},
    {S_FALSE,                   "S_FALSE",                    rc::success},
    {EPT_S_NOT_REGISTERED,      "EPT_S_NOT_REGISTERED",       rc::success},
    {WBEM_E_LOCAL_CREDENTIALS,  "WBEM_E_LOCAL_CREDENTIALS",   rc::success},
    {RPC_S_SERVER_UNAVAILABLE,  "RPC_S_SERVER_UNAVAILABLE",   rc::hostNotReached},
    {E_INVALIDARG,              "E_INVALIDARG",               rc::valueMissing},
    {E_UNEXPECTED,              "E_UNEXPECTED",               rc::valueMissing},
    {DISP_E_BADINDEX,           "DISP_E_BADINDEX",            rc::valueMissing},
    {E_POINTER,                 "E_POINTER",                  rc::refused},
    {E_NOINTERFACE,             "E_NOINTERFACE",              rc::refused,              MessageNumber(2734)},
    {REGDB_E_CLASSNOTREG,       "REGDB_E_CLASSNOTREG",        rc::refused,              MessageNumber(2734)},
    {WBEM_E_FAILED,             "WBEM_E_FAILED",              rc::refused},
    {WBEM_E_NOT_FOUND,          "WBEM_E_NOT_FOUND",           rc::managedObjectMissing},
    {WBEM_E_ACCESS_DENIED,      "WBEM_E_ACCESS_DENIED",       rc::managementRefused,    MessageNumber(2733)},
    {WBEM_E_OUT_OF_MEMORY,      "WBEM_E_OUT_OF_MEMORY",       rc::noMemory},
    {WBEM_E_INVALID_PARAMETER,  "WBEM_E_INVALID_PARAMETER",   rc::refused},
    {WBEM_E_INVALID_NAMESPACE,  "WBEM_E_INVALID_NAMESPACE",   rc::namespaceMissing,     MessageNumber(2334)},
    {WBEM_E_INVALID_CLASS,      "WBEM_E_INVALID_CLASS",       rc::managedObjectMissing},
    {WBEM_E_TRANSPORT_FAILURE,  "WBEM_E_TRANSPORT_FAILURE",   rc::managementLost,       std::nullopt, true},
    {WBEM_E_INVALID_QUERY,      "WBEM_E_INVALID_QUERY",       rc::invalidQuery},
    {WBEM_E_INVALID_METHOD,     "WBEM_E_INVALID_METHOD",      rc::methodMissing},
    {WBEM_E_INVALID_METHOD_PARAMETERS, "WBEM_E_INVALID_METHOD_PARAMETERS", rc::invalidParameter},
    {WBEM_E_SHUTTING_DOWN,      "WBEM_E_SHUTTING_DOWN",       rc::managementEnds,       MessageNumber(2335)},
    {WBEM_E_INVALID_OBJECT_PATH, "WBEM_E_INVALID_OBJECT_PATH", rc::managedObjectMissing},
    {WBEM_E_BUFFER_TOO_SMALL,   "WBEM_E_BUFFER_TOO_SMALL",    rc::valueTooWide},
    {WBEM_E_METHOD_NOT_IMPLEMENTED, "WBEM_E_METHOD_NOT_IMPLEMENTED", rc::methodMissing},
    {WBEM_E_METHOD_DISABLED,    "WBEM_E_METHOD_DISABLED",     rc::methodMissing},
};
// clang-format on

template <class Number>
Rc getNumber(const ManagementObject& object, std::u16string_view name, Number& value) {
    const ManagementValue* const found = object.find(name);
    if (!found || std::holds_alternative<std::monostate>(*found)) return rc::valueMissing;
    const auto* const number = std::get_if<std::uint64_t>(found);
    if (!number) return rc::wrongValueType;
    if (*number > std::numeric_limits<Number>::max()) return rc::valueTooWide;
    value = static_cast<Number>(*number);
    return {};
}

template <class Value>
Rc getValue(const ManagementObject& object, std::u16string_view name, Value& value) {
    const ManagementValue* const found = object.find(name);
    if (!found || std::holds_alternative<std::monostate>(*found)) return rc::valueMissing;
    const auto* const its = std::get_if<Value>(found);
    if (!its) return rc::wrongValueType;
    value = *its;
    return {};
}

}  // namespace

Rc ProcessWMIRetCode::ProcessRetCode(std::string_view step, HRESULT hr) {
    const auto* const row = std::ranges::find(rows, hr, &Row::hr);
    const bool isKnown = row != std::end(rows);
    const Rc rc = isKnown ? row->rc : rc::refused;
    if (rc.ok()) return {};
    ZAR_TRACE(TR_WMI, "%s: %s 0x%x, rc = %d\n", step, isKnown ? row->name : "failed with error code",
              static_cast<std::uint32_t>(hr), rc);
    broken_ = broken_ || (isKnown && row->isEnd);
    if (isKnown && !row->message) return rc;
    const std::u16string text =
        isKnown ? nlMsgTextW(*row->message, row->name) : nlMsgTextW(1078, static_cast<std::uint32_t>(hr));
    if (isKnown) static_cast<void>(errorLogWrite(text));
    psReportEventText(text, EventSeverity::error, EventSource::client);
    return rc;
}

Rc WMIUtil::ConnectNamespace(std::u16string_view path, Missing missing, std::u16string_view user,
                             std::u16string_view password) {
    if (path.empty() || user.empty() != password.empty()) return rc::invalidParameter;
    services_.reset();
    std::shared_ptr<ManagementNamespace> opened;
    const HRESULT hr = connectManagement(path, opened);
    if (hr < 0 && missing == Missing::isQuiet) return rc::namespaceMissing;
    if (const Rc rc = ProcessRetCode("WMIUtil::ConnectNamespace()", hr); rc.failed()) return rc;
    if (!opened) return rc::refused;
    services_ = std::move(opened);
    serverName_ = computerName();
    return {};
}

Rc WMIUtil::GetObject(std::u16string_view path, ManagementRef& object) {
    if (path.empty()) return rc::invalidParameter;
    if (!services_) return rc::managementBroken;
    const Rc rc = ProcessRetCode("WMIUtil::GetObject()", services_->get(path, object));
    return rc.ok() && !object ? rc::managedObjectMissing : rc;
}

std::u16string WMIUtil::ConvertMatchString(std::u16string_view match) {
    std::u16string text;
    for (const char16_t unit : match) {
        switch (unit) {
            case u'%':
            case u'_':
            case u'[':
                (text += u'[') += unit, text += u']';
                break;
            case u'*':
                text += u'%';
                break;
            case u'?':
                text += u'_';
                break;
            default:
                text += unit;
        }
    }
    return quoted(text);
}

std::u16string WMIUtil::quoted(std::u16string_view text) {
    std::u16string out;
    for (const char16_t unit : text) {
        if (unit == u'\'' || unit == u'\\') out += u'\\';
        out += unit;
    }
    return out;
}

Rc WMIUtil::PerformQuery(std::u16string_view query, std::vector<ManagementRef>& found) {
    if (query.empty()) return rc::invalidParameter;
    if (query.size() > longestQuery) return rc::queryTooLong;
    if (!services_) return rc::managementBroken;
    return ProcessRetCode("WMIUtil::PerformQuery()", services_->query(query, found));
}

Rc WMIUtil::EnumerateObjectsOfClass(std::u16string_view className, std::vector<ManagementRef>& found) {
    return className.empty() ? rc::invalidParameter
                             : PerformQuery(u"select * from " + std::u16string(className), found);
}

Rc WMIUtil::follow(std::u16string_view what, std::u16string_view path, std::u16string_view where,
                   std::vector<ManagementRef>& found) {
    if (path.empty()) return rc::invalidParameter;
    return PerformQuery(formatText(u"%s of {%s}%s%s", what, path, where.empty() ? u"" : u" Where", where),
                        found);
}

Rc WMIUtil::AssociationQuery(std::u16string_view path, std::u16string_view association,
                             std::u16string_view result, std::vector<ManagementRef>& found) {
    std::u16string where;
    if (!association.empty()) where.append(u" AssocClass=").append(association);
    if (!result.empty()) where.append(u" ResultClass=").append(result);
    return follow(u"associators", path, where, found);
}

Rc WMIUtil::ReferenceQuery(std::u16string_view path, std::u16string_view result,
                           std::vector<ManagementRef>& found) {
    return follow(u"references", path, result.empty() ? u"" : u" ResultClass=" + std::u16string(result),
                  found);
}

Rc WMIUtil::ExecuteMethod(std::u16string_view path, std::u16string_view method, const ManagementObject& in,
                          ManagementObject& out) {
    if (path.empty() || method.empty()) return rc::invalidParameter;
    if (!services_) return rc::managementBroken;
    return ProcessRetCode("WMIUtil::ExecuteMethod()", services_->call(path, method, in, out));
}

Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name, std::u16string& value) {
    return getValue(object, name, value);
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name, std::uint16_t& value) {
    return getNumber(object, name, value);
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name, std::uint32_t& value) {
    return getNumber(object, name, value);
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name, std::uint64_t& value) {
    return getNumber(object, name, value);
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name, ManagementRef& value) {
    return getValue(object, name, value);
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name,
                            std::vector<std::u16string>& values) {
    std::vector<std::u16string> its;
    const Rc rc = getValue(object, name, its);
    values.insert(values.end(), its.begin(), its.end());
    return rc;
}
Rc WMIProperty::GetProperty(const ManagementObject& object, std::u16string_view name,
                            std::vector<std::uint32_t>& values) {
    std::vector<std::uint64_t> its;
    const Rc rc = getValue(object, name, its);
    for (const std::uint64_t number : its) values.push_back(static_cast<std::uint32_t>(number));
    return rc;
}

Rc WMIProperty::PutProperty(ManagementObject& object, std::u16string_view name, ManagementValue value) {
    if (name.empty()) return rc::invalidParameter;
    ManagementValue& its = object.properties[std::u16string(name)];
    if (its.index() != 0 && its.index() != value.index()) return rc::wrongValueType;
    its = std::move(value);
    return {};
}

Rc ManagementCounts::count(std::u16string_view nameSpace, std::u16string_view query, std::size_t& objects) {
    WMIUtil service;
    std::vector<ManagementRef> found;
    Rc rc = service.ConnectNamespace(nameSpace, WMIUtil::Missing::isQuiet);
    if (rc.ok()) rc = service.PerformQuery(query, found);
    objects = found.size();
    return rc;
}

bool IsPathOnCluster(std::u16string_view path) {
    return clusterSharedVolume(path).has_value();
}

Rc psConvertUTCTimeStringToGMT(std::u16string_view text, dsDate& time) {
    constexpr std::size_t digits = 14, offsetAt = 21, whole = 25;
    if (text.size() != whole || (text[offsetAt] != u'+' && text[offsetAt] != u'-')) return rc::refused;
    const dsHostDate local = dateToHost(dateFromWString(text.substr(0, digits)));
    if (!hostDateIsValid(local)) return rc::refused;
    const std::int32_t offset = StrToL(text.substr(offsetAt + 1)) * (text[offsetAt] == u'-' ? -1 : 1);

    using namespace std::chrono;
    const sys_days day = year_month_day(year(local.year), month(local.month), std::chrono::day(local.day));
    const sys_seconds moment =
        day + hours(local.hour) + minutes(local.minute) + seconds(local.second) - minutes(offset);
    const year_month_day date(floor<days>(moment));
    const hh_mm_ss clock(moment - floor<days>(moment));
    time = dateFromHost({static_cast<std::uint16_t>(static_cast<int>(date.year())),
                         static_cast<std::uint8_t>(static_cast<unsigned>(date.month())),
                         static_cast<std::uint8_t>(static_cast<unsigned>(date.day())),
                         static_cast<std::uint8_t>(clock.hours().count()),
                         static_cast<std::uint8_t>(clock.minutes().count()),
                         static_cast<std::uint8_t>(clock.seconds().count())});
    return {};
}

std::u16string managementTime(const dsDate& utc) {
    return dateToWString(utc) + u".000000+000";
}

}  // namespace zar
