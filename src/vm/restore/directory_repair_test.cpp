/*
 * Runs hasOutdatedDirectory over a table of protection bits and guest kinds: the answer is true
 * only with bit 0x80 set and a kind other than 4.
 */
#include "vm/restore/directory_repair.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

TEST(DomainControllers, startOnlyWhereTheyNoticeWhereTheyComeFrom) {
    constexpr std::uint64_t database = 0x02, directory = 0x80;
    struct {
        std::uint64_t protection;
        std::uint8_t guest;
        bool isOutdated;
    } const cases[] = {{0, 0, false},
                       {database, 2, false},
                       {directory, 1, true},
                       {directory, 3, true},
                       {directory, 4, false},  // from 2012 on
                       {directory, 0, true},   // nobody knows
                       {directory | database, 2, true}};
    // EXPECT_EQ lets the loop go on after a mismatch, so the two streamed numbers tell which row
    // failed.
    for (const auto& c : cases)
        EXPECT_EQ(hasOutdatedDirectory({.domainControllerGuest = c.guest, .appProtection = c.protection}),
                  c.isOutdated)
            << c.protection << ' ' << int(c.guest);
}

}  // namespace
}  // namespace zar
