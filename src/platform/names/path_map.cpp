/*
 * Translates names between Windows and Linux in both directions. PathMap knows which directory a
 * drive or named volume stands for; the functions for typed paths use it to go from a shell's
 * spelling to a Windows path and back. A LinuxPath is made from a Windows path in steps whose
 * order matters: read() maps the spelling, a snapshot may replace the result, letter case is
 * matched with what exists, and then fences and links are checked. It ends as plain text, or as an
 * open folder with the last name in it, which open() uses so that the way there is not walked
 * again.
 */
#include "platform/names/path_map.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "platform/errors.h"
#include "platform/files/object_ref.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/folded_path.h"
#include "platform/names/guarded_open.h"
#include "platform/names/name_errors.h"
#include "platform/names/volume_names.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/digits.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// A character that Windows forbids is moved up by this base: ":" is 0x3A and becomes 0xF03A.
constexpr char16_t privateBase = 0xF000;
constexpr char16_t literal = 0xF080;  // in front of a private character that the name really holds

// Characters that no Windows name holds anywhere in it.
constexpr bool isForbidden(char16_t c) {
    if (c < 0x20) return true;
    switch (c) {
        case u'"':
        case u'*':
        case u'/':
        case u':':
        case u'<':
        case u'>':
        case u'?':
        case u'\\':
        case u'|':
            return true;
        default:
            return false;
    }
}

// Characters that it does not hold at its end.
constexpr bool isForbiddenLast(char16_t c) {
    return c == u'.' || c == u' ';
}

// The character that a private one stands for, or 0.
constexpr char16_t meaningOf(char16_t c) {
    // 0xF000 itself is left out because 0 means "none" here. 0xF03A gives ":", but 0xF041 gives 0,
    // since "A" needs no private character.
    if (c <= privateBase || c > privateBase + 0x7F) return 0;
    const auto plain = static_cast<char16_t>(c - privateBase);
    return isForbidden(plain) || isForbiddenLast(plain) ? plain : char16_t{0};
}

constexpr bool isHigh(char16_t c) {
    return c >= 0xD800 && c < 0xDC00;
}
constexpr bool isLow(char16_t c) {
    return c >= 0xDC00 && c < 0xE000;
}

bool isSeparator(char16_t c, bool verbatim) {
    // In a verbatim path "/" is part of a name, where it is then refused as forbidden.
    return c == u'\\' || (c == u'/' && !verbatim);
}

bool equalIgnoringCase(std::u16string_view one, std::u16string_view other) {
    return std::equal(one.begin(), one.end(), other.begin(), other.end(),
                      [](char16_t a, char16_t b) { return upperCase(a) == upperCase(b); });
}

void appendWide(std::u16string& out, std::string_view utf8) {
    const std::size_t from = out.size();
    appendUtf16(out, utf8);
    // A file whose name really holds 0xF03A gets 0xF080 in front of it, or it would read as ":".
    // The mark itself is doubled for the same reason.
    const auto isReal = [](char16_t c) { return c == literal || meaningOf(c) != 0; };
    // insert pushes the character one place on; i++ follows it, and the loop's own step then
    // passes it. Without that the same character would be marked without end.
    for (std::size_t i = from; i < out.size(); ++i)
        if (isReal(out[i])) out.insert(i++, 1, literal);
}

bool isThisComputer(std::u16string_view host) {
    const Machine* machine = current<Machine>();
    return equalIgnoringCase(host, u"localhost") || host == u"127.0.0.1" ||
           (machine && equalIgnoringCase(host, machine->computerName()));
}

}  // namespace

// The way back is appendLinuxName. A dot or space is replaced at the end of a name and stays as it
// is elsewhere: "a.b." becomes "a.b" and 0xF02E.
void appendWindowsName(std::u16string& out, std::string_view name) {
    out.reserve(out.size() + name.size());
    for (std::size_t i = 0; i < name.size();) {
        const auto byte = static_cast<unsigned char>(name[i]);
        if (byte < 0x80) {
            const bool last = i + 1 == name.size();
            const auto c = static_cast<char16_t>(byte);
            out +=
                isForbidden(c) || (last && isForbiddenLast(c)) ? static_cast<char16_t>(privateBase + c) : c;
            ++i;
            continue;
        }
        // Bytes from 0x80 up are converted as one run, so that a character of several bytes is not
        // torn apart.
        std::size_t end = i + 1;
        while (end < name.size() && static_cast<unsigned char>(name[end]) >= 0x80) ++end;
        appendWide(out, name.substr(i, end - i));
        i = end;
    }
}

