#include "sysstate/directory/deleted_objects_tree.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(DeletedObjects, comeBackWithWhatWasBelowThem) {
    ADTreeNode tree(u"DC=org");
    const AdNames root{u"dc=ORG", {}, {}},
        people{u"OU=people,DC=org", u"OU=people\\0ADEL:1,DC=org", u"people"},
        staff{u"OU=staff,OU=people,DC=org", {}, {}};
    const AdNames anna{u"CN=anna,OU=staff,OU=people,DC=org", u"CN=anna\\0ADEL:2,OU=people\\0ADEL:1,DC=org",
                       u"Anna"};
    EXPECT_EQ(tree.InsertTreeNode({}, anna), rc::invalidParameter);
    EXPECT_EQ(tree.InsertTreeNode(std::vector{people}, anna), rc::invalidParameter);
    for (int twice = 0; twice < 2; ++twice)
        ASSERT_EQ(tree.InsertTreeNode(std::vector{root, people, staff}, anna), Rc());
    ASSERT_EQ(tree.InsertTreeNode(std::vector{root}, {u"OU=other,DC=org", u"OU=other\\0ADEL:3,DC=org", {}}),
              Rc());

    std::vector<ADTreeNode::Deleted> subtree;
    ASSERT_EQ(tree.ListTombstoneSubtree(u"ou=people,dc=org", u"OU=people\\0ADEL:1,DC=org", subtree), Rc());
    ASSERT_EQ(subtree.size(), 2u);  // staff itself was not deleted
    EXPECT_EQ(subtree[0].name, people.name);
    EXPECT_EQ(subtree[1].newDN, anna.newDN);
    EXPECT_EQ(tree.ListTombstoneSubtree(u"OU=people,DC=org", u"OU=people\\0ADEL:9,DC=org", subtree),
              Rc(5822));
    EXPECT_EQ(tree.ListTombstoneSubtree({}, {}, subtree), rc::invalidParameter);
}

TEST(DeletedObjects, areWrittenForPeople) {
    TestMachine machine;
    ADTreeNode tree(u"DC=org");
    const AdNames root{u"DC=org", {}, {}};
    ASSERT_EQ(
        tree.InsertTreeNode(std::vector{root}, {u"CN=a", {}, u"A"},
                            {{u"mail", std::u16string(u"a@example.org")}, {u"dates", std::vector<dsDate>()}}),
        Rc());
    std::string text(1000, '\0');
    std::FILE* const stream = std::tmpfile();
    tree.DumpTreeNode(stream);
    std::rewind(stream);
    text.resize(std::fread(text.data(), 1, text.size(), stream));
    std::fclose(stream);
    EXPECT_EQ(text,
              "\nlevel: 0\n   name: DC=org\n   displayName: DC=org\n***No attributes\n***Have 1 children\n"
              "\nlevel: 1\n   name: CN=a\n   displayName: A\n***ADS attributes\n   mail: a@example.org\n"
              "   dates: \n***No children\n");
}

}  // namespace
}  // namespace zar
