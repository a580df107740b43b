#include "filedata/file_copy.h"

#include "base/thread_manager.h"
#include "filedata/test_objects.h"

namespace zar {
namespace {

TEST(FileCopy, takesAllOrEndsWithTheFirstFailure) {
    const TestMachine machine;
    for (const bool threads : {true, false}) {
        std::optional<thrdMgr> manager;
        std::optional<Present<thrdMgr>> present;
        if (threads) present.emplace(manager.emplace());
        for (const std::size_t size : {0, 1, 0x40000, 0x40001, 3000000}) {
            std::string content(size, 'x');
            for (std::size_t i = 0; i < size; i += 1000) content[i] = static_cast<char>('a' + i / 1000 % 26);
            machine.write("file", content);
            const attrib_t attrib = attribOf(u"C:\\file");
            fioHandlePtr from, to;
            ASSERT_EQ(fioOpen(specOf(u"C:\\file"), &attrib, OpenMode::read, from), Rc());
            ASSERT_EQ(fioOpen(specOf(u"C:\\copy"), &attrib, OpenMode::write, to), Rc());
            EXPECT_EQ(FileBackupCopy(*from, [&](ByteView bytes) { return fioWrite(*to, bytes); }), Rc());
            EXPECT_EQ(fioClose(to), Rc());
            EXPECT_TRUE(machine.read("copy") == content) << size;

            ASSERT_EQ(fioRewind(*from), Rc());
            int taken = 0;
            const Rc rc = FileBackupCopy(
                *from, [&](ByteView) { return ++taken > 2 || size < 500000 ? rc::diskFull : rc::success; });
            EXPECT_EQ(rc, rc::diskFull) << size;
        }
    }
}

}  // namespace
}  // namespace zar
