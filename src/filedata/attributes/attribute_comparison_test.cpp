/*
 * Checks which differences between two attribute records call for sending an object, for updating
 * its attributes alone, or for nothing. Several tests change real files with shell commands, read
 * them through fioGetAttrib and hand the records to fioCmpAttribs; one builds its records by hand
 * to single out one field at a time. fioCmpAttribs also writes into the newer record, so a record
 * that has been compared may carry values of the stored one.
 */
#include "filedata/attributes/attribute_comparison.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/codes.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/test_objects.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

class Comparison : public testing::Test {
protected:
    attrib_t read(std::u16string_view name) {
        attrib_t attrib;
        EXPECT_EQ(fioGetAttrib(specOf(name), attrib), rc::success);
        return attrib;
    }
    // Commands run in the directory whose files the tests then read below C:\. ASSERT_EQ returns
    // from this helper alone, so the calling test goes on after a command that failed.
    void run(const std::string& command) {
        ASSERT_EQ(std::system(("cd '" + machine_.linuxPath("") + "' && " + command).c_str()), 0) << command;
    }

    TestMachine machine_;
    FsTypes types_;
    // Takes types_, so it must stay declared after it: members are made in this order and
    // destroyed in reverse.
    Present<FsTypes> presentTypes_{types_};
};

TEST_F(Comparison, seesWhatPeopleDoToFiles) {
    const auto hide = [](const char16_t* name) { SetFileAttributesW(name, FILE_ATTRIBUTE_HIDDEN); };
    struct {
        const char* command;  // empty: hidden
        AttribChange change;
        bool content;
    } const cases[] = {
        {"true", AttribChange::equal, false},
        {"cat f > /dev/null", AttribChange::equal, false},
        {"touch -d 2001-01-01T00:00:01 f", AttribChange::backup, true},
        {"touch -d 2001-01-01T00:00:01.0000001 f", AttribChange::backup, true},
        {"echo more >> f && touch -r ref f", AttribChange::backup, true},
        {"chmod 600 f", AttribChange::backup, false},
        {"setfattr -n user.note -v text f", AttribChange::backup, true},
        {"ln f g", AttribChange::update, false},
        {"echo other > n && mv n f", AttribChange::backup, true},
        {"cp -p f n && mv n f", AttribChange::equal, false},
        {"", AttribChange::update, false},
    };
    for (const auto& c : cases) {
        // Each case starts from a new f with one name, mode 644 and an old date. ref keeps that
        // date, so the case that appends text can put it back and leave the size as the telling
        // difference.
        run("rm -f f g n && echo text > f && chmod 644 f && touch -d 2001-01-01 f && touch -r f ref");
        const attrib_t before = read(u"C:\\f");
        if (*c.command)
            run(c.command);
        else
            hide(u"C:\\f");
        attrib_t now = read(u"C:\\f");
        // Set to true beforehand: the false expected for equal and update has to come from
        // fioCmpAttribs itself.
        bool content = true;
        EXPECT_EQ(fioCmpAttribs(before, now, &content), c.change) << c.command;
        EXPECT_EQ(content, c.content) << c.command;
        EXPECT_EQ(now.attrOnly, c.change == AttribChange::update);
    }
}

// An earlier day may use the stored version together with names that are gone by now.
TEST_F(Comparison, leavesTheMarkOfNamesInAnOlderVersion) {
    // Two names from the start, so the record already holds a mark of names, which a third name
    // leaves as it is. Going from one name to two, as in the test above, sets the mark and gives
    // an update.
    run("echo text > f && ln f g");
    attrib_t before = read(u"C:\\f");
    run("ln f h");
    attrib_t now = read(u"C:\\f");
    EXPECT_EQ(fioCmpAttribs(before, now), AttribChange::equal);
    // The copy is made while the old file still exists, so it gets another inode number, and f and
    // g another mark with it.
    run("cp -p f n && mv n f && ln -f f g");
    now = read(u"C:\\f");
    EXPECT_EQ(fioCmpAttribs(before, now), AttribChange::backup);
    now.dep.hardLinksHash ^= std::uint64_t{1} << 60;  // it lies on another disk
    EXPECT_EQ(fioCmpAttribs(before, now), AttribChange::backup);
    before.mod = levelOfInodes;  // the same one may have had another number
    EXPECT_EQ(fioCmpAttribs(before, now), AttribChange::update);
}

