/*
 * Creates disk files on the host, removes them, and fills them by writing straight to the places
 * that their data has in the file. makeDisk goes through libvirt where the datastore is a pool,
 * and else through qemu-img. NewDisk::open reads the file's map from qemu-img once into runs_;
 * write and read then turn each address of the disk into a position in the file with eachRun. Only
 * areas that had a place when the file was opened can be reached, so a qcow2 file needs its layout
 * beforehand. Call close to learn whether the data arrived: the destructor drops the descriptor
 * without a word.
 */
#include "vm/host/new_disk.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <filesystem>
#include <string_view>
#include <utility>

#include "base/codes.h"
#include "vm/host/xml_tree.h"

namespace zar {
namespace {

// What qemu-img says; false when it fails.
bool qemuImg(std::vector<std::string> arguments, std::string& output) {
    arguments.insert(arguments.begin(), "qemu-img");
    std::vector<char*> words;
    // These point into `arguments`, which must not change from here on.
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) < 0) return false;
    // The child borrows the parent's memory until it calls execvp or _exit, so the words are made
    // ready before and the child does nothing but system calls.
    const pid_t process = vfork();
    if (process == 0) {
        dup2(ends[1], STDOUT_FILENO);
        dup2(ends[1], STDERR_FILENO);
        execvp(words[0], words.data());
        // Not exit(): that would run the parent's cleanup in the shared memory.
        _exit(127);
    }
    ::close(ends[1]);
    std::array<char, 1 << 16> room;
    // Reads to the end before waiting: a child that fills the pipe would otherwise never finish.
    // The end comes only because the parent has closed its own writing end.
    for (ssize_t count; (count = ::read(ends[0], room.data(), room.size())) > 0;)
        output.append(room.data(), static_cast<std::size_t>(count));
    ::close(ends[0]);
    int status = -1;
    return process > 0 && waitpid(process, &status, 0) == process && status == 0;
}

// A number in what "qemu-img map --output=json" says of an area.
bool numberIn(std::string_view area, std::string_view name, std::uint64_t& number) {
    // The name comes with its quotes and colon, and the first digits behind it count: "start":
    // 65536 gives 65536. False also means that the area has no such entry, as with "offset" where
    // nothing is stored.
    const std::size_t at = area.find(name);
    if (at == area.npos) return false;
    const std::string_view text = area.substr(area.find_first_of("0123456789", at + name.size()));
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

}  // namespace

// For "a/b" and ".qcow2" it tries a_b.qcow2, then a_b-2.qcow2, a_b-3.qcow2 and so on. The name is
// not reserved: it is free only at the moment of the check.
std::string freeName(const std::string& folder, std::string name, const std::string& ending) {
    std::ranges::replace(name, '/', '_');
    std::string file = folder + '/' + name + ending;
    for (int i = 2; std::filesystem::exists(file); ++i)
        file = folder + '/' + name + '-' + std::to_string(i) + ending;
    return file;
}

void removeDisk(virConnect* connection, const std::string& file) {
    const StorageVolume volume(virStorageVolLookupByPath(connection, file.c_str()));
    if (volume && virStorageVolDelete(volume.get(), 0) == 0) return;
    std::error_code error;
    // Reached when libvirt knows no such volume or would not delete it. Block devices are left
    // alone, and errors are swallowed.
    if (std::filesystem::is_regular_file(file, error)) std::filesystem::remove(file, error);
}

Rc makeDisk(virConnect* connection, const Datastore& datastore, const std::string& file,
            const std::string& format, std::uint64_t size, Layout layout) {
    const std::size_t slash = file.rfind('/');
    // For formats other than qcow2 the layout has no effect.
    const bool isLaidOut = format == "qcow2" && layout == Layout::now;
    const StoragePool pool(datastore.isPool() ? virStoragePoolLookupByName(connection, datastore.name.c_str())
                                              : nullptr);
    if (pool) {
        XmlTree tree("<volume/>");
        XmlNode root = tree.root();
        root.add("name").setText(file.substr(slash + 1));
        root.add("capacity").set("unit", "bytes").setText(std::to_string(size));
        root.add("allocation").setText("0");
        XmlNode target = root.add("target");
        target.add("format").set("type", format);
        // Older qcow2 files keep no bitmaps: it could not be told later what has changed.
        if (format == "qcow2") target.add("compat").setText("1.1");
        const unsigned flags = isLaidOut ? VIR_STORAGE_VOL_CREATE_PREALLOC_METADATA : 0;
        return StorageVolume(virStorageVolCreateXML(pool.get(), tree.text().c_str(), flags)) ? Rc()
                                                                                             : failure();
    }
    std::string output;
    std::vector<std::string> arguments{"create", "-q", "-f", format, file, std::to_string(size)};
    // Goes in before the last two words, the file and the size, which must stay at the end.
    if (isLaidOut) arguments.insert(arguments.end() - 2, {"-o", "preallocation=metadata"});
    return qemuImg(std::move(arguments), output) ? Rc() : failure(rc::writeFailed, output);
}

