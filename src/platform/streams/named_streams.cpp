/*
 * Keeps named streams as extended attributes of the Linux file, and those that don't fit as files
 * in the machine directory, to which a reference attribute then points. openNamedStream turns the
 * name into an attribute, and load fetches the bytes into memory or opens the stored file; this
 * must come before any reading or writing. Changes in memory go back through save, which may move
 * the stream into the store. Streams that are taken whole wait for lastClose instead. Listing and
 * removal work on the attributes directly and find the stored files through largeFileOf.
 */
#include "platform/streams/named_streams.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "platform/files/extras.h"
#include "platform/files/files.h"
#include "platform/files/ntfs_facts.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/error_texts.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

constexpr std::size_t largestAttribute = 65536;  // no Linux file system takes more
constexpr std::string_view kinds[] = {"user.", "security.", "trusted.", "system."};

bool beginsWithKind(std::string_view name) {
    return std::any_of(std::begin(kinds), std::end(kinds), [&](auto kind) { return name.starts_with(kind); });
}

// Keeps this layer's own attributes and those of the system from showing as streams.
// attributeOfStream asks it too, so they can't be opened by name either.
bool isStream(std::string_view attribute) {
    return !attribute.starts_with(ownAttributes) && !attribute.starts_with("system.") &&
           !attribute.starts_with(ownAttributesOfRoot);
}

// "user.note" becomes "note", while "security.capability" keeps its full name. "user.user.x" also
// stays whole: cut to "user.x", it would lead attributeOfStream to another attribute.
std::u16string streamOfAttribute(std::string_view attribute) {
    // substr throws for a start behind the end, hence the min; an attribute of fewer than five
    // characters gives an empty name.
    const std::string_view name = attribute.substr(std::min(attribute.size(), kinds[0].size()));
    const bool short_ = attribute.starts_with(kinds[0]) && !name.empty() && !beginsWithKind(name);
    std::u16string stream;
    appendWindowsName(stream, short_ ? name : attribute);
    return stream;
}

// False for a name that can't be a stream here.
bool attributeOfStream(std::u16string_view stream, std::string& attribute) {
    std::string name;
    if (!appendAttributeName(name, stream)) return false;
    attribute = beginsWithKind(name) ? name : std::string(kinds[0]) + name;
    return isStream(attribute);
}

std::string largeNameOf(std::string_view attribute) {
    return std::string(largeStreamAttribute) + std::string(attribute);
}

// Takes errno values of the attribute calls. ERANGE here means a name that is too long, as
// readAttribute deals itself with a value that has outgrown its buffer.
DWORD attributeError(int number) {
    if (number == ENODATA) return ERROR_FILE_NOT_FOUND;
    if (number == ERANGE) return ERROR_FILENAME_EXCED_RANGE;
    return errorFromErrno(number);
}

bool isLabel(std::string_view attribute) {
    return attribute.starts_with("security.");
}

// Written at once or not at all. The key of a file belongs to the data that it has by then.
bool isTakenWhole(std::string_view attribute) {
    return isLabel(attribute) || streamOfAttribute(attribute) == windowsKeyStream;
}

// The reference to a part in the machine directory is an attribute that the file's owner may write. It stands
// for one that he could have written as well.
bool mayLieElsewhere(std::string_view attribute) {
    return attribute.starts_with(kinds[0]);
}

// ERANGE comes from a name that is too long as well. moveToStore then fails in its turn, because
// the name of the reference is longer still, and reports that error.
bool isTooLarge(int number) {
    return number == E2BIG || number == ENOSPC || number == ERANGE || number == EDQUOT;
}

// Answers 0 or an errno value. It asks for the size, then reads, and starts again when the value
// has grown in between.
int readAttribute(const ObjectRef& object, const std::string& name, std::vector<BYTE>& value) {
    ssize_t size = object.attribute(name.c_str(), nullptr, 0);
    while (size >= 0) {
        // One byte more than needed, so that an empty value isn't read with a size of 0, which
        // would only ask for the size again.
        value.resize(static_cast<std::size_t>(size) + 1);
        const ssize_t got = object.attribute(name.c_str(), value.data(), value.size());
        if (got >= 0) {
            value.resize(static_cast<std::size_t>(got));
            return 0;
        }
        if (errno != ERANGE) break;
        size = object.attribute(name.c_str(), nullptr, 0);  // it grew meanwhile
    }
    return errno;
}