// The reverse of appendWindowsName. After false, out may already hold the beginning of the name,
// so the caller has to drop it.
bool appendAttributeName(std::string& out, std::u16string_view name) {
    const std::size_t from = out.size();
    bool bytesOfTheirOwn = false;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const char16_t c = name[i];
        if (c < 0x80) {
            if (isForbidden(c)) return false;
            out += static_cast<char>(c);
        } else if (c == literal) {
            // The mark must have a character after it that needs one; anything else would be a
            // second spelling of the same name.
            if (++i == name.size() || (name[i] != literal && !meaningOf(name[i]))) return false;
            appendUtf8(out, name.substr(i, 1));
        } else if (const char16_t plain = meaningOf(c)) {
            const bool last = i + 1 == name.size();
            // appendWindowsName writes a dot or space within a name plainly, so its private form
            // is taken at the end alone.
            if (isForbiddenLast(plain) && !last) return false;
            out += static_cast<char>(plain);
        } else if (isHigh(c)) {
            if (i + 1 == name.size() || !isLow(name[i + 1])) return false;
            appendUtf8(out, name.substr(i, 2));
            ++i;
        } else if (isLow(c)) {
            // A low half without its high one stands for a raw byte from 0x80 to 0xFF: 0xDCE9
            // gives the byte 0xE9.
            if (c < 0xDC80 || c > 0xDCFF) return false;
            out += static_cast<char>(c - 0xDC00);
            bytesOfTheirOwn = true;
        } else {
            // Gathers what needs no treatment of its own and stops before units that another
            // branch handles. i ends on the last one taken, as the loop adds one.
            std::size_t end = i + 1;
            while (end < name.size() && name[end] >= 0x80 && !isHigh(name[end]) && !isLow(name[end]) &&
                   name[end] != literal && !meaningOf(name[end]))
                ++end;
            appendUtf8(out, name.substr(i, end - i));
            i = end - 1;
        }
    }
    const std::string_view made = std::string_view(out).substr(from);
    if (made.empty()) return false;
    if (bytesOfTheirOwn) {
        // Bytes that form a character are that character, not a second name for the same file.
        std::u16string back;
        // 0xDCC3 and 0xDCA9 give the bytes C3 A9, which are one character, U+00E9. The name made
        // from them differs from the one given, so that is refused.
        appendWindowsName(back, made);
        if (back != name) return false;
    }
    return true;
}

// An attribute may hold "/" or be called ".", a file may not. The private 0xF02F and 0xF02E can
// produce both, so the test is made on the finished bytes.
bool appendLinuxName(std::string& out, std::u16string_view name) {
    const std::size_t from = out.size();
    if (!appendAttributeName(out, name)) return false;
    const std::string_view made = std::string_view(out).substr(from);
    return made != "." && made != ".." && made.find('/') == std::string_view::npos;
}

PathMap::PathMap() {
    mapDrive(u'C', "/");
}

PathMap::~PathMap() = default;

// Slashes at the end are dropped, so "/" becomes empty, and a directory, "/" and a name can be
// joined without doubling. Volumes stay in kept_ after a new mapping, because others may still
// hold the bare pointer. The caller has the lock, or is the constructor's call through mapDrive.
const Volume* PathMap::keep(std::u16string name, std::string directory,
                            std::shared_ptr<const SnapshotView> view) {
    while (!directory.empty() && directory.back() == '/') directory.pop_back();
    kept_.push_back(std::make_unique<Volume>(Volume{std::move(name), std::move(directory), std::move(view)}));
    return kept_.back().get();
}

void PathMap::mapDrive(char16_t letter, std::string directory) {
    if (!isAsciiLetter(letter)) return;
    letter = upperCase(letter);
    const std::unique_lock lock(mutex_);
    // An empty directory takes the drive away. This is asked before keep(), which makes "/" empty
    // as well.
    const Volume* volume = directory.empty() ? nullptr : keep({letter, u':'}, std::move(directory), {});
    // Pairs with the acquire in drive() and drives(): who reads the pointer without a lock sees a
    // finished Volume.
    letters_[letter - u'A'].store(volume, std::memory_order_release);
}

