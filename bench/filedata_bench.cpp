// The backup data stream against the tools that people use for the same: a tree of small
// files against tar, one large file against dd, and the way back against tar.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "base/current.h"
#include "filedata/fio.h"
#include "filedata/fs_types.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/machine.h"

namespace {

using namespace zar;

constexpr int directories = 100;
constexpr int filesInEach = 200;
constexpr int files = directories * filesInEach;
constexpr std::size_t smallSize = 4096;
constexpr std::uint64_t largeSize = std::uint64_t{1} << 30;
constexpr std::size_t bufferSize = 256 << 10;

class Trees {
public:
    Trees()
        : folder_(std::filesystem::temp_directory_path() / "zar-stream-bench"),
          machine_(folder_ + "/machine"),
          presentMachine_(machine_),
          presentTypes_(types_) {
        machine_.paths().mapDrive(u'C', folder_);
        const std::string content(smallSize, 'x');
        for (int d = 0; d < directories; ++d) {
            const std::string directory = folder_ + "/small/directory" + std::to_string(d);
            std::filesystem::create_directories(directory);
            for (int f = 0; f < filesInEach; ++f)
                std::ofstream(directory + "/file" + std::to_string(f)) << content;
        }
        std::ofstream large(folder_ + "/large", std::ios::binary);
        const std::string block(1 << 20, 'y');
        for (std::uint64_t size = 0; size < largeSize; size += block.size()) large << block;
    }
    ~Trees() { std::filesystem::remove_all(folder_); }
    const std::string& folder() const { return folder_; }

private:
    std::string folder_;
    Machine machine_;
    FsTypes types_;
    Present<Machine> presentMachine_;
    Present<FsTypes> presentTypes_;
};

Trees& trees() {
    static Trees instance;
    return instance;
}

std::uint64_t steps(FILETIME time) {
    return std::uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
}

attrib_t attribOf(const DirectoryEntry& entry) {
    attrib_t attrib;
    const bool directory = entry.attributes & FILE_ATTRIBUTE_DIRECTORY;
    attrib.type = directory ? objectType::directory : objectType::file;
    attrib.fileSize = entry.size;
    attrib.dep.dwFileAttributes = entry.attributes;
    attrib.dep.ftCreationTime = steps(entry.creationTime);
    attrib.dep.ftLastAccessTime = steps(entry.lastAccessTime);
    attrib.dep.ftLastWriteTime = steps(entry.lastWriteTime);
    return attrib;
}

std::vector<std::uint8_t>& buffer() {
    static std::vector<std::uint8_t> room(bufferSize);
    return room;
}

std::uint64_t streamOut(const fileSpec_t& spec, const attrib_t& attrib) {
    fioHandlePtr file;
    if (fioOpen(spec, &attrib, OpenMode::read, file).failed()) std::abort();
    std::uint64_t bytes = 0;
    std::size_t count = 0;
    while (fioRead(*file, buffer(), count).ok()) bytes += count;
    if (fioClose(file).failed()) std::abort();
    return bytes;
}

void visit(const std::u16string& hl, const std::function<void(const fileSpec_t&, const attrib_t&)>& each) {
    DirectoryReader reader;
    DirectoryEntry entry;
    reader.open(u"C:" + hl);
    while (reader.next(entry)) {
        each(fmNewFileSpec(u"C:", hl, u"\\" + entry.name), attribOf(entry));
        if (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) visit(hl + u"\\" + entry.name, each);
    }
}

void shell(benchmark::State& state, const std::string& command) {
    const std::string line = "cd '" + trees().folder() + "' && " + command;
    for (auto _ : state)
        if (std::system(line.c_str()) != 0) std::abort();
}

void SmallFilesOut(benchmark::State& state) {
    trees();
    for (auto _ : state)
        visit(u"\\small", [](const auto& spec, const auto& attrib) { streamOut(spec, attrib); });
    state.SetItemsProcessed(state.iterations() * files);
}

void SmallFilesToTar(benchmark::State& state) {
    shell(state, "tar -cf - small | cat > /dev/null");
    state.SetItemsProcessed(state.iterations() * files);
}

void LargeFileOut(benchmark::State& state) {
    trees();
    DirectoryEntry entry;
    readEntry(u"C:\\large", entry);
    const attrib_t attrib = attribOf(entry);
    for (auto _ : state) streamOut(fmNewFileSpec(u"C:", u"", u"\\large"), attrib);
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * largeSize));
}

void LargeFileByDd(benchmark::State& state) {
    shell(state, "dd if=large of=/dev/null bs=256K status=none");
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * largeSize));
}

void SmallFilesBack(benchmark::State& state) {
    struct Object {
        fileSpec_t spec;
        attrib_t attrib;
        std::vector<std::uint8_t> stream;
    };
    trees();
    std::vector<Object> objects;
    visit(u"\\small", [&](const fileSpec_t& spec, const attrib_t& attrib) {
        fioHandlePtr file;
        if (fioOpen(spec, &attrib, OpenMode::read, file).failed()) std::abort();
        std::size_t count = 0;
        static_cast<void>(fioRead(*file, buffer(), count));
        Object& object = objects.emplace_back(spec, attrib);
        object.spec.hl = u"\\back" + spec.hl.str();
        object.stream.assign(buffer().begin(), buffer().begin() + static_cast<std::ptrdiff_t>(count));
    });
    for (auto _ : state) {
        RestoreRun run(u"C:\\back");
        for (const Object& object : objects) {
            fioHandlePtr file;
            if (fioOpen(object.spec, &object.attrib, OpenMode::write, file, &run).failed() ||
                fioWrite(*file, object.stream).failed() || fioClose(file).failed())
                std::abort();
        }
        state.PauseTiming();
        std::filesystem::remove_all(trees().folder() + "/back");
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * files);
}

void SmallFilesFromTar(benchmark::State& state) {
    const std::string folder = trees().folder();
    if (std::system(("cd '" + folder + "' && tar -cf small.tar small").c_str()) != 0) std::abort();
    for (auto _ : state) {
        std::filesystem::create_directory(folder + "/untar");
        if (std::system(("tar -xpf '" + folder + "/small.tar' -C '" + folder + "/untar'").c_str()) != 0)
            std::abort();
        state.PauseTiming();
        std::filesystem::remove_all(folder + "/untar");
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * files);
}

BENCHMARK(SmallFilesToTar)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SmallFilesOut)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LargeFileByDd)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LargeFileOut)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SmallFilesFromTar)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SmallFilesBack)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
