// Which language the engine speaks: the machine's, where its repository is installed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zar {

// The user's language as three letters ("deu"), "enu" when its repository is not installed.
std::string psGetLanguage();
std::string psGetLocaleLanguage();

// The repository for the machine's language. "snapshotSet" names the second
// message set, that of snapshot management.
std::u16string psGetRepositoryName(bool snapshotSet, std::u16string_view installationDirectory);

// Languages installed with the product, sorted by name.
struct InstalledLanguage {
    std::u16string name;
    std::string code;
};
std::vector<InstalledLanguage> psGetRegistryLanguage();

}  // namespace zar
