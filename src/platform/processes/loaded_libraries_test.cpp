#include "platform/processes/loaded_libraries.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace zar {
namespace {

// A run that looked for an unknown account would else need other files than the next one.
TEST(LoadedLibraries, areThoseOfTheProgram) {
    void* const later = dlopen("libBrokenLocale.so.1", RTLD_NOW);
    ASSERT_TRUE(later) << "a part of each system's C library";
    const std::vector<LoadedLibrary> libraries = loadedLibraries();
    EXPECT_EQ(std::ranges::count(libraries, true, &LoadedLibrary::isLoader), 1);
    EXPECT_EQ(std::ranges::count(libraries, "libc.so.6", &LoadedLibrary::name), 1);
    EXPECT_EQ(std::ranges::count(libraries, "libBrokenLocale.so.1", &LoadedLibrary::name), 0);
    dlclose(later);
}

}  // namespace
}  // namespace zar