// The reference comes from an attribute that the file's owner may write: only names
// that this layer makes are taken.
bool isStoreName(std::string_view name) {
    // moveToStore makes names of 40 to 66 characters, which these bounds let through. Neither a
    // slash nor a dot is allowed, so a name can't lead out of the streams directory.
    return name.size() > 20 && name.size() < 80 &&
           name.find_first_not_of("0123456789abcdef-") == std::string_view::npos;
}

// The start of the store names that belong to this object: device 8:1 and inode 255 give
// "80001-ff-". The hyphen at the end keeps inode f from matching a name made for inode ff.
std::string storeOwner(const ObjectRef& object) {
    struct statx facts;
    if (object.status(facts) != 0) return "-";
    char text[64];
    std::snprintf(text, sizeof text, "%x%04x-%llx-", facts.stx_dev_major, facts.stx_dev_minor,
                  static_cast<unsigned long long>(facts.stx_ino));
    return text;
}

// Empty without a machine. Opening or examining that path then fails with ENOENT, as for a stored
// file that is gone.
std::string storePath(std::string_view name) {
    const Machine* machine = current<Machine>();
    return machine ? machine->file("streams/") + std::string(name) : std::string();
}

// The file in the store that holds the stream; empty when the stream is not large.
std::string largeFileOf(const ObjectRef& object, const std::string& attribute, bool& owned) {
    // Has three answers: empty when there is no reference, a name in the store, or "-" for a
    // reference of the wrong form. The last still counts as a large stream, so callers must ask
    // isStoreName before they delete. owned is set only when a reference was read; callers start
    // it with false. It tells whether the name was made for this very device and inode.
    if (!mayLieElsewhere(attribute)) return {};
    std::vector<BYTE> value;
    if (readAttribute(object, largeNameOf(attribute), value) != 0) return {};
    const std::string name(value.begin(), value.end());
    owned = name.starts_with(storeOwner(object));
    return isStoreName(name) ? name : "-";
}

// Is in one of two states. While large_ is closed, bytes_ holds the whole content and position_
// counts; once large_ is open, the calls go to it and its own position counts. moveToStore changes
// from the first state to the second, and reset goes back.
class NamedStreamFile : public OpenFile {
public:
    NamedStreamFile(std::shared_ptr<DiskFile> file, std::string attribute)
        : file_(std::move(file)), attribute_(std::move(attribute)) {}
    ~NamedStreamFile() override { sharing().leave(); }  // while the file is open: see DiskFile

    // What the stream holds now. 2 when there is none.
    DWORD load(bool writes);

    // Makes it, or makes it empty.
    bool reset();

    bool readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) override;
    bool writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) override;
    bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) override;
    bool size(std::uint64_t& size) override;
    bool cutHere() override;
    bool flush() override;
    DWORD lastClose() override;

    ObjectRef object() const override { return file_->object(); }
    mode_t type() const override { return file_->type(); }
    int descriptor() const override { return large_.number(); }

private:
    bool save();
    bool moveToStore();

    std::shared_ptr<DiskFile> file_;
    std::string attribute_;
    std::vector<BYTE> bytes_;
    std::uint64_t position_ = 0;
    Descriptor large_;           // open when the bytes are in the store
    bool savesOnClose_ = false;  // it is taken whole
};

