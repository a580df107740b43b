#include "vss/component_record.h"

#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 1024;
constexpr std::u16string_view noCaption = u"null";  // in names at the server
constexpr std::u16string_view captionBegins = u"{_CCS_}", captionEnds = u"{_CCE_}";

struct TypeRow {
    VssBackupType type;
    std::u16string_view name;
};
constexpr TypeRow types[] = {
    {VssBackupType::full, u"Full"},         {VssBackupType::incremental, u"Incr"},
    {VssBackupType::differential, u"Diff"}, {VssBackupType::other, u"Othr"},
    {VssBackupType::log, u"Log"},           {VssBackupType::copy, u"Copy"},
};

std::u16string storedPathOf(const vssCompInfo& component) {
    const std::u16string& path = component.componentLogicalPath;
    const std::u16string& tag = component.vssTag;
    if (path.empty()) return u"null";
    if (tag.empty()) return path;
    if (path.find(exchangeStore) == npos) return tag;
    const std::u16string last = path.substr(path.rfind(u'\\') + 1);
    return std::u16string(exchangeStore) + u'\\' + tag + (utIsGuidString(last) ? u'\\' + last : u"");
}

}  // namespace

bool vssIsExchange(std::u16string_view writer) {
    return StriCmp(writer, writerName::exchange) == 0 || StriCmp(writer, writerName::exchangeReplica) == 0;
}

bool vssIsSqlServer(std::u16string_view writer) {
    return StriCmp(writer, writerName::msde) == 0 || StriCmp(writer, writerName::sqlServer) == 0;
}

std::u16string vssTitleOf(const vssCompInfo& component) {
    std::u16string title = component.writerName;
    if (!component.componentName.empty()) (title += u' ') += component.componentName;
    if (!component.componentCaption.empty()) (title += u": ") += component.componentCaption;
    return title;
}

Rc vssBuildFSName(const vssCompInfo& component, std::u16string& name) {
    const bool goesByTag = vssIsExchange(component.writerName) || vssIsSqlServer(component.writerName);
    name = goesByTag && !component.vssTag.empty() ? component.vssTag : component.fileSrvName;
    // The active and the passive copy of a database share one file space.
    (name += u'\\') += StriCmp(component.writerName, writerName::exchangeReplica) == 0
                           ? writerName::exchange
                           : std::u16string_view(component.writerName);
    (name += u'\\') += component.writerId;
    name += u'\\';
    const std::u16string& caption = component.componentCaption;
    if (caption.empty())
        name += noCaption;
    else if (caption.find(u'\\') == npos)
        name += caption;
    else
        ((name += captionBegins) += caption) += captionEnds;
    (name += u'\\') += component.componentName;
    return name.size() > longestName ? rc::systemError : rc::success;
}

Rc vssParseFSName(std::u16string_view name, vssCompInfo& component) {
    if (name.empty())
        return vssFailed("vssParseFSName", u"An invalid parameter was passed", rc::invalidParameter);
    if (name.size() > longestName) return rc::systemError;
    std::vector<std::u16string_view> parts;
    const std::size_t begins = name.find(captionBegins), ends = name.find(captionEnds);
    const bool tagged = begins != npos && ends != npos && begins < ends;
    for (std::size_t at = 0; at < name.size();) {
        const std::size_t end =
            tagged && at == begins ? ends + captionEnds.size() : std::min(name.find(u'\\', at), name.size());
        if (end > at) parts.push_back(name.substr(at, end - at));
        at = end + 1;
    }
    if (parts.size() < 5) return rc::systemError;
    const auto last = parts.end() - 4;  // writer, its id, caption, name
    const std::size_t writerAt = static_cast<std::size_t>(last->data() - name.data());
    component.fileSrvName = name.substr(0, writerAt - 1);
    component.writerName = last[0];
    component.usage = last[0] == u"SystemState" ? VSS_UT_BOOTABLESYSTEMSTATE : VSS_UT_USERDATA;
    component.writerId = last[1];
    std::u16string_view caption = last[2];
    const bool inTags = caption.starts_with(captionBegins) && caption.ends_with(captionEnds);
    if (inTags)
        caption =
            caption.substr(captionBegins.size(), caption.size() - captionBegins.size() - captionEnds.size());
    else if (caption == noCaption)
        caption = {};
    if (inTags || component.componentCaption.empty()) component.componentCaption = caption;
    if (component.componentName.empty()) component.componentName = last[3];
    return {};
}

