#include "platform/processes/loaded_libraries.h"

#include <link.h>

#include <filesystem>
#include <system_error>
#include <utility>

namespace zar {
namespace {

// "/usr/lib/glibc-hwcaps/x86-64-v3/libz.so.1" is "/usr/lib/libz.so.1" elsewhere.
std::string forAllProcessors(std::string file) {
    constexpr std::string_view forms = "/glibc-hwcaps/";
    std::error_code ignored;
    const std::size_t begin = file.find(forms);
    if (begin == file.npos) return file;
    const std::string plain = file.substr(0, begin) + file.substr(file.rfind('/'));
    return std::filesystem::exists(plain, ignored) ? plain : file;
}

std::size_t countLibraries() {
    std::size_t count = 0;
    dl_iterate_phdr(
        [](dl_phdr_info*, std::size_t, void* number) {
            ++*static_cast<std::size_t*>(number);
            return 0;
        },
        &count);
    return count;
}

// Others come behind them, such as those with which the system looks for accounts that its own files don't
// have. Some runs load them, and some don't.
const std::size_t atStart = countLibraries();

struct Found {
    std::size_t seen = 0;
    std::vector<LoadedLibrary> libraries;
};

int noteLibrary(dl_phdr_info* info, std::size_t, void* to) {
    Found& found = *static_cast<Found*>(to);
    if (found.seen++ == atStart) return 1;  // it ends here
    const std::string file = forAllProcessors(info->dlpi_name);
    std::error_code missing;  // the program itself has no name, and the kernel's part no file
    const std::filesystem::path real = std::filesystem::canonical(file, missing);
    const std::string name = file.substr(file.rfind('/') + 1);
    if (!missing)
        found.libraries.push_back({.name = name, .file = real, .isLoader = name.starts_with("ld-")});
    return 0;
}

}  // namespace

std::vector<LoadedLibrary> loadedLibraries() {
    Found found;
    dl_iterate_phdr(noteLibrary, &found);
    return std::move(found.libraries);
}

}  // namespace zar