// The reference is looked at before the plain attribute, so it wins when both exist. A reference
// whose file is gone gives ERROR_FILE_CORRUPT rather than "not found", which lets openNamedStream
// tell a lost stream from one that never was.
DWORD NamedStreamFile::load(bool writes) {
    bool owned = false;
    const std::string stored = largeFileOf(object(), attribute_, owned);
    if (stored.empty()) {
        const int failed = readAttribute(object(), attribute_, bytes_);
        return failed ? attributeError(failed) : 0;
    }
    large_ =
        Descriptor(::open(storePath(stored).c_str(), (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NOFOLLOW));
    if (!large_.open()) return errno == ENOENT ? ERROR_FILE_CORRUPT : errorFromErrno(errno);
    // A reader may use the bytes of another file's stream as they are. A writer must own them
    // first, or its changes would show in the original.
    if (!writes || owned) return 0;

    // The file is a copy and refers to what the original owns.
    const Descriptor original = std::move(large_);
    std::vector<BYTE> block(1 << 20);
    // bytes_ is still empty here, so this makes an empty file under this object's name and sets
    // the reference to it. The content follows in blocks of 1 MiB, and the original's file stays.
    if (!moveToStore()) return GetLastError();
    for (DWORD count = 0;;) {
        if (!original.read(block, count)) return GetLastError();
        if (count == 0) break;
        if (!large_.write({block.data(), count}, count)) return GetLastError();
    }
    // Copying has left the position at the end; a newly opened stream starts at 0.
    std::uint64_t start = 0;
    return large_.seek(0, FILE_BEGIN, start) ? 0 : GetLastError();
}

// The empty attribute is written first, then the reference goes, then the stored file. If save
// fails, the reference and its file are still there. A file that another object owns is left
// alone.
bool NamedStreamFile::reset() {
    const ObjectRef owner = object();
    bool owned = false;
    const std::string stored = largeFileOf(owner, attribute_, owned);
    bytes_.clear();
    position_ = 0;
    large_.close();
    if (!save()) return false;
    if (!stored.empty()) {
        owner.removeAttribute(largeNameOf(attribute_).c_str());
        if (owned && isStoreName(stored)) unlink(storePath(stored).c_str());
    }
    return true;
}

// Writes the whole value each time. A stream that is taken whole is only marked here, and
// lastClose writes it.
bool NamedStreamFile::save() {
    if (isTakenWhole(attribute_)) return savesOnClose_ = true;
    if (bytes_.size() <= largestAttribute) {
        if (object().setAttribute(attribute_.c_str(), bytes_.data(), bytes_.size()) == 0) return true;
        if (errno == ENOTSUP) noticeNoAttributes();
        // An empty value is never moved to the store, since the reference would need more room
        // than it does. reset relies on this: after it, large_ stays closed.
        if (!isTooLarge(errno) || bytes_.empty()) return failWith(attributeError(errno));
    }
    return moveToStore();
}

// Writes the file first, then the reference, and removes the plain attribute last. A failure on
// the way deletes the new file and leaves the attribute as it was.
bool NamedStreamFile::moveToStore() {
    Machine* const machine = current<Machine>();
    if (!machine || !mayLieElsewhere(attribute_)) return failWith(ERROR_DISK_FULL);
    // The result doesn't matter: the directory mostly exists already, and if it can't be made, the
    // open below fails and tells why.
    mkdir(machine->file("streams").c_str(), 0700);

    // Gives 32 hexadecimal digits behind the owner's part. O_EXCL makes the open fail rather than
    // take a file that exists.
    std::uint64_t number[2];
    if (getrandom(number, sizeof number, 0) != sizeof number) return failWithErrno();
    char random[40];
    std::snprintf(random, sizeof random, "%016llx%016llx", static_cast<unsigned long long>(number[0]),
                  static_cast<unsigned long long>(number[1]));
    const std::string name = storeOwner(object()) + random;
    const std::string path = storePath(name);
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file.open()) return failWithErrno();
    DWORD count = 0;
    std::uint64_t position = 0;
    // The position moves along with the bytes, even when it lies behind their end. cutHere and
    // calls without a place go on from there.
    bool good =
        file.write(bytes_, count) && file.seek(static_cast<std::int64_t>(position_), FILE_BEGIN, position);
    if (good && object().setAttribute(largeNameOf(attribute_).c_str(), name.data(), name.size()) != 0)
        good = failWith(attributeError(errno));
    if (!good) {
        unlink(path.c_str());
        return false;
    }
    // The result isn't needed: if the attribute stays, load still prefers the reference.
    object().removeAttribute(attribute_.c_str());
    large_ = std::move(file);
    bytes_ = {};
    // A stream that is taken whole can outgrow the limit too. Were the mark left, lastClose would
    // write the now empty bytes_ into the plain attribute.
    savesOnClose_ = false;
    machine->noticeOnce(toUtf16(laterNameOf(object().currentPath()) +
                                ": its file system has no room for the attribute \"" + attribute_ +
                                "\". It is kept in " + machine->file("streams") + " and is lost with that."));
    return true;
}

bool NamedStreamFile::readAt(std::span<BYTE> room, DWORD& count, const std::uint64_t* at) {
    if (large_.open()) return large_.read(room, count, at);
    // A place behind the end is drawn back to it. With 10 bytes, reading 5 at 8 gives 2, and
    // reading at 20 gives 0, which means the end.
    const std::uint64_t from = std::min<std::uint64_t>(at ? *at : position_, bytes_.size());
    count = static_cast<DWORD>(std::min<std::uint64_t>(room.size(), bytes_.size() - from));
    std::copy_n(bytes_.begin() + static_cast<std::ptrdiff_t>(from), count, room.begin());
    if (!at) position_ = from + count;
    return true;
}