NewDisk::~NewDisk() {
    if (file_ >= 0) ::close(file_);
}

Rc NewDisk::open(const std::string& file, const std::string& format) {
    name_ = file;
    std::string map;
    if (!qemuImg({"map", "-f", format, "--output=json", file}, map)) return failure(rc::writeFailed, map);
    // The areas are flat objects, so the next closing brace ends each one.
    for (std::size_t at = 0; (at = map.find('{', at)) != map.npos; ++at) {
        const std::string_view area = std::string_view(map).substr(at, map.find('}', at) - at);
        Run run{};
        if (!numberIn(area, "\"start\":", run.at) || !numberIn(area, "\"length\":", run.length)) break;
        // Areas without a place count for the size too, but get no run.
        size_ = run.at + run.length;
        if (numberIn(area, "\"offset\":", run.place)) runs_.push_back(run);
    }
    file_ = ::open(file.c_str(), O_RDWR | O_CLOEXEC);
    return file_ < 0 ? failure(rc::writeFailed, file + " can't be opened") : Rc();
}

template <class Bytes, class Move>
Rc NewDisk::eachRun(std::uint64_t at, Bytes bytes, Move move) const {
    // Finds the first run that begins after `at`; the one before it is the only one that can hold
    // `at`.
    auto run = std::ranges::upper_bound(runs_, at, {}, &Run::at);
    if (run != runs_.begin()) --run;
    for (; !bytes.empty(); ++run) {
        if (run == runs_.end() || at < run->at || at >= run->at + run->length)
            return failure(rc::writeFailed, name_ + " has no place for some of the data");
        const std::size_t count = std::min<std::uint64_t>(bytes.size(), run->at + run->length - at);
        for (std::size_t done = 0; done < count;) {
            // With a run at 65536 that lies at 393216 in the file, address 65636 goes to 393216 +
            // 65636 - 65536 = 393316. Short transfers go on from `done`.
            const ssize_t moved =
                move(bytes.subspan(done, count - done), static_cast<off_t>(run->place + at - run->at + done));
            if (moved <= 0)
                return failure(errno == ENOSPC ? rc::diskFull : rc::writeFailed, name_ + " can't be written");
            done += static_cast<std::size_t>(moved);
        }
        at += count;
        bytes = bytes.subspan(count);
    }
    return {};
}

Rc NewDisk::write(std::uint64_t at, std::span<const std::byte> bytes) {
    const Rc rc = eachRun(
        at, bytes, [&](auto part, off_t place) { return pwrite(file_, part.data(), part.size(), place); });
    // On its way to the disk while the next data comes: else all of that is left for the end.
    constexpr std::uint64_t portion = 32 << 20;
    // With 33,000,000 bytes before and 1,000,000 now, the sum passes 33,554,432, and the kernel is
    // told to start writing. It is only a hint, so its result is ignored; fsync in close()
    // decides.
    const std::uint64_t before = written_.fetch_add(bytes.size());
    if (before / portion != (before + bytes.size()) / portion)
        (void)sync_file_range(file_, 0, 0, SYNC_FILE_RANGE_WRITE);
    return rc;
}
Rc NewDisk::read(std::uint64_t at, std::span<std::byte> bytes) const {
    return eachRun(at, bytes,
                   [&](auto part, off_t place) { return pread(file_, part.data(), part.size(), place); });
}

Rc NewDisk::close() {
    if (file_ < 0) return {};
    const bool isThere = fsync(file_) == 0;
    // The descriptor becomes -1 whatever happens, so that neither a second call nor the destructor
    // closes it again.
    const bool isClosed = ::close(std::exchange(file_, -1)) == 0;
    return isThere && isClosed ? Rc() : failure(rc::writeFailed, name_ + " can't be written");
}

}  // namespace zar
