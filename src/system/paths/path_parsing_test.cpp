#include "system/paths/path_parsing.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/current.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/test_network.h"
#include "system/paths/known_file_spaces.h"

namespace zar {
namespace {

// Letters for D drive letter, U UNC form, L names begin with the letter, V with the volume.
std::string describe(const ParsedPath& path) {
    // The fields are file space, remainder, then server, volume and letter. Empty ones leave their
    // spaces, so "pc1   unc" has neither volume nor letter.
    const fmFsNameRec& record = path.record;
    std::string text = toUtf8(path.fs) + " | " + toUtf8(path.remainder) + " | " + toUtf8(record.serverName) +
                       " " + toUtf8(record.volume) + " ";
    if (record.driveLetter) text += static_cast<char>(record.driveLetter);
    if (record.isUncFs) text += " unc";
    if (record.useDriveLetter) text += " letter";
    if (record.useVolumeName) text += " volume";
    if (record.dfsForm != DfsForm::none) text += record.dfsForm == DfsForm::root ? " root" : " link";
    return text;
}

struct Case {
    const char16_t* path;
    const char* parsed;
};
void check(std::span<const Case> cases) {
    for (const Case& c : cases) EXPECT_EQ(describe(psParseLocalFS(c.path)), c.parsed) << toUtf8(c.path);
}

TEST(PathParsing, findsTheFileSpaceAndKeepsTheSpelling) {
    TestComputer computer;
    // Gives the snapshot device a directory to lead to, so that its path has a volume behind it.
    computer.machine().paths().mapVolume(u"\\\\?\\GLOBALROOT\\Device\\Shadow1", computer.folder() + "/C");
    computer.network.connected = {{u"Z:", u"\\\\Server\\Share", false}};
    // File space names of drives and shares come out in lower case and the remainder as typed.
    // "1$" looks like the share of a drive but has no letter, and "\\host" has no share, so its
    // server field falls back to this computer.
    const Case cases[] = {
        {u"C:\\Dir\\F", "\\\\pc1\\c$ | \\Dir\\F | pc1 c$ C unc letter"},
        {u"c:", "\\\\pc1\\c$ |  | pc1 c$ C unc letter"},
        {u"\\\\?\\C:\\Dir", "\\\\pc1\\c$ | \\Dir | pc1 c$ C unc letter"},
        {u"\\\\PC1\\C$\\Dir", "\\\\pc1\\c$ | \\Dir | pc1 c$ C unc letter"},
        {u"\\\\pc1\\1$\\Dir", "\\\\pc1\\1$ | \\Dir | pc1 1$  unc letter"},
        {u"\\\\pc1\\share\\a$b", "\\\\pc1\\share | \\a$b | pc1 share  unc letter"},
        {u"\\\\OtherHost\\Share\\Dir", "\\\\otherhost\\share | \\Dir | otherhost share  unc"},
        {u"Q:\\x", "Q: | \\x | pc1  Q unc letter"},
        {u"\\dir\\f", " | \\dir\\f | pc1   unc letter"},
        {u"\\\\?\\GLOBALROOT\\Device\\Shadow1\\Dir",
         "\\\\?\\GLOBALROOT\\Device\\Shadow1 | \\Dir | ? GLOBALROOT  unc letter"},
        {u"\\\\?\\Volume{1}\\Dir", "\\\\?\\Volume{1} | \\Dir | ? Volume{1}  unc letter"},
        {u"\\\\host", "\\\\host |  | pc1   unc"},
        {u"", " |  | pc1   unc letter"},
    };
    check(cases);
}

TEST(PathParsing, everyFileSpaceCarriesTheNodeName) {
    TestComputer computer;
    // The node name goes into the file space, while the server field keeps pc1 for paths of this
    // computer. Only the row that types NODEB has nodeb in both.
    computer.setOptions([](clientOptions& options) { options.asNodeName = u"NODEB"; });
    const Case cases[] = {
        {u"C:\\Dir", "\\\\nodeb\\c$ | \\Dir | pc1 c$ C unc letter"},
        {u"\\\\pc1\\c$\\Dir", "\\\\nodeb\\c$ | \\Dir | pc1 c$ C unc letter"},
        {u"\\\\NODEB\\d$\\Dir", "\\\\nodeb\\d$ | \\Dir | nodeb d$ D unc letter"},
    };
    check(cases);
}

TEST(PathParsing, ordinarySharesAreNoDrives) {
    TestComputer computer;
    // People may name a share "d$" where there is no such drive.
    computer.network.makeShare(u"D$");
    // Drive E exists and D doesn't, so of two names of the same form only "e$" gets a letter.
    computer.mapDrive(u'E', "E");
    const Case cases[] = {
        {u"\\\\pc1\\d$\\x", "\\\\pc1\\d$ | \\x | pc1 d$  unc letter"},
        {u"\\\\pc1\\e$\\x", "\\\\pc1\\e$ | \\x | pc1 e$ E unc letter"},
    };
    check(cases);
}

TEST(PathParsing, distributedNamesEndAtTheirLink) {
    TestComputer computer;
    computer.network.makeShare(u"root", true);
    computer.network.addDfsEntry(u"\\\\srv\\root");
    computer.network.addDfsEntry(u"\\\\srv\\root\\Deep\\Link");
    // The longest entry wins: below Deep\Link the file space ends at the link, in lower case
    // although the entry isn't. "other" is no link, so the share is the file space and neither
    // form is reported.
    const Case cases[] = {
        {u"\\\\srv\\root\\", "\\\\srv\\root | \\ | srv root  unc root"},
        {u"\\\\srv\\root\\deep\\link\\Dir\\f", "\\\\srv\\root\\deep\\link | \\Dir\\f | srv root  unc link"},
        {u"\\\\srv\\root\\other\\Dir", "\\\\srv\\root | \\other\\Dir | srv root  unc"},
    };
    check(cases);
}

// All nodes of a cluster see this directory as a volume.
class SharedVolume : public ClusterServices {
    ClusterService service() override { return ClusterService::windows; }
    bool loadFunctions(HMODULE) override { return true; }
    DWORD clusterName(ClusterService, std::u16string&) override { return 0; }
    ClusterDisks disks(ClusterService) override { return {}; }
    DWORD witnessDisk(std::u16string&) override { return 0; }
    std::optional<std::u16string> sharedVolume(std::u16string_view path) override {
        if (!path.starts_with(u"C:\\ClusterStorage\\Volume1")) return std::nullopt;
        return u"C:\\ClusterStorage\\Volume1\\";
    }
};

TEST(PathParsing, mountedVolumesAreFileSpacesOfTheirOwn) {
    TestComputer computer;
    SharedVolume volume;
    // `volume` is declared first so that it outlives `present`, which refers to it.
    const Present<ClusterServices> present(volume);
    const char* parsed =
        "\\\\pc1\\c$\\ClusterStorage\\Volume1 | \\Dir\\f | pc1 c$\\ClusterStorage\\Volume1  unc letter "
        "volume";
    // The drive path and the share path have to give the same text, since two names would mean two
    // file spaces for one volume. The third row shows that the rest of drive C is unaffected.
    const Case cases[] = {
        {u"C:\\ClusterStorage\\Volume1\\Dir\\f", parsed},
        {u"\\\\pc1\\c$\\ClusterStorage\\Volume1\\Dir\\f", parsed},
        {u"C:\\Dir", "\\\\pc1\\c$ | \\Dir | pc1 c$ C unc letter"},
    };
    check(cases);
}

class NetworkDrives : public KnownFileSpaces {
    Rc load() override { return {}; }
    std::optional<std::u16string> localForm(std::u16string_view name) override {
        // The name is known in lower case only, so "\\OtherHost\Share\deep" is found only if the
        // path is lowered before the lookup.
        if (name == u"\\\\otherhost\\share\\deep") return u"x:";
        return std::nullopt;
    }
};

TEST(PathParsing, aNetworkDriveNamesTheFileSpaceOfWhatLiesOnIt) {
    TestComputer computer;
    NetworkDrives drives;
    const Present<KnownFileSpaces> present(drives);
    // A known name has to end at a backslash: "deeper" begins with "deep" but lies outside that
    // drive, so its file space is the plain share and it gets no letter.
    const Case cases[] = {
        {u"\\\\OtherHost\\Share\\deep\\Dir", "\\\\otherhost\\share\\deep | \\Dir | otherhost share X unc"},
        {u"\\\\otherhost\\share\\deeper\\x", "\\\\otherhost\\share | \\deeper\\x | otherhost share  unc"},
    };
    check(cases);
}

TEST(PathParsing, recordsLearnTheirVolume) {
    TestComputer computer;
    fileSpec_t spec = fmNewFileSpec(u"C:", u"\\Dir", u"\\f");
    fmResolveVolume(spec);
    EXPECT_EQ(spec.fs, u"\\\\pc1\\c$");
    EXPECT_EQ(spec.volume, u"c$");
    // The file space has become a UNC name, yet the full name still begins with the letter,
    // because the record says to use it.
    EXPECT_EQ(fmGetFullName(spec), u"C:\\Dir\\f");

    // Setting the alias alone doesn't put it to use; `before` is the state that must come back.
    spec.space.edit().volAlias = u"\\\\?\\GLOBALROOT\\Device\\Shadow1";
    const fileSpec_t before = spec;
    // Each switch is made twice, because a second swap would bring the other name back. Meanwhile
    // fmGetRealFullName still gives the path on C.
    fmSetSpecUseVolAlias(spec, true);
    fmSetSpecUseVolAlias(spec, true);
    EXPECT_EQ(fmGetFullName(spec), u"\\\\?\\GLOBALROOT\\Device\\Shadow1\\Dir\\f");
    EXPECT_EQ(fmGetRealFullName(spec), u"C:\\Dir\\f");
    fmSetSpecUseVolAlias(spec, false);
    fmSetSpecUseVolAlias(spec, false);
    // File space, volume and letter are compared one by one, since switching back works them out
    // again.
    EXPECT_EQ(spec.fs, before.fs);
    EXPECT_EQ(spec.volume, before.volume);
    EXPECT_EQ(spec.driveLetter, before.driveLetter);
}

TEST(PathParsing, volumesOfPatterns) {
    TestComputer computer;
    computer.network.connected = {{u"Z:", u"\\\\FILER\\docs"}};
    struct {
        const char16_t *pattern, *rewritten;
        Rc rc;
    } const cases[] = {
        {u"c:\\dir\\*", u"c:\\dir\\*", {}},
        {u"*:\\...\\x", u"?:\\...\\x", {}},
        {u"z:\\...\\X", u"\\\\filer\\docs\\...\\X", {}},
        {u"[a-d]:\\x", u"[a-d]:\\x", {}},
        {u"\\dir\\...\\*", u"\\dir\\...\\*", {}},
        {u"\\\\PC1\\c$\\dir\\*", u"c:\\dir\\*", {}},
        {u"\\\\*\\*$\\dir", u"?:\\dir", {}},
        {u"\\\\other\\c$\\dir", u"\\\\other\\c$\\dir", {}},
        {u"\\\\pc1\\share\\a$b", u"\\\\pc1\\share\\a$b", {}},
        {u"ab:\\x", u"ab:\\x", rc::patternDrive},
        {u"c:x", u"c:x", rc::patternDelimiter},
        {u"c:", u"c:", rc::patternDelimiter},
    };
    // A refused pattern must come back unchanged, and so must one that needs no rewriting. The z:
    // row shows the share in lower case while "X" keeps its spelling.
    for (const auto& c : cases) {
        std::u16string_view pattern = c.pattern;
        // The pattern may point into this string, so it is declared outside the call and lives
        // until the comparison.
        std::u16string rewritten;
        EXPECT_EQ(psSplitFileSpec(pattern, rewritten), c.rc) << toUtf8(c.pattern);
        EXPECT_EQ(toUtf8(pattern), toUtf8(c.rewritten));
    }
}

TEST(PathParsing, serversOfPipes) {
    TestComputer computer;
    std::u16string server;
    EXPECT_TRUE(psParsePipeName(u"\\\\.\\pipe\\x", server).ok());
    EXPECT_EQ(server, u"PC1");
    // 14 characters are the most that a server may have; the first bad name below has 15. The
    // others lack the second backslash, the leading pair and the server itself.
    EXPECT_TRUE(psParsePipeName(u"\\\\fourteenletter\\pipe\\x", server).ok());
    EXPECT_EQ(server, u"fourteenletter");
    for (const char16_t* bad :
         {u"\\\\fifteen-letters\\pipe\\x", u"\\\\host-alone", u"pipe\\pipe\\x", u"\\\\\\pipe\\long"})
        EXPECT_EQ(psParsePipeName(bad, server), rc::invalidParameter) << toUtf8(bad);
}

}  // namespace
}  // namespace zar