// Writes all or nothing while the stream is in memory. A write that would end above 65536, such as
// 1000 bytes at 65000, moves the stream to the store first, and the bytes then go to the file.
bool NamedStreamFile::writeAt(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at) {
    count = 0;
    const std::uint64_t from = at ? *at : position_;
    if (!large_.open() && from + bytes.size() > largestAttribute && !moveToStore()) return false;
    if (large_.open()) return large_.write(bytes, count, at);

    std::vector<BYTE> before = bytes_;
    // A gap is filled with zeros: 5 bytes written at 20 into a stream of 10 make it 25 long, with
    // bytes 10 to 19 zero.
    if (bytes_.size() < from + bytes.size()) bytes_.resize(from + bytes.size());
    std::copy(bytes.begin(), bytes.end(), bytes_.begin() + static_cast<std::ptrdiff_t>(from));
    // Must come before save, which may move the stream to the store and hands position_ on to the
    // file. If save fails, position and bytes are put back.
    if (!at) position_ = from + bytes.size();
    if (!save()) {
        bytes_ = std::move(before);
        if (!at) position_ = from;
        return false;
    }
    count = static_cast<DWORD>(bytes.size());
    return true;
}

// Going behind the end is allowed and doesn't make the stream longer; a later write or cutHere
// does. With 10 bytes, -3 from the end gives 7 and -11 fails, leaving the position as it was.
bool NamedStreamFile::seek(std::int64_t distance, DWORD method, std::uint64_t& position) {
    if (large_.open()) return large_.seek(distance, method, position);
    const std::uint64_t base = method == FILE_BEGIN ? 0 : method == FILE_CURRENT ? position_ : bytes_.size();
    const std::int64_t reached = static_cast<std::int64_t>(base) + distance;
    if (reached < 0) return failWith(ERROR_NEGATIVE_SEEK);
    position = position_ = static_cast<std::uint64_t>(reached);
    return true;
}

bool NamedStreamFile::size(std::uint64_t& size) {
    if (large_.open()) return large_.size(size);
    size = bytes_.size();
    return true;
}

// Makes the stream end at the position, be it shorter or longer than before. A position above the
// limit takes the stream to the store first, so bytes_ never grows beyond it here.
bool NamedStreamFile::cutHere() {
    if (!large_.open() && position_ > largestAttribute && !moveToStore()) return false;
    if (large_.open()) {
        std::uint64_t position = 0;
        return large_.seek(0, FILE_CURRENT, position) && large_.resize(position);
    }
    bytes_.resize(position_);
    return save();
}

// In memory there is nothing to do: save has already set the attribute, and a stream that is taken
// whole still waits for lastClose.
bool NamedStreamFile::flush() {
    return !large_.open() || fsync(large_.number()) == 0 || failWithErrno();
}

DWORD NamedStreamFile::lastClose() {
    // The mark is cleared as it is read, so a second call does nothing and doesn't repeat a failed
    // write.
    if (!std::exchange(savesOnClose_, false)) return 0;
    if (object().setAttribute(attribute_.c_str(), bytes_.data(), bytes_.size()) == 0) return 0;
    if (errno == ENOTSUP) noticeNoAttributes();
    // Labels belong to the place where a file lies; only this one is the program's own.
    const bool isMissed = !isLabel(attribute_) || attribute_ == "security.capability";
    // ENOTSUP isn't an error for the caller, as noticeNoAttributes has been called for it. A label
    // other than the capability may be lost silently.
    return isMissed && errno != ENOTSUP ? attributeError(errno) : 0;
}

}  // namespace

// Gives the names one after the other, each closed by a zero, and answers 0 or an errno value. If
// 256 bytes are too few, it tries 4096, then 16384 and so on while ERANGE comes back.
int readAttributeNames(const ObjectRef& object, std::string& names) {
    char few[256];  // most objects have none
    const ssize_t length = object.attributeNames(few, sizeof few);
    if (length >= 0) {
        names.assign(few, static_cast<std::size_t>(length));
        return 0;
    }
    names.clear();
    if (errno != ERANGE) return errno;
    names.resize(4096);
    while (true) {
        const ssize_t size = object.attributeNames(names.data(), names.size());
        if (size >= 0) {
            names.resize(static_cast<std::size_t>(size));
            return 0;
        }
        const int failed = errno;
        if (failed != ERANGE) {
            names.clear();
            return failed;
        }
        names.resize(names.size() * 4);
    }
}

