// FindFirstFileW and its next calls, over DirectoryReader.
#include <algorithm>

#include "platform/files/directory_reader.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/text/text.h"

using namespace zar;

namespace {

bool isWild(std::u16string_view name) {
    return name.find_first_of(u"*?") != std::u16string_view::npos;
}

// "*" stands for any characters, "?" for one. Goes back at most to the last "*".
bool matches(std::u16string_view pattern, std::u16string_view name, bool exact) {
    // Each mismatch after a star lets that star swallow one more character. With "*.txt" and
    // "a.txt.txt", the pattern is used up at n = 5, so retry moves on until it reaches 5, where
    // the second ".txt" ends the name.
    std::size_t p = 0, n = 0, star = std::u16string_view::npos, retry = 0;
    const auto same = [&](char16_t a, char16_t b) {
        return a == b || (!exact && upperCase(a) == upperCase(b));
    };
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == u'*') {
            star = p++;
            retry = n;
        } else if (p < pattern.size() && (pattern[p] == u'?' || same(pattern[p], name[n]))) {
            ++p;
            ++n;
        } else if (star != std::u16string_view::npos) {
            p = star + 1;
            n = ++retry;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == u'*') ++p;
    // The name is used up, and what is left of the pattern must be nothing: "a?" against "a" stops
    // at p = 1 of 2 and fails.
    return p == pattern.size();
}

// The state behind a find handle. begin must succeed before next is called. next hands out first_
// and then goes on with reader_. For an exact name reader_ is never opened, so next relies on an
// unopened reader giving neither an entry nor an error.
class Search : public KernelObject {
public:
    // Answers 0 or the code that FindFirstFileW fails with.
    DWORD begin(std::u16string_view path) {
        const Machine* machine = current<Machine>();
        exact_ = !machine || machine->caseSensitive();
        const std::size_t slash = path.find_last_of(u"\\/");
        // The separator stays with the directory: "C:\d\*.txt" splits at 5 into "C:\d\" and
        // "*.txt", and "C:\*" keeps its root "C:\".
        const std::size_t start = slash == std::u16string_view::npos ? 0 : slash + 1;
        std::u16string directory(path.substr(0, start));
        pattern_ = path.substr(start);
        if (pattern_.empty()) return ERROR_FILE_NOT_FOUND;
        // One name in one spelling needs no walk through the directory.
        if (exact_ && !isWild(pattern_)) return readOne(path);
        if (directory.empty()) directory = u".";
        // In Windows "*.*" also finds names without a dot. Taken literally it would miss "ab".
        // This has to come before all_ is set.
        if (pattern_ == u"*.*") pattern_ = u"*";
        all_ = pattern_ == u"*";
        if (const DWORD error = reader_.open(directory)) return error;
        if (isWild(pattern_)) takeDots(directory);
        if (!exact_) takeExactFirst(path);
        return 0;
    }

    // Answers 0, 18 at the end, or what went wrong.
    DWORD next(WIN32_FIND_DATAW& found) {
        while (true) {
            if (firstTaken_ < first_.size()) {
                fill(first_[firstTaken_++], found);
                return 0;
            }
            // The reader answers false both at the end and on a failure; only error() tells which
            // it was.
            if (!reader_.next(entry_)) return reader_.error() ? reader_.error() : ERROR_NO_MORE_FILES;
            // Such a name does not fit into cFileName together with its final zero, and a
            // shortened one would name another file.
            if (entry_.name.size() >= MAX_PATH) continue;
            if (!all_ && !matches(pattern_, entry_.name, exact_)) continue;
            // This one was already given from first_.
            if (entry_.name == taken_) continue;
            fill(entry_, found);
            return 0;
        }
    }

private:
    DWORD readOne(std::u16string_view path) {
        first_.resize(1);
        const DWORD error = readEntry(path, first_[0]);
        // The caller gets back the spelling that was asked for.
        first_[0].name = pattern_;
        return error;
    }

    void takeDots(const std::u16string& directory) {
        for (const std::u16string_view name : {u".", u".."}) {
            DirectoryEntry dot;
            // The dots obey the pattern as well: "*" finds both, "*.txt" neither.
            if (!matches(pattern_, name, true)) continue;
            // Both entries take their facts from the directory being listed. If these cannot be
            // read, the dot is left out and the search goes on.
            if (readEntry(directory, dot) != 0) continue;
            dot.name = name;
            first_.push_back(std::move(dot));
        }
    }

    // The spelling that was asked for comes before the others.
    void takeExactFirst(std::u16string_view path) {
        if (isWild(pattern_)) return;
        DirectoryEntry entry;
        // No failure: the name may exist in another spelling, which the walk will find.
        if (readEntry(path, entry) != 0) return;
        taken_ = entry.name;
        first_.push_back(std::move(entry));
    }

    static void fill(const DirectoryEntry& entry, WIN32_FIND_DATAW& found) {
        giveFacts(entry, found);
        found.dwReserved0 = entry.reparseTag;
        found.dwReserved1 = 0;
        const std::size_t length = std::min<std::size_t>(entry.name.size(), MAX_PATH - 1);
        entry.name.copy(found.cFileName, length);
        found.cFileName[length] = 0;
        found.cAlternateFileName[0] = 0;
    }

    DirectoryReader reader_;
    DirectoryEntry entry_;
    std::vector<DirectoryEntry> first_;  // what comes before the reader's entries
    std::size_t firstTaken_ = 0;
    std::u16string pattern_;
    std::u16string taken_;
    bool all_ = false;
    bool exact_ = true;
};

}  // namespace

HANDLE FindFirstFileW(const WCHAR* pattern, WIN32_FIND_DATAW* found) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    auto search = std::make_shared<Search>();
    if (const DWORD error = search->begin(pattern)) return fail(error);
    // The first entry is fetched before there is a handle, so a search without any match fails
    // here, and with "file not found" rather than "no more files".
    const DWORD error = search->next(*found);
    if (error) return fail(error == ERROR_NO_MORE_FILES ? ERROR_FILE_NOT_FOUND : error);
    const HANDLE handle = openHandle(std::move(search));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

BOOL FindNextFileW(HANDLE handle, WIN32_FIND_DATAW* found) {
    auto* search = objectOf<Search>(handle);
    if (!search) return FALSE;
    const DWORD error = search->next(*found);
    return error == 0 || failWith(error);
}

BOOL FindClose(HANDLE handle) {
    return CloseHandle(handle);
}
