#include "object/file_spec.h"

#include "base/trace/trace.h"
#include "platform/text/text.h"

namespace zar {
namespace {

std::u16string_view withoutColon(std::u16string_view volume) {
    if (volume.ends_with(u':')) volume.remove_suffix(1);
    return volume;
}
std::u16string_view withoutSlash(std::u16string_view name) {
    if (name.starts_with(u'/')) name.remove_prefix(1);
    return name;
}

}  // namespace

fileSpec_t fmNewFileSpec(std::u16string_view fs, std::u16string_view hl, std::u16string_view ll) {
    fileSpec_t spec;
    spec.fs = fs;
    spec.hl = hl;
    spec.ll = ll;
    return spec;
}

fileSpec_t fmNewFileSpec(std::string_view fs, std::string_view hl, std::string_view ll) {
    return fmNewFileSpec(toUtf16(fs), toUtf16(hl), toUtf16(ll));
}

fileSpec_t fmFileSpecDup(const fileSpec_t& spec, const fileSpec_t& nameFrom) {
    fileSpec_t copy = spec;
    copy.fs = nameFrom.fs;
    copy.hl = nameFrom.hl;
    copy.ll = nameFrom.ll;
    copy.volume = nameFrom.volume;
    copy.driveLetter = nameFrom.driveLetter;
    return copy;
}

void fmPrintFileSpec(const fileSpec_t& spec) {
    const FileSpaceFacts& space = *spec.space;
    const auto yesNo = [](bool value) { return value ? "True" : "False"; };
    ZAR_TRACE(TR_FS,
              "FileSpec\n\nfsID          : %d\nfs            : %s\nhl            : %s\nll            : %s\n"
              "volume        : %s\nserverName    : %s\ntargetService : %s\nconnection    : %d\n"
              "tsaType       : %d\nfsBasicType   : %d\nbIsMacHfsFS   : %s\nmacHfsFsName  : %s\n"
              "bIsFSCaseSensitive : %s\n",
              spec.fsID, spec.fs, spec.hl, spec.ll, spec.volume, space.serverName, space.targetService,
              space.connection, space.tsaType, space.fsBasicType, yesNo(space.bIsMacHfsFS),
              space.macHfsFsName, yesNo(space.bIsFSCaseSensitive));
}

void fmSetVolume(fileSpec_t& spec, std::u16string_view volume) {
    spec.volume = withoutColon(volume);
}
void fmSetRealVolume(fileSpec_t& spec, std::u16string_view volume) {
    spec.realVolume = withoutColon(volume);
}
void fmSetServerName(fileSpec_t& spec, std::u16string_view name) {
    spec.space.edit().serverName = withoutSlash(name);
}
void fmSetTargetService(fileSpec_t& spec, std::u16string_view service) {
    spec.space.edit().targetService = withoutSlash(service);
}
void fmSetDriveLetter(fileSpec_t& spec, char16_t letter) {
    spec.driveLetter = upperCase(letter);
}
void fmSetRealDriveLetter(fileSpec_t& spec, char16_t letter) {
    spec.realDriveLetter = upperCase(letter);
}

bool fmIsRootName(const fileSpec_t& spec) {
    return spec.hl.size() < 2 && spec.ll.size() < 2;
}

}  // namespace zar