// What can't be read of an attribute must not keep the file itself from travelling.
static void noticeUnreadable(const ObjectRef& object, const std::string& attribute, DWORD error) {
    if (Machine* machine = current<Machine>())
        machine->noticeOnce(toUtf16(object.currentPath() + " goes without its attribute \"" + attribute +
                                    "\", which can't be read: " + std::string(errorText(error))));
}

// Gives small streams with their content but large ones only with their size; whoever needs those
// bytes must open the stream. A file system without attributes counts as one without streams.
DWORD listNamedStreams(const ObjectRef& object, std::vector<NamedStream>& streams) {
    streams.clear();
    std::string names;
    if (const int failed = readAttributeNames(object, names))
        return failed == ENOTSUP ? 0 : errorFromErrno(failed);
    std::unique_ptr<BYTE[]> value;
    for (std::string_view rest = names; !rest.empty();) {
        const std::string name(takePart(rest, '\0'));
        if (name == "security.capability" && !givesRights(object)) continue;
        if (name.starts_with(largeStreamAttribute)) {
            const std::string attribute = name.substr(largeStreamAttribute.size());
            if (!isStream(attribute) || !mayLieElsewhere(attribute)) continue;
            bool owned = false;
            struct stat facts = {};
            // It may have been written by another user or on another machine.
            if (stat(storePath(largeFileOf(object, attribute, owned)).c_str(), &facts) != 0)
                noticeUnreadable(object, attribute, errorFromErrno(errno));
            else
                streams.push_back(
                    {streamOfAttribute(attribute), static_cast<std::uint64_t>(facts.st_size), {}});
        } else if (isStream(name)) {
            // Made at the first small stream and used again for the next ones, so an object
            // without any costs no allocation.
            if (!value) value = std::make_unique_for_overwrite<BYTE[]>(largestAttribute);
            const ssize_t size = object.attribute(name.c_str(), value.get(), largestAttribute);
            if (size >= 0)
                streams.push_back({streamOfAttribute(name),
                                   static_cast<std::uint64_t>(size),
                                   {value.get(), value.get() + size}});
            else if (errno != ENODATA)
                noticeUnreadable(object, name, errorFromErrno(errno));
        }
    }
    // The key comes last: it closes all that the file has.
    const auto place = [](const NamedStream& stream) {
        // false sorts before true, so the key ends up behind the others, which are in the order of
        // their names.
        return std::pair(stream.name == windowsKeyStream, std::u16string_view(stream.name));
    };
    std::ranges::sort(streams, {}, place);
    return 0;
}

DWORD listNamedStreams(std::u16string_view name, std::vector<NamedStream>& streams) {
    const LinuxPath path(name);
    return path.error() ? path.error() : listNamedStreams(ObjectRef(path.c_str()), streams);
}

// Answers null with the last error set; on success the last error is set to 0. existed tells
// whether load found the stream, whatever the disposition did to it afterwards.
std::shared_ptr<OpenFile> openNamedStream(std::shared_ptr<DiskFile> file, std::u16string_view name,
                                          DWORD disposition, bool writes, bool& existed) {
    std::string attribute;
    if (!attributeOfStream(name, attribute)) {
        SetLastError(ERROR_INVALID_NAME);
        return nullptr;
    }
    auto stream = std::make_shared<NamedStreamFile>(std::move(file), attribute);
    const DWORD failed = stream->load(writes);
    existed = failed == 0;
    DWORD error = failed;
    // The two dispositions left out here need a stream that exists, so for them
    // ERROR_FILE_NOT_FOUND stays the answer.
    if (failed == ERROR_FILE_NOT_FOUND && disposition != OPEN_EXISTING && disposition != TRUNCATE_EXISTING) {
        error = stream->reset() ? 0 : GetLastError();
    } else if (existed && disposition == CREATE_NEW) {
        error = ERROR_FILE_EXISTS;
    } else if (disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING) {
        // A stream whose bytes are lost can still be replaced.
        if (existed || failed == ERROR_FILE_CORRUPT) error = stream->reset() ? 0 : GetLastError();
    }
    SetLastError(error);
    return error ? nullptr : stream;
}