void PathMap::mapVolume(std::u16string_view deviceName, std::string directory,
                        std::shared_ptr<const SnapshotView> view) {
    while (!deviceName.empty() && deviceName.back() == u'\\') deviceName.remove_suffix(1);
    const std::unique_lock lock(mutex_);
    const auto named = [&](const Volume* v) { return equalIgnoringCase(v->name, deviceName); };
    const auto known = std::find_if(named_.begin(), named_.end(), named);
    // Compared with the directory as keep() stored it. When nothing differs, no further Volume is
    // kept.
    if (known != named_.end() && (*known)->directory == directory && (*known)->view == view) return;
    // The old entry goes first, so a name has one entry and an empty directory just removes it.
    std::erase_if(named_, named);
    if (!directory.empty())
        named_.push_back(keep(std::u16string(deviceName), std::move(directory), std::move(view)));
}

const Volume* PathMap::drive(char16_t letter) const {
    if (!isAsciiLetter(letter)) return nullptr;
    return letters_[upperCase(letter) - u'A'].load(std::memory_order_acquire);
}

std::vector<const Volume*> PathMap::drives() const {
    std::vector<const Volume*> all;
    for (const auto& letter : letters_)
        if (const Volume* volume = letter.load(std::memory_order_acquire)) all.push_back(volume);
    return all;
}

const Volume* PathMap::volumeOf(std::u16string_view path) const {
    const std::shared_lock lock(mutex_);
    for (const Volume* volume : named_) {
        const std::size_t length = volume->name.size();
        // The name has to end where a part of the path ends, or a volume ending in "1" would also
        // match one ending in "10".
        const bool whole = path.size() == length || (path.size() > length && path[length] == u'\\');
        if (whole && equalIgnoringCase(path.substr(0, length), volume->name)) return volume;
    }
    return nullptr;
}

std::u16string PathMap::toWindows(std::string_view path) const {
    const Volume* best = nullptr;
    for (const Volume* volume : drives()) {
        const std::string& directory = volume->directory;
        // The longest directory wins. With C: at the root and D: at /mnt/d, /mnt/d/x lies below
        // both and becomes D:\x.
        if (isBelow(path, directory) && (!best || directory.size() > best->directory.size())) best = volume;
    }
    if (!best || path.empty()) return {};

    // The backslash is there even when no name follows: a drive's own directory becomes "C:\", not
    // "C:".
    std::u16string out = best->name;
    out += u'\\';
    path.remove_prefix(best->directory.size());
    while (!path.empty()) {
        const std::string_view name = takePart(path, '/');
        if (name.empty()) continue;
        if (out.back() != u'\\') out += u'\\';
        appendWindowsName(out, name);
    }
    return out;
}

const PathMap& pathMap() {
    // Without a Machine there is still a map, with C: as the root.
    static const PathMap withoutMachine;
    Machine* machine = current<Machine>();
    return machine ? machine->paths() : withoutMachine;
}

std::u16string windowsPathOf(std::string_view typed) {
    // "C:" has to be the whole or be followed by a separator. "a:b" is taken as a Linux name with
    // a colon in it.
    const bool drive = typed.size() >= 2 && typed[1] == ':' &&
                       isAsciiLetter(static_cast<char16_t>(typed[0])) &&
                       (typed.size() == 2 || typed[2] == '\\' || typed[2] == '/');
    const bool windows = drive || typed.starts_with("\\\\") || typed.empty();
    if (windows) return toUtf16(typed);

    std::string path(typed);
    if (path.front() != '/') {
        // It may lie deeper than a path for the system reaches.
        const std::unique_ptr<char, void (*)(void*)> found(getcwd(nullptr, 0), std::free);
        const char* const here =
            found ? found.get() : std::getenv("PWD");  // deleted, the shell still knows it
        if (!here || *here != '/') return toUtf16(typed);
        path = std::string(here) + "/" + path;
    }
    // "." and ".." go by their spelling, as Windows takes them.
    std::string clean;
    // Names are put together again with "/" in front, so the root comes out empty and is set
    // below.
    for (const std::string_view name : namesOfPath(std::string_view(path), '/')) (clean += '/') += name;
    if (clean.empty()) clean = "/";
    std::u16string out = pathMap().toWindows(clean);
    // A slash typed at the end is kept, as "/tmp/" becomes "C:\tmp\"; the root ends with a
    // backslash already.
    if (!out.empty() && typed.back() == '/' && out.back() != u'\\') out += u'\\';
    return out;
}

