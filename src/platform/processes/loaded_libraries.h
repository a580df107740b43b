// The files that this program needs beside its own, to run somewhere else.
#pragma once

#include <string>
#include <vector>

namespace zar {

struct LoadedLibrary {
    std::string name;  // that programs ask for: "libz.so.1"
    std::string file;  // without links
    bool isLoader = false;
};
// The system's loader among them. Where a library has forms for newer processors it is the one for all.
std::vector<LoadedLibrary> loadedLibraries();  // when it began

}  // namespace zar