DWORD listStreamsOf(HANDLE file, std::vector<NamedStream>& streams) {
    const OpenFile* const opened = openFile(file);
    return opened ? listNamedStreams(opened->object(), streams) : GetLastError();
}

// The opened stream shares ownership of the file object, so it goes on working when the handle of
// the file is closed before its own.
HANDLE openStreamOf(HANDLE file, std::u16string_view stream, DWORD access, DWORD disposition) {
    const auto opened = std::dynamic_pointer_cast<DiskFile>(shareObject(file));
    if (!opened) return refuseHandle(), INVALID_HANDLE_VALUE;
    const bool writes = access & GENERIC_WRITE;
    if (writes) opened->isNew(false);
    bool existed = false;
    auto found = openNamedStream(opened, stream, disposition, writes, existed);
    const HANDLE handle = found ? openHandle(std::move(found)) : nullptr;
    return handle ? handle : INVALID_HANDLE_VALUE;
}

// Removes the reference before the stored file, so a failure leaves the stream whole. If the
// reference points to another object's file, that file stays.
static DWORD removeStreamAttribute(const ObjectRef& object, const std::string& attribute) {
    bool owned = false;
    const std::string stored = largeFileOf(object, attribute, owned);
    const std::string held = stored.empty() ? attribute : largeNameOf(attribute);
    if (object.removeAttribute(held.c_str()) != 0) return attributeError(errno);
    if (owned && isStoreName(stored)) unlink(storePath(stored).c_str());
    return 0;
}

DWORD removeNamedStream(const ObjectRef& object, std::u16string_view name) {
    std::string attribute;
    return attributeOfStream(name, attribute) ? removeStreamAttribute(object, attribute) : ERROR_INVALID_NAME;
}

DWORD removeStreamOf(HANDLE file, std::u16string_view stream) {
    const OpenFile* const opened = openFile(file);
    return opened ? removeNamedStream(opened->object(), stream) : GetLastError();
}

// Goes on after a failure and answers the first error that counts.
DWORD removeNamedStreams(const ObjectRef& object) {
    std::string names;
    if (const int failed = readAttributeNames(object, names))
        return failed == ENOTSUP ? 0 : errorFromErrno(failed);
    DWORD error = 0;
    for (std::string_view rest = names; !rest.empty();) {
        std::string_view name = takePart(rest, '\0');
        // If an attribute and its reference both exist, the list leads to the same name twice. The
        // first round then removes the reference and the second the attribute itself.
        if (name.starts_with(largeStreamAttribute)) name.remove_prefix(largeStreamAttribute.size());
        if (!isStream(name)) continue;
        const DWORD failed = removeStreamAttribute(object, std::string(name));
        // A security module may keep its label on the file.
        if (failed && !error && !isLabel(name)) error = failed;
    }
    return error;
}

// Copies what it can and reports nothing: an attribute that can't be read or set is left out, and
// the others still go over.
void copyNamedStreams(const ObjectRef& from, const ObjectRef& to) {
    std::string names;
    if (readAttributeNames(from, names) != 0) return;
    std::vector<BYTE> value;
    for (std::string_view rest = names; !rest.empty();) {
        const std::string name(takePart(rest, '\0'));
        if (isStream(name) && readAttribute(from, name, value) == 0)
            static_cast<void>(to.setAttribute(name.c_str(), value.data(), value.size()));
    }
}

// Must run while the object still exists: it reads the references from it, and its device and
// inode decide what it owns. The paths can then be given to removeStreamFiles once the object is
// gone.
std::vector<std::string> ownedStreamFiles(const ObjectRef& object, std::string_view names) {
    std::vector<std::string> files;
    for (std::string_view rest = names; !rest.empty();) {
        const std::string_view name = takePart(rest, '\0');
        if (!name.starts_with(largeStreamAttribute)) continue;
        bool owned = false;
        const std::string attribute(name.substr(largeStreamAttribute.size()));
        const std::string stored = largeFileOf(object, attribute, owned);
        if (owned && isStoreName(stored)) files.push_back(storePath(stored));
    }
    return files;
}

void removeStreamFiles(const std::vector<std::string>& files) {
    for (const std::string& file : files) unlink(file.c_str());
}

}  // namespace zar