std::string typedPathOf(std::u16string_view path) {
    std::u16string_view rest = path;
    std::string typed;
    if (rest.starts_with(folderByNumber)) {
        // The folder's number is turned into the path where it lies now, and what follows the
        // number is put after it. The Windows path made this way then goes through this function
        // again.
        const std::size_t end = std::min(rest.find(u'\\', folderByNumber.size()), rest.size());
        const int number = leadingNumber(toUtf8(rest.substr(folderByNumber.size())), -1);
        return typedPathOf(
            pathMap().toWindows(ObjectRef(number, true).currentPath()).append(rest.substr(end)));
    }
    if (rest.starts_with(u"\\\\?\\")) rest.remove_prefix(4);
    const Volume* volume = nullptr;
    if (rest.size() >= 2 && rest[1] == u':') {
        volume = pathMap().drive(rest[0]);
        rest.remove_prefix(2);
    } else if (rest.starts_with(u"\\\\")) {
        const std::size_t share = rest.find(u'\\', 2);
        // Takes shares of the form C$. Others have no drive to look up and come back as they were
        // given.
        if (share == rest.npos || rest.size() < share + 3 || rest[share + 2] != u'$') return toUtf8(path);
        const std::u16string_view host = rest.substr(2, share - 2);
        // With C: at the root, \\box\C$\tmp becomes "box:/tmp" for another computer and "/tmp" for
        // this one.
        if (!isThisComputer(host)) typed = toUtf8(host) + ":";
        volume = pathMap().drive(rest[share + 1]);
        rest.remove_prefix(share + 3);
    }
    if (!volume || (!rest.empty() && rest.front() != u'\\')) return toUtf8(path);
    typed += volume->directory;
    // Nothing or one backslash is left: the drive's directory itself, which is stored empty for
    // the root.
    if (rest.size() <= 1) return volume->directory.empty() ? typed + "/" : typed;
    for (std::size_t end = 0; !rest.empty(); rest.remove_prefix(end)) {
        rest.remove_prefix(1);
        end = std::min(rest.find(u'\\'), rest.size());
        typed += '/';
        // A pattern, say, is no name.
        if (std::string name; appendLinuxName(name, rest.substr(0, end)))
            typed += name;
        else
            typed += toUtf8(rest.substr(0, end));
    }
    // A line break or an escape in a name becomes "?". The text is then for reading and need not
    // lead back to the file.
    for (char& c : typed)
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) c = '?';
    return typed;
}

std::string typedPathOf(std::u16string_view fileSpace, std::u16string_view directory,
                        std::u16string_view name) {
    std::u16string path(fileSpace == u":" ? u"" : fileSpace);
    // The first part that isn't empty decides: "\tmp" without a file space is taken to lie on C:.
    if (path.empty() && (directory.empty() ? name : directory).starts_with(u'\\')) path = u"C:";
    return typedPathOf(path.append(directory).append(name));
}

// Failure shows in error_, and open() then refuses. Callers have to look at it, since a
// constructor returns nothing.
LinuxPath::LinuxPath(std::u16string_view path, Folder::Links links) {
    constexpr std::size_t longest = 6256 + 8;  // with the longest prefix
    inline_[0] = 0;
    if (path.size() > longest) {
        error_ = ERROR_FILENAME_EXCED_RANGE;
        return;
    }
    read(path);
    if (error_) return;
    // Comes before the search by letter case, which has to look at the names in the copy.
    if (volume_ && volume_->view) takeCopy();
    // A volume at the root has an empty directory, and "" would name nothing.
    if (size_ == 0) append(volume_ ? "/" : ".");
    const Machine* machine = current<Machine>();
    if (machine && !machine->caseSensitive()) {
        // The volume's own directory is passed over in the search. An empty result leaves the path
        // as it was spelled.
        std::string found = findIgnoringCase(view(), volume_ ? volume_->directory.size() : 0);
        if (!found.empty()) {
            size_ = 0;
            append(found);
        }
    }
    std::string name;
    std::optional<Descriptor> folder;
    // With a value the fence has decided, for good or ill; without one the path goes on to the
    // checks for links and length.
    if (!held_) folder = folderInFence(view(), name);  // what is open was found within it
    if (folder) {
        const bool isMissing = errno == ENOENT || errno == ENOTDIR;
        if (folder->open())
            hold(*std::move(folder), name);
        else
            error_ = isMissing ? ERROR_PATH_NOT_FOUND : ERROR_ACCESS_DENIED;
    } else if (links != Folder::Links::follow && !device_ && !held_) {
        if (reach(links)) return;
        error_ = errno == EXDEV ? ERROR_UNTRUSTED_MOUNT_POINT : nameError(*this, errno);
        // reach() opens the folder around the last name. When that is what is missing, the path
        // is, not the file.
        if (error_ == ERROR_FILE_NOT_FOUND) error_ = ERROR_PATH_NOT_FOUND;
        start_[size_ = 0] = 0;  // nobody shall use it all the same
    } else if (size_ >= PATH_MAX) {
        shorten();
    }
}

