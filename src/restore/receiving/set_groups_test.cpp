#include "restore/receiving/set_groups.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/current.h"
#include "restore/codes.h"
#include "restore/restore_kind.h"
#include "restore/restore_object.h"
#include "session/session.h"
#include "verbs/backup_answers.h"
#include "verbs/test_conversation.h"
#include "wire/catalogue.h"
#include "wire/codes.h"

namespace zar {
namespace {

struct Writers : SetWriters {
    explicit Writers(std::string& heard) : heard(heard) {}
    Rc add(const SetComponent& component) override {
        return heard += "+" + std::to_string(component.leader), Rc();
    }
    Rc begin(const dsDate&) override { return heard += " begin", Rc(); }
    Rc end(Rc data) override { return heard += data.ok() ? " end" : " failed", data; }
    std::string& heard;
};

// Of another server.
struct Entry {
    Entry(ObjType type, std::u16string_view fsName, std::u16string_view fsType) {
        verb.objType = type;
        verb.fsName = fsName;
        verb.fsType = fsType;
        verb.groupType = groupType::peer;
    }
    verb::ObjectInsNorm verb;
    BackupObject object;
};

class SetGroupsTest : public testing::Test {
protected:
    // As it comes from the server.
    bool isFile(Entry& entry, Rc* why = nullptr) {
        std::vector<std::uint8_t> bytes(1 << 16);
        EXPECT_EQ(writeVerb(entry.verb, bytes, line.session().textRules()), Rc());
        const auto received = readVerb<verb::ObjectInsNorm>(*VerbView::of(bytes));
        bool file = false;
        Rc told;
        EXPECT_EQ(groups.take(restObj, spec, *received, entry.object, file, told), Rc());
        if (why) *why = told;
        return file;
    }

    Conversation line;
    SharedByRun shared;
    restoreObj restObj{std::shared_ptr<SessionObject>(std::shared_ptr<SessionObject>(), &line.session()),
                       RestoreMode::restore,
                       {},
                       shared};
    restoreSpec spec;
    SetGroups groups;
};

TEST_F(SetGroupsTest, leadMembersToTheirFileSpaces) {
    const std::u16string name = u"GROUPS", from = u"\\\\elsewhere\\d$";
    Entry leader(ObjType::groupBase, name, u"EXT4"), member(ObjType::directory, name, u"EXT4"),
        file(ObjType::file, name, u"EXT4");
    leader.verb.objId = 1;
    EXPECT_FALSE(isFile(leader));
    member.verb.objId = 2;
    member.verb.isGroupLeader = 1;
    member.object.ll = u'\\' + from;
    EXPECT_FALSE(isFile(member));
    file.verb.groupObjId = 2;
    file.object.hl = from + u"\\data";
    EXPECT_TRUE(isFile(file));
    const SetGroups::Origin* const origin = groups.originOf(file.verb, file.object);
    ASSERT_NE(origin, nullptr);
    EXPECT_EQ(origin->fileSpace, from);
    EXPECT_EQ(file.object.hl, u"\\data");
    EXPECT_EQ(groups.originOf(file.verb, file.object), nullptr);
}

TEST_F(SetGroupsTest, askWritersBeforeTheirFiles) {
    std::string heard;
    RestoreKinds kinds;
    kinds.writers = [&](const std::shared_ptr<SessionObject>&) { return std::make_unique<Writers>(heard); };
    const Present<RestoreKinds> present(kinds);
    const std::u16string name = u"{PC1\\Shop\\database}";
    Entry first(ObjType::groupBase, name, u"VSS"), second(ObjType::groupBase, name, u"VSS"),
        documents(ObjType::groupBase, name, u"VSS"), file(ObjType::file, name, u"VSS");
    first.verb.objId = 1;
    second.verb.objId = 2;
    documents.verb.objId = 3;
    documents.object.hl = u"\\VSS_METADATA";
    for (Entry* entry : {&first, &first, &second, &documents}) EXPECT_FALSE(isFile(*entry));
    EXPECT_EQ(heard, "+1+2");
    EXPECT_TRUE(isFile(file) && isFile(file));
    EXPECT_EQ(groups.finish({}), Rc());
    EXPECT_EQ(heard, "+1+2 begin end");
}

TEST_F(SetGroupsTest, tellOfStatesThatStayInTheSet) {
    Rc why;
    Entry files(ObjType::filespace, u"\\\\pc1\\c$", u"EXT4"),
        objects(ObjType::filespace, u"SYSTEM OBJECT", u"SYSTEM"),
        object(ObjType::file, u"SYSTEM OBJECT", u"SYSTEM");
    EXPECT_FALSE(isFile(files, &why));
    EXPECT_EQ(why, Rc());
    EXPECT_FALSE(isFile(objects, &why));
    EXPECT_EQ(why, rc::systemObjectsInSet);
    restObj.sessP->attr.names.proxy = true;
    EXPECT_FALSE(isFile(objects, &why));
    EXPECT_EQ(why, rc::systemStateOfOthers);
    EXPECT_FALSE(isFile(object));
}

}  // namespace
}  // namespace zar
