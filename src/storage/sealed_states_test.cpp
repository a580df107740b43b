// Who changes a catalogue without the key is found out, and nobody is accused of what was cut off.
#include "storage/sealed_states.h"

#include <gtest/gtest.h>

#include "storage/test_store.h"
#include "system/paths/file_space_info.h"

namespace zar {
namespace {

// A file space with one note, sealed with the only key in keys_, and the files a and b. Of a there
// are two versions, so that tests have an ended one to bring back. change() writes past the
// server, as somebody without the key would; put() does what the holder of the key does.
class SealedStates : public ServedStore {
protected:
    void SetUp() override {
        ServedStore::SetUp();
        ASSERT_EQ(catalogue_.open(u"C:\\storage\\catalogue.db"), Rc());
        std::vector<std::uint8_t> info(fsInfoSize);
        const NotePlace place{u"TESTNODE", u"fs"};
        ASSERT_EQ(sealNote({.number = 1, .runs = 1, .lines = u"+*\n"}, place, keys_.front(),
                           {costsOfRandomText, {}}, info),
                  Rc());
        change("UPDATE fileSpaces SET info = ?, name = CAST('\\\\PC1\\' || name AS BLOB)", ByteView(info));
        for (const char16_t* const name : {u"a", u"b"}) ASSERT_EQ(client.store(fs, u"\\", name, "old"), 0);
        ASSERT_EQ(client.store(fs, u"\\", u"a", "new"), 0);
    }
    template <class... Values>
    void change(const char* statement, const Values&... values) {
        ASSERT_EQ(catalogue_.sql().run(statement, values...), Rc()) << statement;
    }
    void put(NewStates states) { ASSERT_EQ(putStates(catalogue_, keys_, states), Rc()); }
    // By default everything is read again, and the carried sum in sums is not asked.
    bool isChanged(CompareStates compare = CompareStates::all) {
        std::vector<FoundNote> found;
        EXPECT_EQ(findNotes(catalogue_, keys_, compare, found), Rc());
        EXPECT_EQ(found.size(), 1u);
        return !found.empty() && found.front().isChanged;
    }