// Takes a Linux path as it stands, without drives, streams or letter case, and holds its folder or
// fails.
LinuxPath::LinuxPath(std::string_view path, Folder::Links links) {
    append(path);
    if (reach(links)) return;
    error_ = whyNotReached();
    start_[size_ = 0] = 0;
}

// Ties the path to an open folder: later calls start at folder_, whatever is done to the names
// above it. The text is rebuilt through the descriptor for calls that take a path, and name_ marks
// where the last name begins. The old text is emptied first, so name must be a copy and no part of
// it.
void LinuxPath::hold(Descriptor folder, const std::string& name) {
    anchor_ = std::move(folder);
    folder_ = anchor_.number();
    held_ = true;
    size_ = 0;
    append(anchor_.path() + '/');
    name_ = size_;
    append(name);
}

// On failure the text is untouched and errno tells why; the constructor needs both to choose its
// error.
bool LinuxPath::reach(Folder::Links links) {
    std::string name;
    Descriptor folder = folderAround(view(), links, name);
    const bool isReached = folder.open();
    if (isReached) hold(std::move(folder), name);
    return isReached;
}

// A held path was checked up to its last name. O_NOFOLLOW keeps that name from leading elsewhere
// if it is a link. With error_ set the answer is -1 and errno is not touched.
int LinuxPath::open(int flags, mode_t mode) const {
    if (error_) return -1;
    return openat(folder_, name(), flags | O_CLOEXEC | (held_ ? O_NOFOLLOW : 0), mode);
}

int LinuxPath::openToCopy(int flags) const {
    if (error_) return -1;
    // A path that isn't held is made anew without links. That one is held or has an error, so this
    // goes no deeper than one step.
    if (!held_) return LinuxPath(view(), Folder::Links::refuse).openToCopy(flags);
    flags |= O_NOFOLLOW;
    // Where no mount is on the way, no program of a user is asked.
    Descriptor file = openGuarded(folder_, name(), flags, RESOLVE_NO_SYMLINKS | RESOLVE_NO_XDEV);
    // EXDEV says that a mount is in the way, and it alone leads to the second attempt. Success and
    // other errors are final.
    if (file.open() || errno != EXDEV) return file.release();
    const bool isLeft = areSomeLeftToUsers() && isLeftToUser(folder_, name());
    // below owns the number that is used in the next line, so it has to outlive that call.
    const Descriptor below = isLeft ? withoutMounts(folder_) : Descriptor();
    return openGuarded(isLeft ? below.number() : folder_, name(), flags, RESOLVE_NO_SYMLINKS).release();
}

Descriptor LinuxPath::openFolder() const {
    return Descriptor(open(O_PATH | O_DIRECTORY));
}