Rc vssIsSystemStateFS(std::u16string_view name, bool& isSystemState) {
    isSystemState = false;
    if (name.find(u"\\VMFULL") != npos) return {};
    vssCompInfo component;
    const Rc rc = vssParseFSName(name, component);
    isSystemState = rc.ok() && component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    return rc;
}

std::u16string_view vssDestinationName(BackupDest destination) {
    return destination == BackupDest::local            ? u"LOCAL"
           : destination == BackupDest::server         ? u"KRV"
           : destination == BackupDest::virtualMachine ? u"KRVVM"
                                                       : u"UNKNOWN";
}

std::u16string vssGetBackupTypeStr(VssBackupType type) {
    const auto row = std::ranges::find(types, type, &TypeRow::type);
    return row == std::end(types) ? formatText(u"Unknown '%d'", static_cast<std::uint32_t>(type))
                                  : std::u16string(row->name);
}

Rc vssGetBackupTypeFromStr(std::u16string_view name, VssBackupType& type) {
    const auto row =
        std::ranges::find_if(types, [&](const TypeRow& one) { return StriCmp(one.name, name) == 0; });
    if (row == std::end(types)) return rc::invalidParameter;
    type = row->type;
    return {};
}

bool vssIsDateText(std::u16string_view text) {
    return text.size() == 14 && StrSpn(text, u"0123456789") == text.size();
}

VssObjectNames vssBuildHLLLNames(const VssObjectOf& object) {
    const vssCompInfo& component = object.component;
    const bool incremental = component.backupType == VssBackupType::incremental;
    const dsDate date = object.blankDate && !incremental ? dsDate() : component.backupTime;
    std::u16string type = vssGetBackupTypeStr(component.backupType);
    StrUpr(type);
    VssObjectNames names;
    names.hl = formatText(u"\\%s\\%s\\", vssDestinationName(component.backupDest), type);
    names.hl += object.toExpire && incremental ? u"*" : dateToWString(date);
    names.hl += u'\\' + storedPathOf(component) + u'\\' + component.componentName;
    names.ll = u'\\' + std::u16string(component.componentCaption.empty()
                                          ? noCaption
                                          : std::u16string_view(component.componentCaption));
    if (object.ofWriter)
        names.ll += (component.selectableForRestore ? u"\\1\\" : u"\\0\\") + component.writerName;
    return names;
}

bool vssHolds(std::u16string_view path, std::u16string_view below) {
    return StrniCmp(below, path, path.size()) == 0 && below.size() >= path.size() &&
           (below.size() == path.size() || path.empty() || path.ends_with(u'\\') ||
            below[path.size()] == u'\\');
}

VssCalled vssHowCalled(const vssCompInfo& component, std::u16string_view name) {
    std::u16string wanted(name);
    std::ranges::replace(wanted, u'/', u'\\');
    while (wanted.ends_with(u'\\')) wanted.pop_back();
    if (wanted.starts_with(u'\\')) wanted.erase(0, 1);
    const std::u16string_view path = component.componentFullPath;
    if (wanted.empty()) return VssCalled::byGroup;
    if (wanted.size() > path.size()) return VssCalled::no;
    const std::size_t before = path.size() - wanted.size();
    if (StriCmp(path.substr(before), wanted) == 0 && (before == 0 || path[before - 1] == u'\\'))
        return VssCalled::byName;
    return vssHolds(wanted, path) ? VssCalled::byGroup : VssCalled::no;
}

std::u16string vssPathElement(std::u16string_view name) {
    std::u16string element(name);
    for (char16_t& unit : element)
        if (unit == u':')
            unit = u'.';
        else if (unit == u'\\' || unit == u'/' || unit < u' ' || unit == 0x7F)
            unit = u'_';
    if (element.empty() || element.ends_with(u'.')) element += u'_';
    return element;
}

}  // namespace zar
