#include "system/hard_links.h"

#include <string>
#include <vector>

#include "base/crc32.h"
#include "base/long_path.h"
#include "base/messages.h"
#include "base/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "object/file_names.h"
#include "platform/files.h"
#include "platform/links.h"
#include "system/unc_names.h"

namespace zar {
namespace {

// The names as paths below the root of the volume; answers a Win32 code.
DWORD readNames(const std::u16string& name, std::vector<std::u16string>& names) {
    std::u16string link(512, u'\0');
    auto length = static_cast<DWORD>(link.size());
    HANDLE search = INVALID_HANDLE_VALUE;
    const auto next = [&] {
        if (search != INVALID_HANDLE_VALUE) return FindNextFileNameW(search, &length, link.data()) != FALSE;
        search = FindFirstFileNameW(name.c_str(), 0, &length, link.data());
        return search != INVALID_HANDLE_VALUE;
    };
    DWORD error = ERROR_SUCCESS;
    while (!error) {
        if (next())
            names.emplace_back(link.c_str());
        else if ((error = GetLastError()) == ERROR_MORE_DATA && length > link.size())
            link.resize(length), error = ERROR_SUCCESS;
        length = static_cast<DWORD>(link.size());
    }
    if (search != INVALID_HANDLE_VALUE) FindClose(search);
    return error == ERROR_HANDLE_EOF ? ERROR_SUCCESS : error;
}

// Adds up the checksums of all names so far, name by name.
class NamesHash {
public:
    void add(const std::u16string& name) {
        std::vector<std::uint8_t> bytes;
        bytes.reserve(2 * name.size());
        for (const char16_t unit : name) {
            bytes.push_back(static_cast<std::uint8_t>(unit));
            bytes.push_back(static_cast<std::uint8_t>(unit >> 8));
        }
        crc_ = utCrc32Update(bytes, crc_);
        sum_ += crc_;
    }
    std::uint64_t value() const { return sum_; }

private:
    std::uint32_t crc_ = 0;
    std::uint64_t sum_ = 0;
};

}  // namespace

Rc psIsHardLink(fileSpec_t& spec, NamesMet& met) {
    if (spec.extras->hardLinksHash) spec.extras.edit().hardLinksHash = 0;
    const std::u16string name = fmGetFullName(spec);
    std::vector<std::u16string> others;
    if (const DWORD error = readNames(w32AddLongPathPrefix(name), others)) {
        if (error == ERROR_SHARING_VIOLATION) return {};
        traceErrorMsg(TR_FILELINK, "psIsHardLink(): Failed to get link information for file <%s>. rc is %u\n",
                      name, error);
        const Rc rc = TransWin32RC(error, u"psIsHardLink(): FindFirstFileNameW");
        if (rc == rc::accessDenied) nlPrintf(14998, name);
        return rc;
    }
    if (others.size() < 2) return {};

    LocalName own;
    if (const Rc rc = psGetNonUncName(fmGetRealFullName(spec), own); rc.failed()) return rc;
    std::erase(others, std::u16string_view(own.path).substr(2));

    NamesHash hash;
    for (const std::u16string& other : others) {
        hash.add(other);
        met.insert(other);
    }
    hash.add(own.path);
    ObjectExtras& extras = spec.extras.edit();
    extras.hardLinkNames.assign(1, own.path);
    extras.hardLinkNames.insert(extras.hardLinkNames.end(), others.begin(), others.end());
    extras.hardLinksHash = hash.value();
    ZAR_TRACE(TR_FILELINK, "%s has %d other names, hash %llu\n", own.path, others.size(), hash.value());
    return {};
}

}  // namespace zar
