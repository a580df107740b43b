#include "verbs/directory_tree.h"

#include <gtest/gtest.h>

#include <malloc.h>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "platform/text/text.h"

namespace zar {
namespace {

struct DirectoryTree : testing::Test {
    ~DirectoryTree() override { clearTestFlags(); }

    static attrib_t sized(std::uint64_t size) {
        attrib_t attrib;
        attrib.fileSize = size;
        return attrib;
    }
    // Every directory with its path, its depth and whether it ends its row.
    static std::string listing(const DirTree& tree) {
        std::string text;
        DirTreeWalk walk(tree);
        while (const DirNode* directory = walk.dtGetNextDir())
            text += toUtf8(walk.parentPath()) + "|" + toUtf8(directory->name()) + " " +
                    std::to_string(walk.depth()) + (walk.isLastChild() ? "$ " : " ");
        EXPECT_EQ(walk.dtGetNextDir(), nullptr);
        return text;
    }
    static std::string filesOf(const DirNode& directory) {
        std::string text;
        for (const DirFilePtr& file : directory.files())
            text += toUtf8(file->name()) + ":" + std::to_string(file->attrib().fileSize) + " ";
        return text;
    }

    DirTree tree{NameOrder(fileSpec_t())};
};

TEST_F(DirectoryTree, walksDirectoriesInOrderWhateverOrderTheyCameIn) {
    EXPECT_EQ(listing(tree), "| 0$ ");
    for (const char16_t* path : {u"\\c", u"\\a\\x\\y", u"\\b", u"\\a", u"\\A", u"\\a\\w", u"", u"\\"})
        EXPECT_EQ(tree.dtAddDir(path), Rc());
    EXPECT_EQ(listing(tree), "| 0$ |\\A 1 |\\a 1 \\a|\\w 2 \\a|\\x 2$ \\a\\x|\\y 3$ |\\b 1 |\\c 1$ ");
    EXPECT_EQ(tree.dtCountDirs(), 8u);
}

TEST_F(DirectoryTree, keepsFilesInOrderAndOnlyOneOfEachName) {
    for (const auto& [name, size] :
         {std::pair(u"\\b", 1), {u"\\d", 2}, {u"\\a", 3}, {u"\\d", 4}, {u"\\b", 5}})
        EXPECT_EQ(tree.dtAddEntry(u"\\dir", name, sized(static_cast<std::uint64_t>(size)),
                                  static_cast<std::uint64_t>(size)),
                  Rc());
    DirNode* const directory = tree.dtFindDir(u"\\dir");
    ASSERT_NE(directory, nullptr);
    EXPECT_EQ(filesOf(*directory), "\\a:3 \\b:5 \\d:4 ");
    EXPECT_EQ(tree.dtFindEntry(u"\\dir", u"\\b")->value, 1u);
    EXPECT_EQ(tree.dtFindEntry(u"\\dir", u"\\c"), nullptr);
    EXPECT_EQ(tree.dtFindEntry(u"\\other", u"\\b"), nullptr);
    EXPECT_EQ(directory->attrib(), nullptr);
    tree.dtDropFiles(*directory);
    EXPECT_EQ(tree.dtFindEntry(u"\\dir", u"\\b"), nullptr);
}

TEST_F(DirectoryTree, onlyTheLaterRecordReplacesTheFirst) {
    qryRespObj_t record;
    const auto add = [&](std::uint64_t number, std::uint64_t size) {
        record.objId = number;
        EXPECT_EQ(tree.dtAddDir(u"\\a", sized(size), &record, size), Rc());
        return tree.dtFindDir(u"\\a")->record()->objId;
    };
    EXPECT_EQ(add(5, 1), 5u);
    EXPECT_EQ(add(4, 2), 5u);
    EXPECT_EQ(add(6, 3), 6u);
    EXPECT_EQ(tree.dtFindDir(u"\\a")->attrib()->fileSize, 1u);
    EXPECT_EQ(tree.dtFindDir(u"\\a")->value(), 1u);
}

TEST_F(DirectoryTree, namesTheFirstDirectoryThatIsMissing) {
    EXPECT_EQ(tree.dtAddDir(u"\\a\\b\\c", sized(0)), Rc());
    EXPECT_EQ(tree.dtFindMissingdir(u"\\a\\b\\c"), u"\\a");
    EXPECT_EQ(tree.dtAddDir(u"\\a", sized(0)), Rc());
    EXPECT_EQ(tree.dtFindMissingdir(u"\\a\\b\\c"), u"\\a\\b");
    EXPECT_EQ(tree.dtAddDir(u"\\a\\b", sized(0)), Rc());
    EXPECT_EQ(tree.dtFindMissingdir(u"\\a\\b\\c"), std::nullopt);
    EXPECT_EQ(tree.dtFindMissingdir(u"\\a\\b\\c\\d"), u"\\a\\b\\c\\d");
    EXPECT_EQ(tree.dtFindMissingdir(u""), std::nullopt);
}

TEST_F(DirectoryTree, visitsWhatADirectoryHoldsBeforeItself) {
    EXPECT_EQ(tree.dtAddDir(u"\\top\\s", sized(0)), Rc());
    EXPECT_EQ(tree.dtAddDir(u"\\top\\without\\deep", sized(0)), Rc());
    for (const char16_t* name : {u"\\f1", u"\\f2"})
        EXPECT_EQ(tree.dtAddEntry(u"\\top", name, sized(1)), Rc());
    EXPECT_EQ(tree.dtAddEntry(u"\\top\\s", u"\\f3", sized(1)), Rc());
    EXPECT_EQ(tree.dtAddEntry(u"\\elsewhere", u"\\f4", sized(1)), Rc());
    std::string seen;
    const auto visit = [&](const DirTree::Object& object) -> Rc {
        seen += toUtf8(object.hl) + "|" + toUtf8(object.ll) + (object.isDirectory ? "/ " : " ");
        return object.ll == u"\\f4" ? rc::abortedByUser : rc::success;
    };
    EXPECT_EQ(tree.dtWalk(u"\\top", visit), Rc());
    EXPECT_EQ(seen, "\\top|\\f1 \\top|\\f2 \\top\\s|\\f3 \\top|\\s/ \\top\\without|\\deep/ ");
    seen.clear();
    EXPECT_EQ(tree.dtWalk(u"\\nowhere", visit), Rc());
    EXPECT_EQ(tree.dtWalk(u"", visit), rc::abortedByUser);
    EXPECT_EQ(seen, "\\elsewhere|\\f4 ");
}

TEST_F(DirectoryTree, takesTheOrderOfItsFileSpace) {
    setTestFlag(TEST_CASESENSITIVE, false);
    DirTree folded{NameOrder(fileSpec_t())};
    EXPECT_EQ(folded.dtAddEntry(u"\\Dir", u"\\b", sized(1)), Rc());
    EXPECT_EQ(folded.dtAddEntry(u"\\dir", u"\\A", sized(2)), Rc());
    EXPECT_EQ(folded.dtAddEntry(u"\\DIR", u"\\B", sized(3)), Rc());
    EXPECT_EQ(folded.dtCountDirs(), 2u);
    EXPECT_EQ(filesOf(*folded.dtFindDir(u"\\dir")), "\\A:2 \\b:3 ");
}

TEST_F(DirectoryTree, anEscapedDelimiterBelongsToTheName) {
    DirTree escaped{NameOrder(fileSpec_t()), u'^'};
    EXPECT_EQ(escaped.dtAddDir(u"\\a^\\b\\c"), Rc());
    EXPECT_EQ(listing(escaped), "| 0$ |\\a^\\b 1$ \\a^\\b|\\c 2$ ");
}

TEST_F(DirectoryTree, holdsDeepTreesAndManyFiles) {
    std::u16string path;
    for (int i = 0; i < 3000; ++i) path += u"\\d";
    EXPECT_EQ(tree.dtAddDir(path), Rc());
    EXPECT_EQ(tree.dtCountDirs(), 3001u);

    constexpr std::size_t count = 100000;
    const std::size_t before = mallinfo2().uordblks;
    for (std::size_t i = 0; i < count; ++i) {
        const std::u16string name = toUtf16("\\" + std::to_string(i * 7919 % count));
        ASSERT_EQ(tree.dtAddEntry(u"\\many", name, sized(i)), Rc());
    }
    EXPECT_EQ(tree.dtFindDir(u"\\many")->files().size(), count);
    EXPECT_LT((mallinfo2().uordblks - before) / count, 400u);  // with names of a few letters
}

}  // namespace
}  // namespace zar
