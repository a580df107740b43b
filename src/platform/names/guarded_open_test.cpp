/*
 * Checks that openNameByName answers as openGuarded does for a large grid of paths, flags and
 * RESOLVE_ values. The test builds a small tree with links of many kinds, opens its top folder
 * once and puts the same question to both functions. answerOf turns what comes back into an
 * Answer, either an errno or the device and inode of what was opened, so that two descriptors can
 * be compared by what they stand for.
 */
#include "platform/names/guarded_open.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "platform/test_machine.h"

namespace zar {
namespace {

struct Answer {
    int error = 0;
    dev_t device = 0;
    ino_t file = 0;
    bool operator==(const Answer&) const = default;
};

// RESOLVE_NO_MAGICLINKS goes with both sides' questions, so the links that /proc makes to open
// files and roots are refused by either.
Answer answerOf(Descriptor (*open)(int, const std::string&, int, std::uint64_t), int top,
                const std::string& path, int flags, std::uint64_t resolve) {
    const Descriptor file = open(top, path, flags, resolve | RESOLVE_NO_MAGICLINKS);
    // errno is read before another call can replace it. Device and file stay 0 then, so two
    // failures are equal when their errno is.
    if (!file.open()) return {errno, 0, 0};
    struct stat facts {};
    return fstat(file.number(), &facts) == 0 ? Answer{0, facts.st_dev, facts.st_ino} : Answer{errno, 0, 0};
}

TEST(GuardedOpen, findsWithoutTheKernelsHelpWhatTheKernelFinds) {
    namespace fs = std::filesystem;
    const TestMachine machine;
    const fs::path root = machine.folder(), top = root / "top";
    fs::create_directories(top / "a/b/c");
    std::ofstream(top / "a/file") << "text";
    std::ofstream(root / "outside") << "text";
    // First where the link leads, then its name. "bent" shows why ".." can't go by spelling: near
    // leads to a/b, so near/../file is a/file, while top itself holds no "file".
    const std::pair<const char*, const char*> links[] = {
        {"a/b", "near"},           {"a/file", "toFile"},    {"../outside", "out"},
        {"..", "above"},           {"/a/b", "absolute"},    {"/etc", "system"},
        {"loop", "loop"},          {"missing", "dangling"}, {"near/../file", "bent"},
        {"../../../../..", "far"}, {"/proc/self", "me"},    {"/proc/self/root", "magic"},
        {"/proc/self/", "mySelf"}, {".", "here"},
    };
    for (const auto& [target, name] : links) fs::create_symlink(target, top / name);
    std::vector<std::string> names = {"",
                                      ".",
                                      "..",
                                      "/",
                                      "a",
                                      "a/",
                                      "a/b/c",
                                      "a/../a",
                                      "a/b/../..",
                                      "a/b/../../..",
                                      "a//b/./c",
                                      "a/file",
                                      "a/file/",
                                      "a/file/..",
                                      "none",
                                      "none/a",
                                      "/a/file",
                                      "/usr/bin/env",
                                      "/proc/self/fd"};
    // 14 links with 5 endings give 70 names beside the 19 above; with 6 sets of flags and 6 of
    // limits that makes 3204 comparisons. The endings make the link the last name, which
    // O_NOFOLLOW concerns, or one on the way.
    for (const auto& [target, name] : links)
        for (const char* const rest : {"", "/", "/b", "/..", "/../a"})
            names.push_back(std::string(name) + rest);
    const Descriptor folder(::open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    for (const std::string& name : names)
        for (const int flags : {O_PATH, O_PATH | O_NOFOLLOW, O_PATH | O_DIRECTORY, O_RDONLY,
                                O_RDONLY | O_NOFOLLOW, O_RDONLY | O_DIRECTORY})
            for (const std::uint64_t resolve :
                 {0, RESOLVE_IN_ROOT, RESOLVE_BENEATH, RESOLVE_NO_SYMLINKS,
                  RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS, RESOLVE_NO_SYMLINKS | RESOLVE_NO_XDEV}) {
                const Answer kernel = answerOf(openGuarded, folder.number(), name, flags, resolve);
                const Answer own =
                    answerOf(openNameByName, folder.number(), name, flags | O_CLOEXEC, resolve);
                EXPECT_EQ(own, kernel) << '"' << name << "\", flags " << flags << ", resolve " << resolve
                                       << ": " << own.error << " in place of " << kernel.error;
            }
}

}  // namespace
}  // namespace zar