// Tells the forms of a path apart by their beginning. The number of an open folder comes first and
// returns early; then the verbatim and device prefixes, which may lead on to a drive, and last
// servers, drives, rooted and relative paths.
void LinuxPath::read(std::u16string_view path) {
    if (path.empty()) {
        error_ = ERROR_PATH_NOT_FOUND;
        return;
    }
    if (path.starts_with(folderByNumber)) {
        path.remove_prefix(folderByNumber.size());
        const std::size_t end = std::min(path.find_first_not_of(u"0123456789"), path.size());
        // Digits must be followed by a backslash or the end: "7x" is no number of a folder.
        if (end == 0 || (end < path.size() && path[end] != u'\\')) {
            error_ = ERROR_PATH_NOT_FOUND;
            return;
        }
        const std::string number = toUtf8(path.substr(0, end));
        folder_ = leadingNumber(number, -1);
        append("/proc/self/fd/" + number);
        // One past the text, where the slash before the first name will stand. If no name is
        // added, size_ stays smaller and "/." follows, so that name() is "." and not empty.
        name_ = size_ + 1;
        appendNames(path.substr(end), true);
        if (size_ < name_) append("/.");
        held_ = true;
        // Names in a folder that is open lead through no link, however many there are.
        const std::string below = name();
        // Of a\b\c, a/b is opened beneath the folder and c stays as the last name. A single name
        // needs no such step, as open() follows no link there.
        if (const std::size_t last = below.rfind('/'); !error_ && last != below.npos) {
            Descriptor folder = openGuarded(folder_, below.substr(0, last), O_PATH | O_DIRECTORY,
                                            RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS);
            if (folder.open())
                hold(std::move(folder), below.substr(last + 1));
            else
                error_ = errno == ENOENT || errno == ENOTDIR ? ERROR_PATH_NOT_FOUND : whyNotReached();
        }
        return;
    }
    const PathMap& map = pathMap();
    bool verbatim = false;
    if (path.starts_with(u"\\\\?\\") || path.starts_with(u"\\\\.\\")) {
        device_ = path[2] == u'.';
        verbatim = true;
        const Volume* volume = map.volumeOf(path);
        std::size_t end = volume ? volume->name.size() : 0;
        if (!volume && (volume = volumeByGuidName(map, path)))
            end = std::min(path.find(u'\\', 4), path.size());
        if (volume) {
            volume_ = volume;
            // Without a backslash after it the volume itself is meant, with one its root folder.
            device_ = device_ || end == path.size();
            append(volume->directory);
            appendNames(path.substr(end), true);
            return;
        }
        path.remove_prefix(4);
        if (path.size() >= 4 && equalIgnoringCase(path.substr(0, 4), u"UNC\\")) {
            readServerPath(path.substr(4), true);
            return;
        }
        if (path.size() < 2 || path[1] != u':' || !isAsciiLetter(path[0])) {
            error_ = ERROR_PATH_NOT_FOUND;
            return;
        }
        // \\.\C: is the device, \\.\C:\x a file on the drive.
        device_ = device_ && path.size() == 2;
    }

    if (path.starts_with(u"\\\\")) {
        readServerPath(path.substr(2), false);
    } else if (path.size() >= 2 && path[1] == u':' && isAsciiLetter(path[0])) {
        volume_ = map.drive(path[0]);
        if (!volume_) {
            error_ = ERROR_PATH_NOT_FOUND;
            return;
        }
        append(volume_->directory);
        // No folder is remembered for a drive here: "C:x" gives the same as "C:\x".
        appendNames(path.substr(2), verbatim);
    } else if (isSeparator(path.front(), verbatim)) {
        volume_ = map.drive(u'C');
        if (volume_) append(volume_->directory);
        appendNames(path, verbatim);
    } else {
        appendNames(path, verbatim);
    }
}

// "host\share\..." of this computer's administrative shares.
void LinuxPath::readServerPath(std::u16string_view path, bool verbatim) {
    // takePart cuts the host off, so path begins with the share from here on.
    if (!isThisComputer(takePart(path, u'\\'))) {
        error_ = ERROR_BAD_NETPATH;
        return;
    }
    const std::size_t shareEnd = std::min(path.find(u'\\'), path.size());
    // Shares of two characters that end in "$", such as C$, are drives; others are unknown.
    volume_ = shareEnd == 2 && path[1] == u'$' ? pathMap().drive(path[0]) : nullptr;
    if (!volume_) {
        error_ = ERROR_BAD_NET_NAME;
        return;
    }
    append(volume_->directory);
    appendNames(path.substr(shareEnd), verbatim);
}

void LinuxPath::append(std::string_view text) {
    // Less than room, not equal, as the zero at the end needs a place too.
    if (start_ == inline_ && size_ + text.size() < room) {
        std::memcpy(inline_ + size_, text.data(), text.size());
        size_ += text.size();
        inline_[size_] = 0;
        return;
    }
    if (start_ == inline_) long_.assign(inline_, size_);
    // Going up by ".." lowers size_ and leaves long_ as it is, so the rest has to be cut off
    // before something is added.
    long_.resize(size_);
    long_ += text;
    // long_ may have moved its characters while growing, so the pointer is taken again.
    start_ = long_.data();
    size_ = long_.size();
}

