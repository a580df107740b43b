/*
 * Puts together the writers of this machine and adds up the sizes of a component's files.
 * machineWriters makes the SQLite writer, one writer for each name that texts describe and, unless
 * they are for snapshots, one for the drives as a whole. Texts that share a name are joined behind
 * one object, which marks each component with the text that it came from and later passes calls
 * about it to that same text. Sizes are found through lookFor, so a link met in a folder adds
 * nothing and its target is not counted.
 */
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
#include "platform/volumes/mount_table.h"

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
        // Disks without a letter go by their folders.
        for (const MountedFileSystem& mount : mountsOf("")) {
            const auto isKnown = [&](const Component& drive) {
                return drive.files.front() == mount.directory;
            };
            // drives grows within this loop, so a directory that is in the mount table twice, or
            // that already has a drive, is listed once.
            if (!mount.directory.empty() && mount.type != "squashfs" &&
                mount.directory.find_first_of("\\^\n") == mount.directory.npos &&
                std::ranges::none_of(drives, isKnown) && !deviceMountedAt(mount.directory).empty())
                drives.push_back({.name = mount.directory,
                                  .files = {mount.directory},
                                  .momentIsEnough = true,
                                  .isCopied = false});
        }
        return drives;
    }
};

// Several texts may describe writers of one name. People and backups know them as one, whose components each
// go by the words of their own text.
class SameNamedWriters : public Writer {
public:
    // There must be at least one text, as the name, the usage and the fallback in its are those of
    // the first. machineWriters gives two or more, all of one name.
    explicit SameNamedWriters(std::vector<std::unique_ptr<TextWriter>> texts) : texts_(std::move(texts)) {}

    std::string_view name() const override { return texts_.front()->name(); }
    WriterUsage usage() const override { return texts_.front()->usage(); }
    std::vector<Component> components(const Wanted& wanted) override {
        std::vector<Component> all;
        for (const auto& text : texts_)
            for (Component& component : text->components(wanted)) {
                // This mark is how its finds the way back from a component to the text whose
                // commands fit it.
                component.text.set(ofText, text->id());
                all.push_back(std::move(component));
            }
        return all;
    }
    bool listsRunning() const override { return isAny(&TextWriter::listsRunning); }
    bool isOneProgram() const override { return false; }
    bool startsPrograms() const override { return isAny(&TextWriter::startsPrograms); }
    bool isOfOwners() const override { return isAny(&TextWriter::isOfOwners); }
    bool mayHaveWorthless() const override { return isAny(&TextWriter::mayHaveWorthless); }
    // What one of them could not tell was said.
    DWORD error() const override {
        // An error is told only when every text has one, and then it is that of the first. One
        // failing and one good text answer 0.
        const bool isAnyGood = std::ranges::any_of(texts_, [](const auto& one) { return one->error() == 0; });
        return isAnyGood ? 0 : texts_.front()->error();
    }

    std::unique_ptr<Hold> hold(const Component& component, Deadline until) override {
        return its(component).hold(component, until);
    }
    DWORD copy(const Component& component, const std::string& directory, Deadline until,
               std::vector<Copied>& copies, const std::stop_token& stop) override {
        return its(component).copy(component, directory, until, copies, stop);
    }
    DWORD check(const Component& component, const std::vector<std::string>& files) override {
        return its(component).check(component, files);
    }
    DWORD stop(const Component& component, const std::stop_token& stop) override {
        return its(component).stop(component, stop);
    }
    DWORD start(const Component& component) override { return its(component).start(component); }
    DWORD moved(const std::vector<std::string>& from, const std::vector<std::string>& to) override {
        return each([&](TextWriter& one) { return one.moved(from, to); });
    }
    DWORD saved(const std::vector<std::string>& components) override {
        return each([&](TextWriter& one) {
            std::vector<std::string> own;
            // An empty wish lists all that the text has, and only those of the saved names that
            // are its own are passed on. With the path "a/b" and the name "c" the name to look for
            // is "a/b/c", without a path just "c". A text that has none of them is not called.
            for (const Component& component : one.components({})) {
                std::string name = component.path + (component.path.empty() ? "" : "/") + component.name;
                if (std::ranges::find(components, name) != components.end()) own.push_back(std::move(name));
            }
            return own.empty() ? 0 : one.saved(own);
        });
    }

private:
    bool isAny(bool (TextWriter::*is)() const) const {
        return std::ranges::any_of(texts_, [&](const auto& one) { return ((*one).*is)(); });
    }
    // All texts get the call, even after one has failed. The answer is the first error: 0, 5 and 7
    // give 5.
    DWORD each(auto work) {
        DWORD first = 0;
        for (const auto& one : texts_)
            if (const DWORD error = work(*one); first == 0) first = error;
        return first;
    }
    TextWriter& its(const Component& component) const {
        const auto found = std::ranges::find(texts_, component.text.get(ofText), &TextWriter::id);
        // A component without a known mark goes to the first text, so that there is one to answer.
        return found == texts_.end() ? *texts_.front() : **found;
    }

    const std::vector<std::unique_ptr<TextWriter>> texts_;
};

// Calls itself for what lies in a folder. What can't be opened, and what is neither a file nor a
// folder, adds 0, so the sum is of what could be seen.
std::uintmax_t sizeOf(const Descriptor& found, Size which) {
    constexpr std::uintmax_t unit = 512;  // of st_blocks, whatever the file system
    struct stat facts;
    if (!found.open() || fstat(found.number(), &facts) != 0) return 0;
    if (S_ISREG(facts.st_mode)) {
        const auto length = static_cast<std::uintmax_t>(facts.st_size);
        const auto taken = static_cast<std::uintmax_t>(facts.st_blocks) * unit;
        // A file with holes is longer than its blocks: with a length of 1 GiB and 8 blocks it
        // takes 4096 bytes, but 1073741824 when copied. The smaller one is what counts as taken,
        // so 100 bytes in 8 blocks are 100.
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
    std::vector<std::vector<std::unique_ptr<TextWriter>>> described;  // by their names
    for (const std::string& text : textsOf("writer")) {
        auto writer = std::make_unique<TextWriter>(text);
        if (forSnapshots && !writer->helpsSnapshots()) continue;
        const auto same = std::ranges::find_if(
            described, [&](const auto& others) { return others.front()->name() == writer->name(); });
        (same == described.end() ? described.emplace_back() : *same).push_back(std::move(writer));
    }
    for (auto& texts : described) {
        // With one text to a name there is nothing to choose between, so its writer is used
        // without a wrapper.
        if (texts.size() == 1)
            writers.push_back(std::move(texts.front()));
        else
            writers.push_back(std::make_unique<SameNamedWriters>(std::move(texts)));
    }
    if (!forSnapshots) writers.push_back(std::make_unique<FileSystemWriter>());
    return writers;
}

}  // namespace zar
