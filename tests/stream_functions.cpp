// A program of somebody else that lists the streams of a file through libzar.so.
#include <dlfcn.h>
#include <stdlib.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "filedata/stream_finder.h"

namespace {

// Calls the stream functions as a foreign program would and counts what goes wrong. Real files
// with extended attributes test the search for backup streams, and a list of nodes built by hand
// tests the search for named ones. The count becomes the exit status, so 0 means that the whole
// run was good.
int failures = 0;

// A failure doesn't end the run, so one run shows every expectation that was missed.
void expect(bool good, const char* what) {
    if (good) return;
    std::printf("failed: %s\n", what);
    ++failures;
}

// The iterator's own handle is counted too, equally in each call, so two results can be compared
// but one alone says little.
long openFiles() {
    const std::filesystem::directory_iterator all("/proc/self/fd");
    return std::distance(begin(all), end(all));
}

// The file's streams as "name=size ".
std::string streamsOf(const std::string& path, int atMost = 100) {
    // The functions take Windows names: /tmp/a becomes C:\tmp\a.
    std::u16string name = u"C:";
    for (const char c : path) name += c == '/' ? u'\\' : static_cast<char16_t>(c);
    BackupStreamHeader header;
    BackupStreamFind* find = FindFirstBackupStream(name.c_str(), &header);
    if (!find) return "none";
    std::string all;
    do {
        constexpr DWORD data = 1, named = 4;
        // Here continue goes to the loop's condition, so a stream of another kind still counts
        // towards atMost and the search still moves on.
        if (header.id != data && header.id != named) continue;
        for (const WCHAR* c = find->name; *c; ++c) all += static_cast<char>(*c);
        all += "=" + std::to_string(header.sizeLow) + " ";
    } while (--atMost > 0 && FindNextBackupStream(find, &header));
    expect(FindCloseBackupStream(find), "a search can be closed at any place");
    return all;
}

void listsNodes() {
    constexpr std::u16string_view texts[] = {u":head:$DATA", u":one:$DATA", u":two"};
    auto* find = static_cast<NamedStreamFind*>(calloc(1, sizeof(NamedStreamFind)));
    // The 64 bytes after each node hold its name. The longest, ":head:$DATA", takes 22. calloc
    // leaves the last node's next null, which ends the list.
    const std::size_t nodeSize = sizeof(NamedStreamNode) + 64;
    auto* nodes = static_cast<char*>(calloc(std::size(texts), nodeSize));
    NamedStreamNode* last = nullptr;
    for (std::size_t i = 0; i < std::size(texts); ++i) {
        auto* node = reinterpret_cast<NamedStreamNode*>(nodes + i * nodeSize);
        // The index tells later which node a record came from.
        node->value = static_cast<DWORD>(i);
        // Sizes are in bytes, two for each character: ":one:$DATA" has 10 characters and so 20
        // bytes.
        node->nameSize = static_cast<DWORD>(2 * texts[i].size());
        std::memcpy(node->name, texts[i].data(), node->nameSize);
        if (last) last->next = node;
        last = node;
    }
    find->block = nodes;
    find->current = reinterpret_cast<NamedStreamNode*>(nodes);

    NamedStreamRecord record;
    // Starts as 1, so that a 0 afterwards was written by the call.
    DWORD error = 1;
    expect(FindNextNamedStream(find, &record, &error) && record.value == 1 && error == 0 &&
               std::u16string_view(record.name) == u"one",
           "the first node is passed over");
    expect(FindNextNamedStream(find, &record, &error) && std::u16string_view(record.name) == u"two",
           "a name without a suffix");
    expect(!FindNextNamedStream(find, &record, &error) && error == 18, "the end of the list");
    last->nameSize = 5000;
    // The search stood at its end. Back on the second node, its next step is the last one, whose
    // name is now said to have 5000 bytes.
    find->current = reinterpret_cast<NamedStreamNode*>(nodes + nodeSize);
    expect(!FindNextNamedStream(find, &record, &error) && error == 234, "a name without room");
    expect(FindCloseNamedStream(find, &error) && error == 0, "closing the list");
    expect(!FindCloseNamedStream(nullptr, &error) && error == 87, "no list");
}

}  // namespace

int main() {
    std::string path = std::filesystem::temp_directory_path() / "zar-streams-XXXXXX";
    // mkstemp has put the real name into path, and the handle goes before any are counted.
    close(mkstemp(path.data()));
    std::ofstream(path) << "content";
    const long before = openFiles();
    expect(streamsOf(path) == "=7 ", "a plain file has one stream without a name");
    setxattr(path.c_str(), "user.bare", "12345", 5, 0);
    setxattr(path.c_str(), "user.second", "", 0, 0);
    expect(streamsOf(path) == "=7 bare=5 second=0 ", "all streams by their bare names");
    // Stops after one stream, so the search is closed in the middle. What it might leave open
    // shows in the count below.
    streamsOf(path, 1);
    expect(streamsOf(path + ".missing") == "none", "a missing file");
    listsNodes();
    expect(openFiles() == before, "no handle is left open");
    expect(!dlsym(RTLD_DEFAULT, "CreateFileW"), "nothing else is exported");
    std::filesystem::remove(path);
    return failures;
}