    const std::vector<Secret> keys_{Secret("plum tree")};
    ObjectCatalogue catalogue_;
};

// Each case must be seen, and its way back must restore exactly what was summed, or the following
// cases fail as well. A CASE without ELSE gives NULL, so the first statement swaps the ended and
// the current version of a, and run again swaps them back.
TEST_F(SealedStates, tellWhatSomebodyElseHasChanged) {
    const struct {
        const char* name;
        const char* change;
        const char* back;
    } cases[] = {
        {"an older version is the newest",
         "UPDATE versions SET ended = CASE WHEN ended IS NULL THEN 1 END WHERE shortName = x'61'",
         "UPDATE versions SET ended = CASE WHEN ended IS NULL THEN 1 END WHERE shortName = x'61'"},
        {"a file is gone", "UPDATE versions SET ended = 1 WHERE shortName = x'62'",
         "UPDATE versions SET ended = NULL WHERE shortName = x'62'"},
        {"an older one is there again, as if it belonged to a group",
         "UPDATE versions SET ended = NULL, flags = flags | 2 WHERE ended IS NOT NULL",
         "UPDATE versions SET ended = 1, flags = flags & ~2 WHERE flags & 2"},
        {"an older one is there again, as it has ended at no time",
         "UPDATE versions SET ended = '' WHERE ended IS NOT NULL",
         "UPDATE versions SET ended = 1 WHERE ended IS NOT NULL"},
        {"... or will end one day", "UPDATE versions SET endNumber = 1 << 40 WHERE ended IS NOT NULL",
         "UPDATE versions SET endNumber = 1 WHERE ended IS NOT NULL"},
        {"restores take a file for a part of a group",
         "UPDATE versions SET flags = flags | 2 WHERE shortName = x'62'",
         "UPDATE versions SET flags = flags & ~2 WHERE shortName = x'62'"},
        {"a folder has come, as if it belonged to one",
         "INSERT INTO versions(id, directory, name, type, mgmtClass, copyGroup, inserted, start, length, "
         "crc, flags, owner, info) SELECT 900, directory, 'c', 2, 1, 1, 1, 0, 0, 0, 2, x'', x'' "
         "FROM versions LIMIT 1",
         "DELETE FROM versions WHERE id = 900"},
        {"it is somebody else's", "UPDATE versions SET owner = x'01' WHERE shortName = x'62'",
         "UPDATE versions SET owner = x'' WHERE shortName = x'62'"},
        {"restores don't find its folder", "UPDATE directories SET path = CAST(path AS TEXT)",
         "UPDATE directories SET path = CAST(path AS BLOB)"},
    };
    // The case that changes the owner of b puts x'' back, so owners have to start out like that.
    change("UPDATE versions SET owner = x''");
    // On a drive the member flag alone hides no file from readAll: it also takes a row in members
    // that is not of a difference. With this row there, the case that sets the flag on b makes it
    // vanish from the sum.
    change("INSERT INTO members SELECT 1, id, 2 FROM versions WHERE shortName = x'62'");  // without the flag
    EXPECT_FALSE(isChanged()) << "nothing is known yet";
    put(NewStates::asTheyAre);
    EXPECT_FALSE(isChanged());
    for (const auto& c : cases) {
        change(c.change);
        EXPECT_TRUE(isChanged()) << c.name;
        change(c.back);
        EXPECT_FALSE(isChanged()) << c.name;
    }
    // The sum is made of id, type, name, owner, info and path. Container, start and mgmtClass are
    // in none of it, so moving data does not look like a change.
    change("UPDATE versions SET container = 7, start = 5, mgmtClass = 9, flags = flags | 8");
    EXPECT_FALSE(isChanged()) << "the server has moved it";
}

TEST_F(SealedStates, areUnknownWhileSomethingChanges) {
    put(NewStates::asTheyAre);
    // This seals state 0 into the note, and findNotes compares nothing where the state is 0. So c,
    // stored next, is no change, and becomes part of the state that is put in afterwards.
    put(NewStates::unknown);
    ASSERT_EQ(client.store(fs, u"\\", u"c", "killed behind this"), 0);
    EXPECT_FALSE(isChanged());
    put(NewStates::asTheyAre);
    EXPECT_FALSE(isChanged());
    ASSERT_EQ(client.store(fs, u"\\", u"d", "by nobody who has the key"), 0);
    EXPECT_TRUE(isChanged());
}

// Two servers work on one folder, and each gets to be the first to end. As long as the other is
// not done the state stays unknown, so c is no change even after the first has ended. The d that
// ends the first round counts as known in the second, which begins by taking the state out.
TEST_F(SealedStates, areWrittenByWhoeverEndsLast) {
    StorageServer one(TestStorageServer::directory), other(TestStorageServer::directory);
    for (StorageServer* const first : {&one, &other}) {
        StorageServer& last = first == &one ? other : one;
        for (StorageServer* const each : {first, &last}) ASSERT_EQ(each->beginChanges(keys_), Rc());
        ASSERT_EQ(first->endChanges(keys_), Rc());
        ASSERT_EQ(client.store(fs, u"\\", u"c", "by the last one"), 0);
        EXPECT_FALSE(isChanged());
        ASSERT_EQ(last.endChanges(keys_), Rc()) << "the first one still looks at what there is";
        EXPECT_FALSE(isChanged());
        ASSERT_EQ(client.store(fs, u"\\", u"d", "by nobody who has the key"), 0);
        EXPECT_TRUE(isChanged());
    }
}

TEST_F(SealedStates, countTheDifferencesOfFiles) {
    const auto storeChanges = [&](const char* content, ObjType type) {
        client.token.assign(32, 1);
        ASSERT_EQ(client.store(fs, u"\\", u"box", content, type), 0);
    };
    storeChanges("whole", ObjType::file);
    put(NewStates::asTheyAre);
    put(NewStates::unknown);
    for (const char* const content : {"one", "two"}) storeChanges(content, ObjType::delta);
    put(NewStates::asTheyAre);
    EXPECT_FALSE(isChanged());
    // The id is kept aside, as the statements below change the very columns by which the newest
    // one is found here.
    change("CREATE TEMP TABLE newest AS SELECT id FROM versions WHERE type = 9 AND ended IS NULL");
    change("UPDATE versions SET ended = CASE WHEN ended IS NULL THEN 1 END WHERE type = 9");
    EXPECT_TRUE(isChanged()) << "an older one is the newest";
    change("UPDATE versions SET ended = CASE WHEN ended IS NULL THEN 1 END WHERE type = 9");
    EXPECT_FALSE(isChanged());
    // readDeltas looks for rows in members whose type is that of a difference. With another type
    // this one drops out of the sum, though its version is untouched.
    change("UPDATE members SET type = 2 WHERE member IN newest");
    EXPECT_TRUE(isChanged()) << "restores don't find its base";
    change("UPDATE members SET type = 1 WHERE member IN newest");

    // Now the whole file is the newest, and the differences have ended. Their rows in members
    // still make readDeltas start a sum, to which they add only x''.
    put(NewStates::unknown);
    storeChanges("whole again", ObjType::file);
    put(NewStates::asTheyAre);
    change("CREATE TEMP TABLE expired AS SELECT * FROM members");
    change("DELETE FROM members");
    // Without rows in members there is no sum of differences at all. FoundState::is puts an empty
    // one in its place, and so finds the sealed number again.
    EXPECT_FALSE(isChanged()) << "older ones expire without the key, too";
    change("INSERT INTO members SELECT * FROM expired");
    change("UPDATE versions SET ended = NULL WHERE id IN newest");
    EXPECT_TRUE(isChanged()) << "one is there beside the whole file";
    change("DELETE FROM members");
    // Sealed while members is empty, the state holds the sum of files alone. When the rows are
    // back, is() still accepts it, as it tries the number without differences first.
    put(NewStates::unknown);
    put(NewStates::asTheyAre);
    change("INSERT INTO members SELECT * FROM expired");
    EXPECT_FALSE(isChanged()) << "a program that did not count them has written the state";
}

TEST_F(SealedStates, tellWhoSaysThatHeHasNoKey) {
    constexpr std::uint32_t home = 7;
    const auto changer = [&] {
        std::vector<FoundNote> found;
        EXPECT_EQ(findNotes(catalogue_, keys_, CompareStates::all, found), Rc());
        // home + 1 stands for "not changed", so that it is mistaken neither for home nor for 0.
        return found.size() == 1 && found.front().isChanged ? found.front().unknownKey : home + 1;
    };
    put(NewStates::asTheyAre);
    // Without keys no note opens, so the states stay in and only the fact 'keyless' is written.
    // That is why c counts as a change, with home as the one who made it.
    ASSERT_EQ(putStates(catalogue_, {}, NewStates::unknown, home), Rc());
    ASSERT_EQ(client.store(fs, u"\\", u"c", "readable"), 0);
    EXPECT_EQ(changer(), home);
    put(NewStates::unknown);
    // Putting the states in as they are also deletes 'keyless', so the next change is nobody's.
    put(NewStates::asTheyAre);
    ASSERT_EQ(client.store(fs, u"\\", u"d", "somebody else's"), 0);
    EXPECT_EQ(changer(), 0u) << "he is not taken for the first one";
}

TEST_F(SealedStates, areCarriedOnWhereThereIsMuch) {
    put(NewStates::asTheyAre);
    // This keeps nextVersion above the ids inserted below, which run from 1000 to 40999.
    change("UPDATE facts SET value = 1000000 WHERE name = 'nextVersion'");
    change("CREATE TEMP TABLE carried AS SELECT * FROM sums");
    change("UPDATE versions SET ended = 1 WHERE shortName = x'62'");
    // The sum from before is put back, as by somebody who covers his traces. With three versions
    // in all, CompareStates::few still reads everything and finds b missing.
    change("UPDATE sums SET sum = (SELECT sum FROM carried)");
    EXPECT_TRUE(isChanged(CompareStates::few)) << "whatever a number says";
    change(
        "WITH RECURSIVE n(i) AS (SELECT 1000 UNION ALL SELECT i + 1 FROM n LIMIT 40000) "
        "INSERT INTO versions(id, directory, name, type, mgmtClass, copyGroup, inserted, ended, start, "
        "length, crc, flags, owner, info) SELECT i, 1, i, 1, 1, 1, 1, 1, 0, 0, 0, 0, x'', x'' FROM n");
    // The 40000 new rows go beyond what few allows, so only the carried sum is compared, and that
    // was put back. The new rows have ended and are in no sum.
    EXPECT_FALSE(isChanged(CompareStates::few)) << "nobody reads all";
    change("UPDATE versions SET owner = x'02' WHERE shortName = x'61'");
    EXPECT_TRUE(isChanged(CompareStates::few)) << "the sum knows";
    change("UPDATE sums SET sum = (SELECT sum FROM carried)");
    put(NewStates::unknown);
    ASSERT_EQ(client.store(fs, u"\\", u"c", "new"), 0);
    // putStates builds on the carried sum where there is one, so the new state holds c but not
    // what happened to a and b. Reading all still shows the difference.
    put(NewStates::asTheyAre);
    EXPECT_FALSE(isChanged(CompareStates::few)) << "own changes";
    EXPECT_TRUE(isChanged()) << "hide none of others";
    // Believed deletes the carried sum along with the state. The next putStates finds none, reads
    // all, and starts a new sum from what is there.
    put(NewStates::believed);
    put(NewStates::asTheyAre);
    EXPECT_FALSE(isChanged()) << "until a person knows";
}

}  // namespace
}  // namespace zar
