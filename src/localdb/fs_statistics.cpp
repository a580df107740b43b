/*
 * Keeps the figures of one file space in memory and in a section of an INI file. The count methods
 * add up what was scanned and stored; nothing reaches the file before save. load and save walk
 * through the same list in figures, and each value passes a getter or setter that checks its kind
 * against the table of keys. All access to the file ends in read and write, which take turns
 * across all objects.
 */
#include "localdb/fs_statistics.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "base/codes.h"
#include "base/environment.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "platform/names/path_map.h"
#include "platform/registry/profile.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {

namespace {

// Decides which getter and setter accept a key; the others answer 0, an empty text or false.
enum class Kind { number32, number64, text };

struct {
    const char16_t* name;
    Kind kind;
} constexpr keys[] = {
    // In the order of FsStatKey.
    {u"maxPath", Kind::number32},         {u"backedUpObjs", Kind::number32},
    {u"expiredObjs", Kind::number32},     {u"updatedObjs", Kind::number32},
    {u"totalLocalFiles", Kind::number32}, {u"totalServerFiles", Kind::number32},
    {u"totalLocalDirs", Kind::number32},  {u"totalServerDirs", Kind::number32},
    {u"maxDirDepth", Kind::number32},     {u"totalBackupData", Kind::number64},
    {u"largestFileSize", Kind::number64}, {u"cacheDBSize", Kind::number64},
    {u"maxDirCount", Kind::number32},     {u"maxDirName", Kind::text},
};

// The key's value is the index, so a key added to the enumeration needs its row at the same place,
// or later keys get the wrong names.
constexpr auto& rowOf(FsStatKey key) {
    return keys[static_cast<std::size_t>(key)];
}

// One key of the file at a time.
std::mutex& turn() {
    // Shared by all objects, as several may use the same file. It is held for one key only, so
    // another thread's writes may fall between two keys of a save.
    static std::mutex mutex;
    return mutex;
}

// A value of an INI file has at most 1060 characters, with "%NAME%" replaced by the environment variable
// NAME; it is empty when neither the file nor the default has one.
constexpr DWORD valueRoom = 1061;

std::u16string psGetStanzaValue(const std::u16string& section, const std::u16string& key,
                                const std::u16string& otherwise, const std::u16string& file) {
    std::u16string value(valueRoom, u'\0');
    // The returned length leaves out the terminating zero, so this cuts the buffer to the text.
    value.resize(GetPrivateProfileStringW(section.c_str(), key.c_str(), otherwise.c_str(), value.data(),
                                          valueRoom, file.c_str()));
    if (value.find(u'%') == std::u16string::npos) return value;
    std::u16string expanded(valueRoom, u'\0');
    const DWORD needed = ExpandEnvironmentStringsW(value.c_str(), expanded.data(), valueRoom);
    if (needed == 0 || needed > valueRoom) return value;  // longer than a value can be
    // Here the count includes the terminating zero: a text of 7 characters gives 8. A count above
    // the room means that nothing usable was stored, and the value is returned unexpanded.
    expanded.resize(needed - 1);
    return expanded;
}

// An empty value is not written; false then and when the file can't be written.
bool psWriteStanzaValue(const std::u16string& section, const std::u16string& key, std::u16string_view value,
                        const std::u16string& file) {
    return !value.empty() && WritePrivateProfileStringW(section.c_str(), key.c_str(),
                                                        std::u16string(value).c_str(), file.c_str());
}

}  // namespace

FsStatistics::FsStatistics(std::u16string_view fileSpaceName, std::u16string_view directory)
    : section_(u"fileSystemStatistics."), file_(directory) {
    section_ += fileSpaceName;
    // file_ holds the directory first: the given one, else zarDir, else the current one. C:\stats
    // becomes C:\stats\krvstats.ini. A bare file name wouldn't do, as Windows looks for it in its
    // own directory.
    if (file_.empty()) file_ = envLoadVars().zarDir.value_or(std::u16string());
    if (file_.empty()) file_ = windowsPathOf(".");
    if (file_.back() != u'\\') file_ += u'\\';
    file_ += u"krvstats.ini";
}

// Every figure with its key, in the order in which they are loaded and saved.
template <class Self, class Visitor>
void FsStatistics::figures(Self& self, Visitor&& figure) {
    // Self is const for save and not for load, so both share this list. maxDirName is a text and
    // is handled by them separately; scannedDirs and scannedFiles are not kept in the file.
    figure(FsStatKey::maxPath, self.maxPath);
    figure(FsStatKey::backedUpObjs, self.backedUpObjs);
    figure(FsStatKey::expiredObjs, self.expiredObjs);
    figure(FsStatKey::updatedObjs, self.updatedObjs);
    figure(FsStatKey::totalLocalFiles, self.totalLocalFiles);
    figure(FsStatKey::totalServerFiles, self.totalServerFiles);
    figure(FsStatKey::totalLocalDirs, self.totalLocalDirs);
    figure(FsStatKey::totalServerDirs, self.totalServerDirs);
    figure(FsStatKey::maxDirDepth, self.maxDirDepth);
    figure(FsStatKey::maxDirCount, self.maxDirCount);
    figure(FsStatKey::totalBackupData, self.totalBackupData);
    figure(FsStatKey::largestFileSize, self.largestFileSize);
    figure(FsStatKey::cacheDBSize, self.cacheDBSize);
}

