#include "system/machine/cluster_attributes.h"

#include <cerrno>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/registry/registry.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr std::int32_t tooSmall = 28, noSuchFile = 2;
constexpr std::int32_t largest = 16 << 20;

Rc mapVorrelcode(std::int32_t answer) {
    if (answer == 0) return {};
    const std::int32_t error = answer == -1 ? errno : answer;
    ZAR_TRACE(TR_FILEOPS, "The cluster file system answers %d, error %d\n", answer, error);
    return error == noSuchFile ? rc::accessDenied : rc::refused;
}

Rc openObject(std::u16string_view object, FileHandle& file) {
    return psFileOpen(file, object, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING,
                      FILE_FLAG_BACKUP_SEMANTICS);
}

}  // namespace

ClusterAttributes::~ClusterAttributes() {
    if (library_) FreeLibrary(library_);
}

bool ClusterAttributes::loadVorrelFunctions() {
    std::call_once(tried_, [this] { load(); });
    return get_ && put_;
}

// Where the file system's own installation put it, if not beside the program.
void ClusterAttributes::load() {
    std::u16string places[] = {u"vorrel.dll", u"C:\\Windows\\Vorrel\\bin\\vorrel.dll", u""};
    if (auto installed =
            registryText(HKEY_LOCAL_MACHINE, u"Software\\OKV\\Vorrel\\CurrentVersion", u"InstallDir"))
        places[2] = *installed + u"\\win\\vorrel.dll";
    for (const std::u16string& place : places) {
        if (place.empty() || (library_ = LoadLibraryW(place.c_str()))) break;
        ZAR_TRACE(TR_FILEOPS, "loadVorrelFunctions(): LoadLibrary(%s): Win32 RC=%d.\n", place,
                  GetLastError());
    }
    if (!library_) return;
    get_ = reinterpret_cast<Get*>(GetProcAddress(library_, "vorrel_fgetattrs"));
    put_ = reinterpret_cast<Put*>(GetProcAddress(library_, "vorrel_fputattrswithpathname"));
    if (!get_ || !put_)
        traceErrorMsg(TR_FILEOPS, "The library of the cluster file system lacks functions.\n");
}

Rc ClusterAttributes::getVorrelAttrib(std::u16string_view object, std::vector<std::uint8_t>& attributes) {
    attributes.clear();
    if (!loadVorrelFunctions()) return rc::refused;
    FileHandle file;
    if (const Rc rc = openObject(object, file); rc.failed()) return rc;
    std::int32_t size = 0, answer = get_(file.get(), 0, nullptr, 0, &size);
    if (answer == tooSmall && size > 0 && size <= largest) {
        attributes.resize(static_cast<std::size_t>(size));
        answer = get_(file.get(), 0, attributes.data(), size, &size);
        if (answer != 0) attributes.clear();
    }
    return mapVorrelcode(answer);
}

Rc ClusterAttributes::getVorrelChangeTime(std::u16string_view object, std::uint64_t& time) {
    time = 0;
    if (!loadVorrelFunctions()) return rc::refused;
    FileHandle file;
    if (const Rc rc = openObject(object, file); rc.failed()) return rc;
    FILE_BASIC_INFO info;
    if (!GetFileInformationByHandleEx(file.get(), FileBasicInfo, &info, sizeof info))
        return TransWin32RC(GetLastError(), u"getVorrelAttrib(): GetFileInformationByHandleEx");
    time = static_cast<std::uint64_t>(info.ChangeTime.QuadPart);
    return {};
}

Rc ClusterAttributes::psVorrelPutAttrib(const FileHandle& file, std::u16string_view name,
                                        ByteView attributes) {
    if (!loadVorrelFunctions()) return rc::refused;
    std::vector<std::uint8_t> own(attributes.begin(), attributes.end());  // the library may write into it
    return mapVorrelcode(put_(file.get(), 0, own.data(), toUtf8(name).c_str()));
}

}  // namespace zar
