// A machine with a folder to fill, what a Linux user sees of the objects in one, and a
// backup and restore of a whole tree without server.
#pragma once

#include <gtest/gtest.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "filedata/fs_types.h"
#include "filedata/test_objects.h"
#include "platform/names/path_map.h"
#include "platform/test_machine.h"

namespace zar {

namespace fs = std::filesystem;

// Everything that a Linux user can see of an object, as text.
inline std::string describeObject(const fs::path& path) {
    struct stat facts;
    EXPECT_EQ(lstat(path.c_str(), &facts), 0) << path;
    std::ostringstream out;
    out << std::oct << facts.st_mode << std::dec << " " << facts.st_uid << ":" << facts.st_gid;
    out << " links " << (S_ISDIR(facts.st_mode) ? 0 : facts.st_nlink);
    out << " written " << facts.st_mtim.tv_sec << "." << facts.st_mtim.tv_nsec / 100;
    if (S_ISLNK(facts.st_mode)) out << " -> " << fs::read_symlink(path);
    if (S_ISREG(facts.st_mode)) {
        std::ifstream in(path, std::ios::binary);
        std::ostringstream content;
        content << in.rdbuf();
        out << " " << facts.st_size << " bytes " << std::hash<std::string>{}(content.str());
    }
    std::vector<char> names(65536);
    const ssize_t size = llistxattr(path.c_str(), names.data(), names.size());
    std::map<std::string, std::string> attributes;
    for (const char* name = names.data(); name < names.data() + size; name += strlen(name) + 1) {
        std::string value(65536, '\0');
        value.resize(static_cast<std::size_t>(lgetxattr(path.c_str(), name, value.data(), value.size())));
        attributes[name] = value;
    }
    for (const auto& [name, value] : attributes)
        out << " " << name << "=" << std::hash<std::string>{}(value) << "/" << value.size();
    return out.str();
}

inline std::map<std::string, std::string> describeTree(const fs::path& top) {
    std::map<std::string, std::string> all{{".", describeObject(top)}};
    for (const auto& entry : fs::recursive_directory_iterator(top))
        all[entry.path().lexically_relative(top)] = describeObject(entry.path());
    return all;
}

inline std::u16string windowsName(const fs::path& path) {
    return pathMap().toWindows(path.string());
}

inline Rc copyObject(const fileSpec_t& spec, const attrib_t& attrib, const std::u16string& target,
                     RestoreRun& run, const FileCopyNews& copied) {
    fioHandlePtr from, to;
    Rc rc = fioOpen(spec, &attrib, OpenMode::read, from);
    if (rc.ok()) rc = fioOpen(specOf(target), &attrib, OpenMode::write, to, &run);
    if (rc.ok()) rc = FileBackupCopy(*from, *to, copied);
    return rc.ok() ? fioClose(to) : rc;
}

// Streams a tree out of one directory into another one; directories are finished last. Pieces of 0 bytes:
// the objects are copied.
inline void copyTree(const fs::path& from, const fs::path& to, RestoreRun& run,
                     std::size_t readPiece = 1 << 20, std::size_t writePiece = 1 << 20) {
    std::vector<fs::path> files, directories{from};
    for (const auto& found : fs::recursive_directory_iterator(from))
        (fs::is_directory(found.symlink_status()) ? directories : files).push_back(found.path());
    std::sort(files.begin(), files.end());
    std::sort(directories.rbegin(), directories.rend());
    files.insert(files.end(), directories.begin(), directories.end());
    for (const fs::path& path : files) {
        const fileSpec_t spec = specOf(windowsName(path));
        const attrib_t attrib = attribOf(windowsName(path));
        const fs::path target = path == from ? to : to / path.lexically_relative(from);
        if (readPiece == 0) {
            const auto goOn = [](std::uint64_t) { return Rc(); };
            EXPECT_EQ(copyObject(spec, attrib, windowsName(target), run, goOn), rc::success) << target;
            continue;
        }
        const Stream stream = streamOf(spec, attrib, readPiece);
        EXPECT_EQ(writeStream(windowsName(target), attrib, stream, writePiece, &run), rc::success) << target;
    }
}

class StreamTest : public testing::Test {
protected:
    fs::path linux(std::string_view file) const { return machine_.linuxPath(file); }
    std::u16string name(std::string_view file) const {
        return windowsName(linux(file));
    }  // "a/b" as "C:\a\b"

    void attribute(std::string_view file, const char* attribute, std::string_view value) const {
        EXPECT_EQ(lsetxattr(linux(file).c_str(), attribute, value.data(), value.size(), 0), 0) << attribute;
    }
    void run(const std::string& command) const {
        const std::string line = "cd '" + linux("").string() + "' && " + command;
        ASSERT_EQ(std::system(line.c_str()), 0) << command;
    }

    TestMachine machine_;
    FsTypes types_;
    Present<FsTypes> presentTypes_{types_};
};

}  // namespace zar