void LinuxPath::appendNames(std::u16string_view names, bool verbatim) {
    // ".." of a drive does not go above this. With C: at /mnt/c, base is 6; C:\a\..\..\b gets to
    // /mnt/c/a, back to /mnt/c, stays there and ends as /mnt/c/b.
    const std::size_t base = size_;
    const std::size_t extra = volume_ ? 0 : 1;  // a relative path has no slash in front
    std::string linuxName;
    while (!names.empty()) {
        std::size_t end = 0;
        while (end < names.size() && !isSeparator(names[end], verbatim)) ++end;
        std::u16string_view name = names.substr(0, end);
        const bool last = end == names.size();
        names.remove_prefix(std::min(end + 1, names.size()));
        if (name.empty()) continue;
        // Verbatim paths don't have these two as steps; appendLinuxName refuses them as names.
        if (!verbatim && name == u".") continue;
        if (!verbatim && name == u"..") {
            const std::size_t slash = view().rfind('/');
            // A relative path that already ends in ".." has nothing to take back: "..\.." grows to
            // "../..", while "..\a\.." shrinks to "..".
            if (size_ > base && view() != ".." && !view().ends_with("/..")) {
                size_ = slash == std::string_view::npos || slash < base ? base : slash;
                start_[size_] = 0;
            } else if (!volume_) {
                append(size_ ? "/.." : "..");
            }
            continue;
        }
        // A stream can follow the last name alone. A colon in an earlier one stays in it and makes
        // the name invalid.
        const std::size_t colon = last ? name.find(u':') : std::u16string_view::npos;
        if (colon != std::u16string_view::npos) {
            stream_ = name.substr(colon + 1);
            name = name.substr(0, colon);
            constexpr std::u16string_view dataType = u":$DATA";
            // "f:s:$DATA" leaves the stream "s", and "f::$DATA" leaves none, which is the file
            // itself.
            if (stream_.size() >= dataType.size() &&
                equalIgnoringCase(std::u16string_view(stream_).substr(stream_.size() - dataType.size()),
                                  dataType))
                stream_.resize(stream_.size() - dataType.size());
            // A stream of the volume's root itself: "C:\:s".
            if (name.empty()) continue;
        }
        linuxName.clear();
        if (!appendLinuxName(linuxName, name)) {
            error_ = ERROR_INVALID_NAME;
            return;
        }
        if (size_ > 0 || extra == 0) append("/");
        append(linuxName);
    }
    // No name was added and no stream asked for, so the path is the volume's root.
    root_ = volume_ && size_ == base && stream_.empty();
}

void LinuxPath::takeCopy() {
    std::string where;
    // The view gets the path without the volume's directory. When it finds nothing, the path stays
    // as it is.
    if (!volume_->view->find(view().substr(volume_->directory.size()), where)) return;
    size_ = 0;
    append(where);
}

// Opens the directories on the way in pieces that the kernel takes.
void LinuxPath::shorten() {
    std::string rest(view());
    while (rest.size() >= PATH_MAX) {
        // The piece before the slash has at most PATH_MAX - 2 characters and fits with its zero.
        // No slash there, or just the first one, means a single name that is too long.
        const std::size_t slash = rest.rfind('/', PATH_MAX - 2);
        if (slash == std::string::npos || slash == 0) {
            error_ = ERROR_FILENAME_EXCED_RANGE;
            return;
        }
        const int from = anchor_.open() ? anchor_.number() : AT_FDCWD;
        // openat is done before the assignment closes the old folder, which from still refers to.
        anchor_ = Descriptor(openat(from, rest.substr(0, slash).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!anchor_.open()) {
            error_ = errno == ENOENT ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno);
            return;
        }
        // The slash goes too, or the rest would be absolute and start from the root instead of the
        // folder just opened.
        rest.erase(0, slash + 1);
    }
    size_ = 0;
    append(anchor_.path() + '/' + rest);
}

std::string LinuxPath::sibling(std::string_view linuxName) const {
    // For "/a/b" and "c" it is "/a/c". Without a slash the name stands alone and is relative as
    // before.
    const std::size_t slash = view().rfind('/');
    std::string path(slash == std::string_view::npos ? "" : view().substr(0, slash + 1));
    return path += linuxName;
}

}  // namespace zar
