// Hives of machines that do not run, such as a restored virtual one.
//
// A domain controller that comes back must learn that its directory is a copy from a backup. Otherwise the
// others of its domain take it for one that has seen all that they have seen.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/processes/libraries.h"
#include "platform/registry/hives/offline_registry.h"

namespace zar {

// The system's library for such hives.
class OfflineRegistry {
public:
    OfflineRegistry() = default;
    ~OfflineRegistry();
    OfflineRegistry(const OfflineRegistry&) = delete;
    OfflineRegistry& operator=(const OfflineRegistry&) = delete;

    // False when the library, or one of its functions, is missing.
    bool LoadOffRegApi();

    decltype(&::OROpenHive) OROpenHive = nullptr;
    decltype(&::ORCloseHive) ORCloseHive = nullptr;
    decltype(&::ORSaveHive) ORSaveHive = nullptr;
    decltype(&::OROpenKey) OROpenKey = nullptr;
    decltype(&::ORCloseKey) ORCloseKey = nullptr;
    decltype(&::ORGetValue) ORGetValue = nullptr;
    decltype(&::ORSetValue) ORSetValue = nullptr;

private:
    HMODULE library_ = nullptr;
};

// One value of one key. What fails has been told.
class ZarOffRegDataValue {
public:
    ZarOffRegDataValue(std::u16string_view hive, std::u16string_view key, std::u16string_view value)
        : hivePath_(hive), path_(key), valueName_(value) {}
    ~ZarOffRegDataValue();
    ZarOffRegDataValue(const ZarOffRegDataValue&) = delete;
    ZarOffRegDataValue& operator=(const ZarOffRegDataValue&) = delete;

    bool open();

    void setControlSetPath(std::u16string_view path) { path_ = path; }
    std::u16string toString() const { return path_ + u':' + valueName_; }

    // The path leads below the control set with which the machine starts, when it has such a key.
    bool getDefaultControlSet();
    bool keyExists(std::u16string_view path);

    // 0 or the library's error.
    DWORD setData(DWORD type, std::span<const std::uint8_t> data);
    // For the guest's version of the system.
    bool Save(std::u16string_view file, std::u16string_view guest);

private:
    ORHKEY openKey(const std::u16string& path, DWORD& error);

    OfflineRegistry registry_;
    const std::u16string hivePath_;
    std::u16string path_;
    const std::u16string valueName_;
    ORHKEY hive_ = nullptr;
};

// `hive` is the guest's "system" file, which stays as it was when this fails. The old one lies beside it
// afterwards, as "system.KRVREG".
bool protectActiveDirectory(std::u16string_view hive, std::u16string_view guest);

}  // namespace zar
