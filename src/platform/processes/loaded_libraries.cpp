#include "platform/processes/loaded_libraries.h"

#include <link.h>

#include <filesystem>
#include <system_error>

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

int noteLibrary(dl_phdr_info* info, std::size_t, void* libraries) {
    const std::string file = forAllProcessors(info->dlpi_name);
    std::error_code missing;  // the program itself has no name, and the kernel's part no file
    const std::filesystem::path real = std::filesystem::canonical(file, missing);
    const std::string name = file.substr(file.rfind('/') + 1);
    if (!missing)
        static_cast<std::vector<LoadedLibrary>*>(libraries)->push_back(
            {.name = name, .file = real, .isLoader = name.starts_with("ld-")});
    return 0;
}

}  // namespace

std::vector<LoadedLibrary> loadedLibraries() {
    std::vector<LoadedLibrary> libraries;
    dl_iterate_phdr(noteLibrary, &libraries);
    return libraries;
}

}  // namespace zar