// Records of earlier versions: nobody knows who has said that it is root's, and runs as root.
TEST_F(Comparison, sendsAgainWhoseOwnerWasNotKnown) {
    if (geteuid() != 0) GTEST_SKIP() << "gives files away";
    const struct {
        const char* command;
        AttribChange change;
    } cases[] = {
        {"echo text > f", AttribChange::equal},
        {"echo text > f && chown 1234 f", AttribChange::equal},
        {"echo text > f && chmod 4755 f", AttribChange::backup},
        {"echo text > f && chmod 2755 f", AttribChange::backup},
        {"ln -s /tmp f", AttribChange::equal},
        {"ln -s /tmp f && chown -h 1234 f", AttribChange::backup},
    };
    for (const auto& row : cases) {
        run(std::string("rm -f f && ") + row.command);
        // One reading serves as both records, so mod is the one difference once it is set to 0.
        attrib_t stored = read(u"C:\\f"), now = stored;
        EXPECT_EQ(fioCmpAttribs(stored, now), AttribChange::equal) << row.command;
        stored.mod = 0;
        EXPECT_EQ(fioCmpAttribs(stored, now), row.change) << row.command;
    }
}

TEST_F(Comparison, followsItsRules) {
    attrib_t base;
    base.fs = FsCode::ntfs;
    base.dep.dwSecDescSize = 160;
    base.dep.securityCRC = 5;
    // base is taken by reference, so setting base.fs between calls holds for the checks that
    // follow. With stubs, fioCmpAttribs gets a place for contentChanged, which decides below how a
    // recalled file is judged.
    const auto check = [&](auto&& edit, bool stubs = false) {
        attrib_t stored = base, found = base;
        stored.build = 30;
        edit(stored, found);
        bool content = false;
        const AttribChange change = fioCmpAttribs(stored, found, stubs ? &content : nullptr);
        // update takes over the stored build, 30; after another result the found record keeps its
        // own 44.
        EXPECT_EQ(found.build, change == AttribChange::update ? 30 : 44);
        return change;
    };
    // With NTFS the DOS time alone is no change; the same edit under FAT further down gives a
    // backup.
    const auto dosOnly = [](attrib_t&, attrib_t& found) { ++found.dep.DOW_wr_time; };
    EXPECT_EQ(check(dosOnly), AttribChange::equal);
    EXPECT_EQ(check([](attrib_t&, attrib_t& found) { found.dep.dwFileAttributes = 0xA0; }),
              AttribChange::equal);
    EXPECT_EQ(check([](attrib_t& stored, attrib_t&) { stored.flags = attribFlag::legacyDependent; }),
              AttribChange::update);
    // The stored record has the old sizes and no dwSecDescSize, so there is nothing to hold
    // against the 160 found until fioGetLegacyAcl has read the old sizes.
    EXPECT_EQ(check([](attrib_t& stored, attrib_t&) {
                  stored.dep.dwSecDescSize = 0;
                  stored.dep.SDSizes = {28, 28, 100, 0};
              }),
              AttribChange::aclIncompat);
    EXPECT_EQ(check([](attrib_t& stored, attrib_t& found) {
                  stored.dep.bNTBackupFormat = found.dep.bNTBackupFormat = 1;
                  found.dep.dwSecDescSize = 200;
              }),
              AttribChange::equal);
    const auto recalled = [](attrib_t& stored, attrib_t&) {
        stored.flags = attribFlag::migrated;
        stored.dep.dwFileAttributes = FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE;
    };
    EXPECT_EQ(check(recalled, true), AttribChange::equal);
    EXPECT_EQ(check(recalled), AttribChange::backup);

    base.fs = FsCode::fat;
    EXPECT_EQ(check(dosOnly), AttribChange::backup);
    base.fs = FsCode::ntfs;

    const auto otherSecurity = [](attrib_t&, attrib_t& found) { found.dep.securityCRC = 6; };
    EXPECT_EQ(check(otherSecurity), AttribChange::backup);
    EXPECT_EQ(check([](attrib_t& stored, attrib_t&) { stored.dep.securityCRC = 0; }), AttribChange::backup);
    clientOptions options;
    options.skipNtPermissions = true;
    OptionSet set(options);
    const Present<OptionSet> present(set);
    EXPECT_EQ(check(otherSecurity), AttribChange::backup);  // of owner, group and mode
}

TEST_F(Comparison, knowsNewer) {
    machine_.write("f", "1");
    // 37 is odd, which DOS times with their steps of two seconds can't hold. It also leaves room
    // to take one second off below without borrowing from the minute.
    run("TZ=UTC touch -d 2001-01-01T10:15:37 f");
    const attrib_t found = read(u"C:\\f");
    const std::optional<dsDate> written = fioGetAttribDate(found, AttribTime::lastWrite, false);
    ASSERT_TRUE(written);
    EXPECT_FALSE(fioIsNewer(found, *written));
    dsDate before = *written;
    --before.second;
    EXPECT_TRUE(fioIsNewer(found, before));
    attrib_t bound = found;
    bound.mcNum = 3;
    EXPECT_TRUE(fioIsNewerOrChanged(found, bound));
    EXPECT_FALSE(fioIsNewerOrChanged(found, found));
}

}  // namespace
}  // namespace zar
