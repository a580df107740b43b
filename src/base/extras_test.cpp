/*
 * Checks that Extras keeps one value per type, creates it at first use and copies it deeply.
 */
#include "base/extras.h"

#include <gtest/gtest.h>

#include <string>

namespace zar {
namespace {

struct Description {
    std::string text = "none";
};
struct Count {
    int value = 0;
};

TEST(Extras, areFoundByTheirTypeAndCopiedWithTheirOwner) {
    Extras first;
    EXPECT_EQ(first.find<Description>(), nullptr);
    first.get<Description>().text = "accounts";
    first.get<Count>().value = 3;
    EXPECT_EQ(first.get<Description>().text, "accounts");

    // The copy has links of its own: changing its text must leave the first owner's alone.
    Extras second = first;
    second.get<Description>().text = "letters";
    EXPECT_EQ(second.find<Count>()->value, 3);
    EXPECT_EQ(first.find<Description>()->text, "accounts");

    first = Extras();
    EXPECT_EQ(first.find<Count>(), nullptr);
    // Records that carry no extras should pay for one pointer only.
    EXPECT_EQ(sizeof(Extras), sizeof(void*));
}

}  // namespace
}  // namespace zar
