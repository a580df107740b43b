/*
 * Checks the naming of volumes with tables of inputs and expected results, run on a simulated
 * computer called pc1. Each test sets up a computer of its own and, where needed, changes options
 * or network connections on it before the calls. Where a call fails, the tables also pin down what
 * is left in the output: the input itself, or nothing.
 */
#include "system/paths/unc_names.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "system/codes.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

TEST(UncNames, drivesAreNamedByTheirAdministrativeShare) {
    TestComputer computer;
    // An empty host or asNode means that none is given. "\\otherhost" keeps its name although a
    // node name is set, since only this computer's shares are renamed; "ab$" fails but still
    // returns the path.
    struct {
        const char16_t *path, *host, *asNode, *name;
        Rc rc;
    } const cases[] = {
        {u"C:\\", u"", u"", u"\\\\pc1\\c$", {}},
        {u"C:\\Dir", u"", u"", u"\\\\pc1\\c$\\Dir", {}},
        {u"c:\\dir", u"fe80::1%4", u"", u"\\\\fe80--1s4.ipv6-literal.net\\c$\\dir", {}},
        {u"C:\\dir", u"", u"NODEB", u"\\\\nodeb\\c$\\dir", {}},
        {u"\\\\pc1\\c$\\Dir", u"", u"", u"\\\\pc1\\c$\\Dir", {}},
        {u"\\\\PC1\\c$\\Dir", u"", u"NODEB", u"\\\\nodeb\\c$\\Dir", {}},
        {u"\\\\otherhost\\c$\\dir", u"", u"NODEB", u"\\\\otherhost\\c$\\dir", {}},
        {u"\\\\pc1\\share\\dir", u"", u"NODEB", u"\\\\pc1\\share\\dir", {}},
        {u"\\\\pc1\\share\\a$b", u"", u"NODEB", u"\\\\pc1\\share\\a$b", {}},
        {u"\\\\pc1\\ab$\\dir", u"", u"NODEB", u"\\\\pc1\\ab$\\dir", rc::invalidParameter},
        {u"", u"", u"", u"", rc::invalidParameter},
    };
    for (const auto& c : cases) {
        // Set for each row, also to empty, or the node name of the row before would stay.
        computer.setOptions([&](clientOptions& options) { options.asNodeName = c.asNode; });
        std::u16string name;
        EXPECT_EQ(psGetUncName(c.path, name, AsNode::use, c.host), c.rc) << toUtf8(c.path);
        EXPECT_EQ(toUtf8(name), toUtf8(c.name)) << toUtf8(c.path) << " for " << toUtf8(c.asNode);
    }
}