Rc FsStatistics::load() {
    if (!psFileExists(file_)) return rc::notFound;
    // A key missing from the file reads as empty and sets its figure to 0. The cast is there
    // because both branches are compiled for the 32-bit members too.
    figures(*this, [&](FsStatKey key, auto& value) {
        if (rowOf(key).kind == Kind::number32)
            value = getUint32(key);
        else
            value = static_cast<std::remove_reference_t<decltype(value)>>(getUint64(key));
    });
    // Unlike the figures, a name that is missing in the file leaves the member as it was.
    if (std::u16string name = getString(FsStatKey::maxDirName); !name.empty()) maxDirName = std::move(name);
    return {};
}

Rc FsStatistics::save() const {
    bool saved = true;
    figures(*this, [&](FsStatKey key, const auto& value) {
        // The setters answer false for 0, which would look like a failed write. The file keeps
        // what it has for such a figure.
        if (value == 0) return;
        // saved stands last so that one failure doesn't keep the remaining figures from being
        // written.
        saved = (rowOf(key).kind == Kind::number32 ? setUint32(static_cast<std::uint32_t>(value), key)
                                                   : setUint64(value, key)) &&
                saved;
    });
    if (!maxDirName.empty()) saved = setString(maxDirName, FsStatKey::maxDirName) && saved;
    return saved ? Rc{} : rc::writeFailed;
}

std::u16string FsStatistics::read(FsStatKey key) const {
    const std::lock_guard hold(turn());
    return psGetStanzaValue(section_, rowOf(key).name, {}, file_);
}

bool FsStatistics::write(FsStatKey key, std::u16string_view value) const {
    const std::lock_guard hold(turn());
    return psWriteStanzaValue(section_, rowOf(key).name, value, file_);
}

// 32-bit figures stand as signed numbers and may have been edited in base 8 or 16.
std::uint32_t FsStatistics::getUint32(FsStatKey key) const {
    if (rowOf(key).kind != Kind::number32) return 0;
    // 3000000000 is saved as -1294967296, and the cast turns it back. Base 0 reads 0x10 as 16 and
    // 010 as 8.
    return static_cast<std::uint32_t>(std::strtoll(toUtf8(read(key)).c_str(), nullptr, 0));
}

std::uint64_t FsStatistics::getUint64(FsStatKey key) const {
    if (rowOf(key).kind != Kind::number64) return 0;
    // Always base 10, so leading zeros don't change the value.
    return std::strtoull(toUtf8(read(key)).c_str(), nullptr, 10);
}

std::u16string FsStatistics::getString(FsStatKey key) const {
    return rowOf(key).kind == Kind::text ? read(key) : std::u16string();
}

bool FsStatistics::setUint32(std::uint32_t value, FsStatKey key) const {
    return value != 0 && rowOf(key).kind == Kind::number32 &&
           write(key, formatText(u"%d", static_cast<std::int32_t>(value)));
}

bool FsStatistics::setUint64(std::uint64_t value, FsStatKey key) const {
    return value != 0 && rowOf(key).kind == Kind::number64 && write(key, formatText(u"%llu", value));
}

bool FsStatistics::setString(std::u16string_view value, FsStatKey key) const {
    return !value.empty() && rowOf(key).kind == Kind::text && write(key, value);
}

void FsStatistics::count(const DirectoryFigures& directory) {
    maxPath = std::max(maxPath, directory.longestPath);
    scannedDirs += directory.directories;
    scannedFiles += directory.files;
    maxDirDepth = std::max(maxDirDepth, directory.depth);
    // With equal counts the first directory keeps its name, and one without files never gets here.
    if (directory.files <= maxDirCount) return;
    maxDirCount = directory.files;
    maxDirName = directory.name;
}

void FsStatistics::count(const Stored& stored) {
    // Lets several threads report what they stored. save reads these totals without the lock, so
    // it belongs after they are done.
    const std::lock_guard lock(stored_);
    backedUpObjs += stored.backedUp;
    expiredObjs += stored.expired;
    updatedObjs += stored.updated;
    totalBackupData += stored.bytes;
    // The same bytes feed the total and the maximum, so each call should stand for one file: 100
    // and 50 reported together would count as a file of 150.
    largestFileSize = std::max(largestFileSize, stored.bytes);
}

}  // namespace zar
