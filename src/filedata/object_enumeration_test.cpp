/*
 * Runs the enumeration against a small tree of real files on a test machine and compares what
 * comes out as a set, so the order of the results plays no part. Each test fills in the shared
 * request, and all() enumerates it from the start, so one test can change the request and ask
 * again. The last test leaves the request aside and rewrites a list file by the same volume table.
 */
#include "filedata/object_enumeration.h"

#include <gtest/gtest.h>

#include <set>

#include "base/codes.h"
#include "localdb/codes.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// A directory stands in for the snapshot of another one.
class ObjectEnumerationTest : public ::testing::Test {
protected:
    void SetUp() override {
        for (const char* name : {"data/a.log", "data/b.log", "data/b.db", "data/below/c.log", "snap/a.log",
                                 "snap/tmp/x.log", "mounted/m.log"})
            machine.write(name, name);
        // Names lead into the snapshots of the table below unless a test switches this off.
        request.alternateVolumeScan = true;
    }

    // Its names, and behind ">" where each goes.
    std::set<std::string> all() {
        ObjectEnumeration files(request, volumes);
        std::set<std::string> names;
        EnumeratedObject object;
        Rc rc;
        // Names that came before a failure stay in the set, so a result of "failed" alone also
        // shows that nothing was listed first.
        while ((rc = files.objEnumGetNextObj(object)).ok())
            names.insert(toUtf8(object.name) +
                         (object.destination.empty() ? "" : ">" + toUtf8(object.destination)));
        if (rc != rc::finished) names.insert("failed");
        return names;
    }

    TestMachine machine;
    objEnumeration request;
    std::vector<SnapVolume> volumes{
        {u"C:", u"C:\\none"}, {u"C:\\data", u"C:\\snap"}, {u"C:\\data\\mnt", u"C:\\mounted"}};
};

using Names = std::set<std::string>;

TEST_F(ObjectEnumerationTest, listsWhatIsDescribed) {
    request.alternateVolumeScan = false;
    // A plain name is listed even where no such file exists, as "gone" is, and a backslash at the
    // end of the directory changes nothing.
    request.files = {
        {{u"C:\\data", u"*.log", false}}, {{u"C:\\data\\", u"b.db", false}}, {{u"C:\\data", u"gone", false}}};
    EXPECT_EQ(all(), (Names{"C:\\data\\a.log", "C:\\data\\b.log", "C:\\data\\b.db", "C:\\data\\gone"}));
    request.files = {{{u"C:\\data"}}};
    request.excludes = {u"C:\\data\\b.*"};
    EXPECT_EQ(all(), (Names{"C:\\data\\a.log", "C:\\data\\below\\c.log"}));
    request.bInclDirEntries = true;
    EXPECT_EQ(all(), (Names{"C:\\data", "C:\\data\\a.log", "C:\\data\\below", "C:\\data\\below\\c.log"}));
    // With a wildcard the directory has to be read, so a missing one is a failure.
    request.files = {{{u"C:\\nowhere", u"*", false}}};
    EXPECT_EQ(all(), Names{"failed"});
}

TEST_F(ObjectEnumerationTest, leadsIntoTheInnermostSnapshot) {
    // "C:\database" begins with the text of "C:\data" but does not lie in it, so it falls to the
    // entry for "C:".
    request.files = {
        {{u"c:\\data", u"*.log"}}, {{u"C:\\data\\mnt", u"*", false}}, {{u"C:\\database", u"f", false}}};
    // Excludes are matched against the original path, not the one in the snapshot: this one keeps
    // out snap\tmp\x.log.
    request.excludes = {u"C:\\data\\tmp\\*"};
    EXPECT_EQ(all(), (Names{"C:\\snap\\a.log", "C:\\mounted\\m.log", "C:\\none\\database\\f"}));
    request.isLocalCopy = true;
    request.files = {{{u"C:\\data"}, u"C:\\to"}};
    EXPECT_EQ(all(), Names{"C:\\snap\\a.log>C:\\to\\a.log"});
    // Without the entry for "C:" no volume covers "C:\database".
    volumes.erase(volumes.begin());
    request.files = {{{u"C:\\database", u"f", false}}};
    EXPECT_EQ(all(), Names{"failed"});
}

TEST_F(ObjectEnumerationTest, changesAListWholeOrNotAtAll) {
    machine.write("list", "C:\\data\\a\nC:\\data\\mnt\\b\n");
    EXPECT_EQ(objEnumAuditFileSub(u"C:\\list", volumes), Rc());
    EXPECT_EQ(machine.read("list"), "C:\\snap\\a\nC:\\mounted\\b\n");
    // The first line could be changed, but "D:" has no entry, so the file must keep both lines as
    // they were.
    machine.write("list", "C:\\data\\a\nD:\\b\n");
    EXPECT_EQ(objEnumAuditFileSub(u"C:\\list", volumes), rc::pathNotFound);
    EXPECT_EQ(machine.read("list"), "C:\\data\\a\nD:\\b\n");
}

}  // namespace
}  // namespace zar
