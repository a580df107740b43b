// What a node lets others read, asked of the catalogue alone.
#include "storage/catalogue/read_rights.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/test_machine.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

// One rule lets the user anna of FRIEND read the backups in "\d\" of one file space. Each question
// is put to her, to another user of the same node and to the owner, so that both the rule and its
// limits show.
TEST(ReadRights, reachAsFarAsWhatWasGranted) {
    TestMachine machine;
    ASSERT_EQ(ObjectCatalogue::create(u"C:\\catalogue.db"), Rc());
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(u"C:\\catalogue.db"), Rc());
    StoredNode owner, reader;
    owner.name = "OWNER";
    reader.name = "FRIEND";
    ASSERT_EQ(catalogue.saveNode(owner), Rc());
    ASSERT_EQ(catalogue.saveNode(reader), Rc());
    StoredFileSpace granted, other;
    granted.node = other.node = owner.id;
    granted.name = copied(bytesOf("granted"));
    other.name = copied(bytesOf("other"));
    ASSERT_EQ(catalogue.saveFileSpace(granted), Rc());
    ASSERT_EQ(catalogue.saveFileSpace(other), Rc());
    // The pattern "\x18" must match all names: the case of the folder below depends on it, since a
    // folder is seen only through a grant for everything in it.
    ASSERT_EQ(catalogue.sql().run("INSERT INTO accessRules VALUES(NULL, ?, ?, ?, ?, ?, ?, ?, 0)", owner.id,
                                  Repository::backup, bytesOf("FRIEND"), bytesOf("anna"), granted.id,
                                  bytesOf("\\d\\"), bytesOf("\x18")),
              Rc());

    // Node and agent are the same here: nobody acts for another. anna and bert differ in the user
    // alone.
    const Asker anna{reader.id, reader.id, u"FRIEND", u"anna", {}};
    const Asker bert{reader.id, reader.id, u"FRIEND", u"bert", {}};
    const Asker self{owner.id, owner.id, u"OWNER", u"", {}};
    ReadRights hers, his, own;
    ASSERT_EQ(hers.find(anna, catalogue, owner.id), Rc());
    // The node fits the rule but the user does not. No grant is left, and the answer is that for
    // an unknown node.
    EXPECT_EQ(his.find(bert, catalogue, owner.id), rc::notFound);
    ASSERT_EQ(own.find(self, catalogue, owner.id), Rc());

    // The folder and the file that is called so differ only in their type. The other refused cases
    // change one thing each against the first: path, file space or repository.
    struct {
        const char* what;
        ObjectKey name;
        bool seen;
    } const cases[] = {
        {"a file", {granted.id, ObjType::file, bytesOf("\\d\\"), bytesOf("a")}, true},
        {"its folder", {granted.id, ObjType::directory, bytesOf("\\"), bytesOf("d")}, true},
        {"a file that is called so", {granted.id, ObjType::file, bytesOf("\\"), bytesOf("d")}, false},
        {"a file elsewhere", {granted.id, ObjType::file, bytesOf("\\e\\"), bytesOf("a")}, false},
        {"another file space", {other.id, ObjType::file, bytesOf("\\d\\"), bytesOf("a")}, false},
        {"an archive",
         {granted.id, ObjType::file, bytesOf("\\d\\"), bytesOf("a"), Repository::archive},
         false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(hers.sees(c.name), c.seen) << c.what;
        // A find() that was turned away leaves nothing behind that could be seen.
        EXPECT_FALSE(his.sees(c.name)) << c.what;
        // The owner needs no rule, also not for the other file space and the archive.
        EXPECT_TRUE(own.sees(c.name)) << c.what;
    }

    ASSERT_EQ(catalogue.sql().run("UPDATE nodes SET locked = 1 WHERE id = ?", reader.id), Rc());
    // The same object had found the grant before. Locking the reader counts from the next find()
    // on, although the rule is still there.
    EXPECT_EQ(hers.find(anna, catalogue, owner.id), rc::notFound);
}

}  // namespace
}  // namespace zar
