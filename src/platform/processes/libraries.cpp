/*
 * Loads libraries by name, first from a table of functions inside the program, and through dlopen
 * only where the table leaves the name open. Each loaded library is a kernel object behind a
 * handle, and ends when nothing refers to it any more. Entries that LibraryInPlace adds come
 * before the built-in ones and go when it does. A library loaded earlier has its own copy of the
 * functions and doesn't notice such changes.
 */
#include "platform/processes/libraries.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/processes/built_in_libraries.h"
#include "platform/processes/handles.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Holds either a list of functions or a handle of dlopen, never both. It owns that handle: dlopen
// counts its calls for the same file, and each object gives back one.
class Library : public KernelObject {
public:
    explicit Library(std::vector<LibraryFunction> functions) : functions_(std::move(functions)) {}
    explicit Library(void* shared) : shared_(shared) {}
    ~Library() override {
        if (shared_) dlclose(shared_);
    }

    FARPROC find(const char* name) const {
        if (shared_) return reinterpret_cast<FARPROC>(dlsym(shared_, name));
        const auto found = std::find_if(functions_.begin(), functions_.end(), [=](const LibraryFunction& f) {
            return std::string_view(f.name) == name;
        });
        return found == functions_.end() ? nullptr : found->address;
    }

private:
    std::vector<LibraryFunction> functions_;
    void* shared_ = nullptr;
};

// "C:\x\Version.dll" and "VERSION" are both "version.dll".
std::u16string nameOf(std::u16string_view path) {
    // Without a backslash rfind answers npos, and npos + 1 is 0, so the whole text is the name.
    std::u16string name(path.substr(path.rfind(u'\\') + 1));
    lowerCase(name);
    // Any dot counts as an extension: "a.b" gets nothing added.
    if (name.find(u'.') == std::u16string::npos) name += u".dll";
    return name;
}

struct Entry {
    std::size_t id;
    std::u16string name;
    std::vector<LibraryFunction> functions;
};

// The platform's own libraries, and in front of them what others put in place.
class LibraryTable {
public:
    std::size_t add(std::u16string_view name, std::span<const LibraryFunction> functions) {
        const std::lock_guard lock(mutex_);
        // Numbers are not used again, so remove() takes out just this entry even if others have
        // the same name. The list is copied, but the function names in it are still the caller's
        // pointers and must stay valid.
        inPlace_.push_back({++lastId_, nameOf(name), {functions.begin(), functions.end()}});
        return lastId_;
    }
    void remove(std::size_t id) {
        const std::lock_guard lock(mutex_);
        std::erase_if(inPlace_, [=](const Entry& entry) { return entry.id == id; });
    }

    // True when the table decides about the name; then without functions it is absent.
    bool find(std::u16string_view path, std::vector<LibraryFunction>& functions) {
        const std::u16string name = nameOf(path);
        const std::lock_guard lock(mutex_);
        // Searched from the back, so the latest of several with one name wins, and the one before
        // it shows again when that is removed.
        const auto found = std::find_if(inPlace_.rbegin(), inPlace_.rend(),
                                        [&](const Entry& entry) { return entry.name == name; });
        if (found != inPlace_.rend()) {
            functions = found->functions;
            return true;
        }
        const std::span<const LibraryFunction> own = builtInLibrary(name);
        functions.assign(own.begin(), own.end());
        return !own.empty();
    }

private:
    std::mutex mutex_;
    std::vector<Entry> inPlace_;
    std::size_t lastId_ = 0;
};

LibraryTable& table() {
    // Never destroyed, so that a static LibraryInPlace can still remove its entry while the
    // program ends.
    static auto* const instance = new LibraryTable;
    return *instance;
}

// Sets the last error when there is none.
void* openFile(const std::u16string& name) {
    const LinuxPath path(name);
    if (path.error() || access(path.c_str(), F_OK) < 0) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return nullptr;
    }
    // RTLD_NOW makes a missing function fail the load here, not some later call. The file is known
    // to exist, so a failure gets an error of its own, which openShared tells from an absent file.
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) SetLastError(ERROR_DLL_NOT_FOUND);
    return library;
}

// Without a directory it is the installation's or none: what lies in the current directory, or on the PATH,
// may be anybody's. There "NAME.dll" is NAME.so, beside the program or in lib/zar.
void* openShared(std::u16string_view name) {
    if (name.find(u'\\') != std::u16string_view::npos) return openFile(std::u16string(name));
    std::u16string folder = programFile(), file = nameOf(name);
    folder.resize(folder.rfind(u'\\') + 1);
    // "VERSION" has become "version.dll" by now, and here becomes "version.so".
    if (file.ends_with(u".dll")) file.replace(file.size() - 3, 3, u"so");
    if (void* const library = openFile(folder + file)) return library;
    // Only an absent file leads on to the second place. One that exists and can't be loaded is
    // reported, not replaced by another.
    if (GetLastError() != ERROR_MOD_NOT_FOUND) return nullptr;
    return openFile(folder + u"..\\lib\\zar\\" + file);
}

}  // namespace

LibraryInPlace::LibraryInPlace(std::u16string_view name, std::span<const LibraryFunction> functions)
    : id_(table().add(name, functions)) {}

LibraryInPlace::~LibraryInPlace() {
    table().remove(id_);
}

bool isBuiltIn(std::u16string_view name) {
    std::vector<LibraryFunction> functions;
    // The table also answers true for a name that was made absent, hence the look at the
    // functions.
    return table().find(name, functions) && !functions.empty();
}

}  // namespace zar

HMODULE LoadLibraryW(const WCHAR* name) {
    std::vector<zar::LibraryFunction> functions;
    if (zar::table().find(name, functions)) {
        if (!functions.empty()) return zar::openHandle(std::make_shared<zar::Library>(std::move(functions)));
    } else if (void* shared = zar::openShared(name)) {
        // If no handle is free, the new Library ends with the failed call and closes the shared
        // object.
        return zar::openHandle(std::make_shared<zar::Library>(shared));
    } else {
        return nullptr;
    }
    // Reached only when the table declares the name absent; no file is looked for then. A failed
    // openShared has set its own error.
    SetLastError(ERROR_MOD_NOT_FOUND);
    return nullptr;
}

FARPROC GetProcAddress(HMODULE module, const char* function) {
    const auto* library = zar::objectOf<zar::Library>(module);
    const FARPROC address = library ? library->find(function) : nullptr;
    // For a handle that is no library, objectOf has already set ERROR_INVALID_HANDLE, which must
    // not be overwritten.
    if (library && !address) SetLastError(ERROR_PROC_NOT_FOUND);
    return address;
}

BOOL FreeLibrary(HMODULE module) {
    // The kind is checked first, so that the handle of a file or an event is refused and stays
    // open.
    return zar::objectOf<zar::Library>(module) && CloseHandle(module);
}
