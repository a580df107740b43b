// The figures of one file system that incremental backups gather from run to
// run. They stand in "krvstats.ini", which all file systems of the installation
// share, in the section "fileSystemStatistics." + the file space's name.
//
// A backup makes one for each file space, loads it, counts into its members and
// saves it at the end.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

enum class FsStatKey : std::uint8_t {
    maxPath,
    backedUpObjs,
    expiredObjs,
    updatedObjs,
    totalLocalFiles,
    totalServerFiles,
    totalLocalDirs,
    totalServerDirs,
    maxDirDepth,
    totalBackupData,
    largestFileSize,
    cacheDBSize,
    maxDirCount,
    maxDirName,
};

// What a scan has found in one directory.
struct DirectoryFigures {
    std::u16string name;  // empty without files
    std::uint32_t directories = 0, files = 0;
    std::uint32_t depth = 0;  // of the entries, from the root
    std::uint64_t longestPath = 0;
};

class FsStatistics {
public:
    // The file lies in the given directory, else in the installation directory
    // (ZAR_DIR), else in the current one.
    explicit FsStatistics(std::u16string_view fileSpaceName, std::u16string_view directory = {});

    // notFound when there is no file yet. Figures that it does not have become 0.
    Rc load();
    // Writes the figures that are not 0; one that is leaves its earlier value.
    Rc save() const;

    // Single figures, straight from and to the file. 0 and empty texts are not
    // written and read the same as a figure that is not there.
    std::uint32_t getUint32(FsStatKey key) const;
    std::uint64_t getUint64(FsStatKey key) const;
    std::u16string getString(FsStatKey key) const;
    bool setUint32(std::uint32_t value, FsStatKey key) const;
    bool setUint64(std::uint64_t value, FsStatKey key) const;
    bool setString(std::u16string_view value, FsStatKey key) const;

    std::uint64_t maxPath = 0;  // longest path length seen
    std::uint32_t backedUpObjs = 0, expiredObjs = 0, updatedObjs = 0;
    std::uint32_t totalLocalFiles = 0, totalServerFiles = 0;
    std::uint32_t totalLocalDirs = 0, totalServerDirs = 0;
    std::uint32_t maxDirDepth = 0;
    std::uint32_t maxDirCount = 0;                           // most files in one directory
    std::u16string maxDirName;                               // which is this one
    std::uint64_t totalBackupData = 0, largestFileSize = 0;  // bytes
    std::uint64_t cacheDBSize = 0;

    // Of the run alone.
    std::uint32_t scannedDirs = 0, scannedFiles = 0;
    void count(const DirectoryFigures& directory);

    // What the server has taken: any thread counts it.
    struct Stored {
        std::uint32_t backedUp = 0, expired = 0, updated = 0;
        std::uint64_t bytes = 0;  // of a file that was sent
    };
    void count(const Stored& stored);

private:
    template <class Self, class Visitor>
    static void figures(Self& self, Visitor&& figure);
    std::u16string read(FsStatKey key) const;
    bool write(FsStatKey key, std::u16string_view value) const;

    std::mutex stored_;
    std::u16string section_;
    std::u16string file_;
};

}  // namespace zar