TEST(UncNames, onlyAdministrativeSharesAreDrives) {
    TestComputer computer;
    // A "$" must be in the share and follow a drive letter: "a$b" in the path, "hidden$" and a
    // bare "$" come back unchanged. "\\a$" has the sign but no share.
    struct {
        const char16_t *name, *path;
        bool hasPath, sameComputer;
        Rc rc;
    } const cases[] = {
        {u"\\\\pc1\\d$\\X", u"D:\\X", true, true, {}},
        {u"\\\\other\\d$", u"D:", false, false, {}},
        {u"\\\\pc1\\share", u"\\\\pc1\\share", false, true, {}},
        {u"\\\\pc1\\share\\a$b", u"\\\\pc1\\share\\a$b", false, true, {}},
        {u"\\\\pc1\\hidden$\\x", u"\\\\pc1\\hidden$\\x", false, true, {}},
        {u"\\\\pc1\\$", u"\\\\pc1\\$", false, true, {}},
        {u"C:\\x", u"C:\\x", true, true, {}},
        {u"x", u"x", false, true, rc::refused},
        {u"\\\\a$", u"\\\\a$", false, true, rc::unknownVolume},
    };
    for (const auto& c : cases) {
        LocalName local;
        EXPECT_EQ(psGetNonUncName(c.name, local), c.rc) << toUtf8(c.name);
        EXPECT_EQ(toUtf8(local.path), toUtf8(c.path));
        EXPECT_EQ(local.sameComputer, c.sameComputer) << toUtf8(c.name);
        // hasPath is compared for drives alone; for share names it stays false whatever follows
        // the share.
        if (c.rc.ok() && c.path[1] == u':') {
            EXPECT_EQ(local.hasPath, c.hasPath) << toUtf8(c.name);
        }
    }

    std::u16string name;
    EXPECT_TRUE(psGetLocalUncName(u"\\\\clustername\\E$\\Data", name).ok());
    EXPECT_EQ(name, u"\\\\pc1\\e$\\Data");
    // Own host already, or no administrative share: both come back with their spelling.
    for (const std::u16string_view same : {u"\\\\pc1\\e$\\data", u"\\\\other\\share\\a$"}) {
        EXPECT_TRUE(psGetLocalUncName(same, name).ok());
        EXPECT_EQ(name, same);
    }
    EXPECT_TRUE(psConvertUNCToLocalPathName(u"\\\\host\\c$\\dir", name).ok());
    EXPECT_EQ(name, u"c:\\dir");
    EXPECT_EQ(psConvertUNCToLocalPathName(u"\\\\host\\share\\a$b", name), rc::refused);
}

TEST(UncNames, fileSpacesOfTypedDrives) {
    TestComputer computer;
    computer.network.connected = {{u"Z:", u"\\\\Server\\Share\\", true}};
    struct {
        const char16_t *typed, *name;
        Rc rc;
    } const cases[] = {
        {u"C:", u"\\\\pc1\\c$", {}},
        {u"c:\\", u"\\\\pc1\\c$", {}},
        {u"C:\\Data", u"\\\\pc1\\c$\\Data", {}},
        {u"C:\\Data\\", u"\\\\pc1\\c$\\Data", {}},
        {u"\\\\host\\share\\", u"\\\\host\\share", {}},
        {u"q:", u"Q:", {}},  // no such drive
        {u"C:data", u"", rc::optionInvalid},
        {u"\\\\host\\share", u"\\\\host\\share", {}},
        {u"\\\\host", u"", rc::optionInvalid},
        {u"data", u"", rc::optionInvalid},
    };
    // The rows that fail return before the name is written, so it stays empty.
    for (const auto& c : cases) {
        std::u16string name;
        EXPECT_EQ(psGetFsNameForDrive(c.typed, name), c.rc) << toUtf8(c.typed);
        EXPECT_EQ(toUtf8(name), toUtf8(c.name)) << toUtf8(c.typed);
    }
    // Typed and stored letters differ in case; the result is lower-cased and has lost its trailing
    // backslash.
    EXPECT_EQ(universalNameOf(u"z:"), u"\\\\server\\share");
    // So the name above came from the remembered connections.
    EXPECT_EQ(GetUniversalName(u"z:", ResourceScope::connected), std::nullopt);
}

TEST(UncNames, wholeFixedVolumes) {
    TestComputer computer;
    EXPECT_TRUE(psIsValidLVPath(fmNewFileSpec(u"C:", u"", u"")).ok());
    EXPECT_TRUE(psIsValidLVPath(fmNewFileSpec(u"\\\\pc1\\c$", u"", u"")).ok());
    // The host decides here, before the type of any drive is asked.
    EXPECT_EQ(psIsValidLVPath(fmNewFileSpec(u"\\\\other\\c$", u"", u"")), rc::notLocalVolume);
    EXPECT_EQ(psIsValidLVPath(fmNewFileSpec(u"C:", u"\\dir", u"")), rc::invalidFileSystem);
    // Here the drive type decides, whereas the line before fails already at its second name.
    EXPECT_EQ(psIsValidLVPath(fmNewFileSpec(u"Q:", u"", u"")), rc::invalidFileSystem);
}

}  // namespace
}  // namespace zar
