/*
 * Checks that lines are replaced only by a user who is alone and has seen all of them. Three users
 * of one file take turns, and each failed replace() also ends that user's hold on it.
 */
#include "platform/files/shared_lines.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(SharedLines, areReplacedByWhoIsAlone) {
    const TestMachine machine;
    const std::string path = machine.linuxPath("book");
    std::string lines;
    SharedLines one, other, late;
    ASSERT_TRUE(one.open(path, lines));
    ASSERT_TRUE(other.open(path, lines));
    EXPECT_TRUE(one.add("a\n"));
    EXPECT_TRUE(other.add("b\n"));
    EXPECT_FALSE(one.replace("short\n"));  // the other one would add to nothing
    EXPECT_TRUE(other.add("c\n"));
    // It is alone by now, but has counted its own 4 bytes, "b\n" and "c\n", while the file has 6.
    EXPECT_FALSE(other.replace("short\n"));  // it has not seen all

    ASSERT_TRUE(late.open(path, lines));
    EXPECT_EQ(lines, "a\nb\nc\n");
    EXPECT_TRUE(late.replace("short\n"));
    ASSERT_TRUE(late.open(path, lines));
    EXPECT_EQ(lines, "short\n");
}

}  // namespace
}  // namespace zar
