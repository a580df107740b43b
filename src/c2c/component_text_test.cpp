/*
 * Checks that a component comes back from its text and that a text without one of its needed words
 * is refused.
 */
#include "c2c/component_text.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(ComponentText, readsBackAndRefusesOthers) {
    ObjEnumRequest request;
    request.fsName = u"PC1\\Shop\\stock";
    request.fsID = 7;
    // The group needs more than 32 bits, and one pattern holds a line break before "without",
    // which must not start a part of its own. The second pattern leaves `recursive` at its
    // default.
    request.components.push_back(
        {.writerName = u"Shop",
         .componentName = u"stock",
         .groupId = 1ULL << 40,
         .parentGroupId = 5,
         .serverGroupId = 6,
         .serverGroupDate = dsDate(2026, 12, 24, 18, 5, 9),
         .excludeList = {{u"C:\\shop", u"pid\nwithout C:", false}, {u"C:\\shop\\tmp"}}});
    const std::string text = componentText(request);
    const std::optional<ObjEnumRequest> back = readComponent(text);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->fsName, request.fsName);
    const objEnum& files = back->components.front();
    EXPECT_EQ(files.groupId, 1ULL << 40);
    EXPECT_EQ(files.serverGroupDate, dsDate(2026, 12, 24, 18, 5, 9));
    ASSERT_EQ(files.excludeList.size(), 2u);
    EXPECT_EQ(files.excludeList[0].filespec, u"pid\nwithout C:");
    EXPECT_FALSE(files.excludeList[0].recursive);
    EXPECT_TRUE(files.excludeList[1].recursive);

    // The first place of the word is renamed, so its value is no longer found: "space" then fails
    // as empty, "number" and "taken" as no numbers.
    for (const std::string_view word : {"group", "number", "space", "taken"}) {
        std::string damaged = text;
        damaged.replace(damaged.find(word), word.size(), "other");
        EXPECT_FALSE(readComponent(damaged)) << word;
    }
    EXPECT_FALSE(readComponent(""));
}

}  // namespace
}  // namespace zar
