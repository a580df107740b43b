/*
 * Tries typed words against single objects in two tables. The first builds selections directly and
 * checks which part an object is and what remains of its path by default; the second goes through
 * a request and checks the finished destination name for each way of preserving paths. Both also
 * check whether two objects could end up at one place.
 */
#include "restore/choosing/selection.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/text/text.h"
#include "restore/choosing/destination_names.h"

namespace zar {
namespace {

using Contents = Selection::Contents;
using Part = Selection::Part;

// Splits at the last delimiter, which stays with the last name: "\t\d" becomes "\t" and "\d". A
// text without a delimiter gives a spec without names, which stands for the whole file space.
fileSpec_t named(std::u16string_view path) {
    fileSpec_t spec;
    // Set so that "\d" does not mean "\D", as one of the cases expects.
    spec.space.edit().bIsFSCaseSensitive = true;
    const std::size_t last = path.rfind(u'\\');
    if (last == path.npos) return spec;
    spec.hl = path.substr(0, last);
    spec.ll = path.substr(last);
    return spec;
}

TEST(Selection, meansWhatWasTyped) {
    constexpr Part none = Part::none, above = Part::above, itself = Part::itself, inside = Part::inside;
    const struct {
        const char16_t* typed;
        Contents contents;
        bool inSubfolders;
        const char16_t *hl, *ll;
        Part part;
        const char16_t* kept;  // null: it lies above
    } cases[] = {
        {u"\\d", Contents::all, false, u"", u"\\d", itself, u""},
        {u"\\d", Contents::all, false, u"\\d\\x", u"\\f", inside, u"\\d\\x"},
        {u"\\d", Contents::all, false, u"\\dx", u"\\f", none, u"\\dx"},
        {u"\\d", Contents::all, false, u"\\D", u"\\f", none, u"\\D"},
        {u"\\d", Contents::files, false, u"\\d", u"\\f", inside, u"\\d"},
        {u"\\d", Contents::files, false, u"\\d\\x", u"\\f", none, u"\\d\\x"},
        {u"\\d", Contents::none, false, u"\\d", u"\\f", none, u"\\d"},
        {u"\\t\\d", Contents::all, false, u"", u"\\t", above, nullptr},
        {u"\\t\\d", Contents::all, false, u"\\t", u"\\d", itself, u""},
        {u"\\t\\d", Contents::all, false, u"\\t\\d", u"\\f", inside, u"\\d"},
        {u"\\t\\*", Contents::all, false, u"\\t", u"\\d", itself, u""},
        {u"\\t\\*", Contents::all, false, u"\\t\\d", u"\\f", inside, u"\\d"},
        {u"\\t\\*", Contents::none, false, u"\\t\\d", u"\\f", none, u"\\d"},
        {u"\\t\\*\\c", Contents::all, false, u"", u"\\t", above, nullptr},
        {u"\\t\\*\\c", Contents::all, false, u"\\t", u"\\anna", above, u""},
        {u"\\t\\*\\c", Contents::all, false, u"\\t\\anna", u"\\c", itself, u"\\anna"},
        {u"\\t\\*\\c", Contents::all, false, u"\\t\\anna\\c", u"\\f", inside, u"\\anna\\c"},
        {u"\\t\\*\\c", Contents::all, false, u"\\t\\anna\\x", u"\\c", none, u"\\anna\\x"},
        {u"\\t\\*.j", Contents::all, true, u"\\t\\anna", u"\\1.j", itself, u"\\anna"},
        {u"\\t\\*.j", Contents::all, true, u"\\t", u"\\anna", above, u""},
        {u"\\t\\*.j", Contents::all, true, u"\\t\\a\\b.j\\c", u"\\f", inside, u"\\a\\b.j\\c"},
        {u"\\t\\x", Contents::none, true, u"\\t\\x\\a", u"\\x", itself, u"\\x\\a"},
        {u"\\t\\x", Contents::none, true, u"\\t\\x\\a", u"\\y", none, u"\\x\\a"},
        {u"\\f?", Contents::none, false, u"", u"\\f\U0001F600", itself, u""},
        {u"\\f??", Contents::none, false, u"", u"\\f\U0001F600", none, u""},
        {u"\\f[1]", Contents::none, false, u"", u"\\f1", none, u""},
        {u"", Contents::all, false, u"\\a", u"\\f", inside, u"\\a"},
    };
    for (const auto& c : cases) {
        // No way of preserving is given, so the path is kept from the first pattern on, or from
        // the last name.
        const Selection selection(
            {.named = named(c.typed), .contents = c.contents, .inSubfolders = c.inSubfolders});
        const std::string what = toUtf8(std::u16string(c.typed) + u' ' + c.hl + c.ll);
        EXPECT_EQ(selection.partOf(c.hl, c.ll), c.part) << what;
        // An absent result must differ from an empty one: the first lies above, the second goes
        // right into the destination. The word without a backslash cannot be mistaken for a path
        // of the table.
        EXPECT_EQ(selection.kept(c.hl).value_or(u"none"), c.kept ? c.kept : u"none") << what;
        // By default the cut comes at the first pattern or before it, so the names that tell two
        // objects apart stay in the path.
        EXPECT_FALSE(selection.placesMayMeet()) << what;
    }
}

TEST(Selection, keepsPathsAsPreservePathSays) {
    // For "\a\b" with subfolders, an object in "\a\b\x" keeps nothing, "\b\x", "\a\b\x" or "\x",
    // depending on the preserve value. Without subfolders only complete keeps a path; subtree then
    // puts the object directly below "\out".
    const struct {
        const char16_t* source;
        bool subdir;
        PreservePath preserve;
        const char16_t *hl, *ll;
        const char16_t* expected;  // below \out
        // The last case may meet without subfolders, as its source becomes "\a\*\*": files of one
        // name from different folders all land in "\out".
        bool mayMeet;
    } cases[] = {
        {u"\\a\\b", true, PreservePath::none, u"\\a\\b\\x", u"\\f", u"\\out\\f", true},
        {u"\\a\\b", true, PreservePath::subtree, u"\\a\\b\\x", u"\\f", u"\\out\\b\\x\\f", false},
        {u"\\a\\b", true, PreservePath::complete, u"\\a\\b\\x", u"\\f", u"\\out\\a\\b\\x\\f", false},
        {u"\\a\\b", true, PreservePath::noBase, u"\\a\\b\\x", u"\\f", u"\\out\\x\\f", false},
        {u"\\a\\b", true, PreservePath::noBase, u"\\a\\b", u"\\f", u"\\out\\f", false},
        {u"\\a\\b", true, PreservePath::subtree, u"\\a", u"\\b", u"\\out\\b", false},
        {u"", true, PreservePath::subtree, u"\\x", u"\\f", u"\\out\\x\\f", false},
        {u"\\a\\b", false, PreservePath::subtree, u"\\a\\b", u"\\f", u"\\out\\f", false},
        {u"\\a\\b", false, PreservePath::complete, u"\\a\\b", u"\\f", u"\\out\\a\\b\\f", false},
        {u"\\a\\*", false, PreservePath::subtree, u"\\a\\b", u"\\f", u"\\out\\f", true},
    };
    for (const auto& c : cases) {
        restoreSpec spec;
        // The appended "\*" makes the source a folder whose contents are wanted. For an empty
        // source it leaves an empty hl and "\*" as ll.
        spec.srcFileSpec = named(std::u16string(c.source) + u"\\*");
        spec.destFileSpec.emplace().hl = u"\\out";
        spec.subdir = c.subdir;
        spec.preservePath = c.preserve;
        // Comes after subdir and preservePath are set, because the selection is computed from them
        // once and then kept.
        settleSelection(spec);
        RestoredName name;
        EXPECT_EQ(rpBuildOneFile(spec, c.hl, c.ll, name), Rc());
        EXPECT_EQ(name.hl + name.ll, c.expected);
        EXPECT_EQ(spec.selection->placesMayMeet(), c.mayMeet) << toUtf8(c.expected);
    }
}

}  // namespace
}  // namespace zar
