// What the platform layer adds to the system calls themselves: a walk over many
// small files, and opening, reading and closing them.
#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/current.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/machine.h"

namespace {

constexpr int directories = 200;
constexpr int filesInEach = 250;
constexpr int files = directories * filesInEach;

class Tree {
public:
    Tree()
        : folder_(std::filesystem::temp_directory_path() / "zar-bench"),
          machine_(folder_ + "/machine"),
          present_(machine_) {
        machine_.paths().mapDrive(u'C', folder_ + "/C/some/way/below/the/root");
        for (int d = 0; d < directories; ++d) {
            const std::string directory = root() + "/directory" + std::to_string(d);
            std::filesystem::create_directories(directory);
            for (int f = 0; f < filesInEach; ++f)
                std::ofstream(directory + "/file number " + std::to_string(f) + ".txt")
                    << "some small content";
        }
    }
    ~Tree() { std::filesystem::remove_all(folder_); }
    std::string root() const { return folder_ + "/C/some/way/below/the/root"; }

private:
    std::string folder_;
    zar::Machine machine_;
    zar::Present<zar::Machine> present_;
};

Tree& tree() {
    static Tree instance;
    return instance;
}

int walk(const std::u16string& path) {
    zar::DirectoryReader reader;
    zar::DirectoryEntry entry;
    int count = 0;
    reader.open(path);
    while (reader.next(entry)) {
        ++count;
        if (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) count += walk(path + u"\\" + entry.name);
    }
    return count;
}

int walkRaw(const std::string& path) {
    DIR* directory = opendir(path.c_str());
    int count = 0;
    while (const dirent* entry = readdir(directory)) {
        if (entry->d_name[0] == '.') continue;
        struct statx facts;
        statx(dirfd(directory), entry->d_name, AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS, &facts);
        ++count;
        if (S_ISDIR(facts.stx_mode)) count += walkRaw(path + "/" + entry->d_name);
    }
    closedir(directory);
    return count;
}

void Walk(benchmark::State& state) {
    tree();
    for (auto _ : state) benchmark::DoNotOptimize(walk(u"C:"));
    state.SetItemsProcessed(state.iterations() * files);
}

void WalkBySystemCalls(benchmark::State& state) {
    tree();
    for (auto _ : state) benchmark::DoNotOptimize(walkRaw(tree().root()));
    state.SetItemsProcessed(state.iterations() * files);
}

void ReadSmallFile(benchmark::State& state) {
    tree();
    char block[4096];
    DWORD done = 0;
    for (auto _ : state) {
        const HANDLE file =
            CreateFileW(u"\\\\?\\C:\\directory7\\file number 7.txt", GENERIC_READ, FILE_SHARE_READ, nullptr,
                        OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_SEQUENTIAL_SCAN, nullptr);
        while (ReadFile(file, block, sizeof block, &done, nullptr) && done > 0) {
        }
        CloseHandle(file);
    }
}

void ReadSmallFileBySystemCalls(benchmark::State& state) {
    const std::string path = tree().root() + "/directory7/file number 7.txt";
    char block[4096];
    for (auto _ : state) {
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        while (read(file, block, sizeof block) > 0) {
        }
        close(file);
    }
}

BENCHMARK(WalkBySystemCalls)->Unit(benchmark::kMillisecond);
BENCHMARK(Walk)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadSmallFileBySystemCalls);
BENCHMARK(ReadSmallFile);

}  // namespace
