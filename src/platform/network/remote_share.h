// A share of another computer, with the rights that a login has there. Names lie below it: "Users/anna".
// Nothing that is there is ever written over.
//
//     std::unique_ptr<RemoteShare> drive;
//     DWORD error = WNetUseConnectionW(u"\\\\pc\\C$", u"SALES\\anna", password, drive);
//     if (!error) error = drive->makeFolder("Users/anna/then");
//
// One thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/ntfs_facts.h"
#include "platform/types.h"

namespace zar {

class RemoteShare {
public:
    virtual ~RemoteShare() = default;

    enum class Kind { missing, file, folder };
    struct Entry {
        std::string name;
        Kind kind = Kind::missing;
    };

    struct Facts {
        std::uint64_t size = 0;
        std::int64_t changed = 0, accessed = 0, written = 0;  // seconds since 1970
    };

    // The functions answer 0 or an error. ERROR_ALREADY_EXISTS when something is there already.
    virtual Kind kindOf(const std::string& name) = 0;
    virtual DWORD list(const std::string& folder, std::vector<Entry>& entries) = 0;
    virtual DWORD look(const std::string& name, Facts& facts) = 0;
    virtual DWORD makeFolder(const std::string& name) = 0;
    // One file or stream ("report.doc:notes") is written at a time.
    virtual DWORD create(const std::string& name) = 0;
    virtual DWORD write(std::uint64_t at, std::string_view bytes) = 0;
    virtual DWORD close(std::uint64_t size) = 0;
    virtual DWORD setFacts(const std::string& name, const NtfsFacts& facts) = 0;  // not the streams
    virtual DWORD move(const std::string& from, const std::string& to, Kind kind) = 0;
    virtual DWORD remove(const std::string& name, Kind kind) = 0;  // a folder when it is empty
};

}  // namespace zar

// "\\host\share". ERROR_LOGON_FAILURE for a login that is refused, ERROR_ACCESS_DENIED for one that may not
// use the share, ERROR_NOT_SUPPORTED without the library for it. It ends with the object.
DWORD WNetUseConnectionW(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                         std::unique_ptr<zar::RemoteShare>& share);
