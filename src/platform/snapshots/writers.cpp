#include <sys/stat.h>

#include <algorithm>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/snapshots/text_writer.h"
#include "platform/snapshots/their_files.h"
#include "platform/snapshots/writer.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The drives as they were at one moment: local versions rest on it.
class FileSystemWriter : public Writer {
public:
    std::string_view name() const override { return fileSystemWriterName; }
    std::vector<Component> components(const Wanted&) override {
        std::vector<Component> drives;
        for (const Volume* const drive : pathMap().drives())
            drives.push_back({.name = toUtf8(drive->name),
                              .files = {drive->directory.empty() ? "/" : drive->directory},
                              .momentIsEnough = true,
                              .isCopied = false});
        return drives;
    }
};

std::uintmax_t sizeOf(const Descriptor& found, Size which) {
    constexpr std::uintmax_t unit = 512;  // of st_blocks, whatever the file system
    struct stat facts;
    if (!found.open() || fstat(found.number(), &facts) != 0) return 0;
    if (S_ISREG(facts.st_mode)) {
        const auto length = static_cast<std::uintmax_t>(facts.st_size);
        const auto taken = static_cast<std::uintmax_t>(facts.st_blocks) * unit;
        return which == Size::copied ? length : std::min(length, taken);
    }
    std::uintmax_t size = 0;
    std::error_code error;
    if (S_ISDIR(facts.st_mode))
        for (const std::string& name : namesIn(found.path(), error))
            size += sizeOf(lookFor(name, &found), which);
    return size;
}

}  // namespace

std::uintmax_t sizeOfFiles(const Component& component, Size which) {
    std::uintmax_t size = 0;
    for (const std::string& file : component.files) size += sizeOf(lookFor(file), which);
    return size;
}

std::vector<std::unique_ptr<Writer>> machineWriters(bool forSnapshots) {
    std::vector<std::unique_ptr<Writer>> writers;
    writers.push_back(std::make_unique<SqliteWriter>());
    for (const std::string& text : textsOf("writer")) {
        auto writer = std::make_unique<TextWriter>(text);
        if (!forSnapshots || writer->helpsSnapshots()) writers.push_back(std::move(writer));
    }
    if (!forSnapshots) writers.push_back(std::make_unique<FileSystemWriter>());
    return writers;
}

}  // namespace zar
