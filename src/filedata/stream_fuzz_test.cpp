// Damaged streams: a return code, little memory, and nothing outside the target.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <random>

#include "base/trace/trace_flags.h"
#include "filedata/blocks/sdb_vector.h"
#include "filedata/fio.h"
#include "filedata/test_objects.h"
#include "filedata/test_trees.h"

namespace zar {
namespace {

using Random = std::mt19937;

// An index from 0 to limit - 1. `limit` must be at least 1, since 0 - 1 would wrap.
std::size_t below(Random& random, std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random);
}

void damage(Stream& stream, Random& random) {
    // 0x80 is also the byte by which StreamWriter knows a data header, so this choice can send it
    // down that path.
    constexpr std::uint8_t telling[] = {0, 1, 2, 3, 5, 0x7F, 0x80, 0xFF};
    // One to four changes, each made to the result of the one before. Neither cutting nor erasing
    // empties the stream, so there is a position to pick in each round.
    for (std::size_t count = 1 + below(random, 4); count > 0; --count) {
        const std::size_t at = below(random, stream.size());
        switch (below(random, 5)) {
            case 0:
                stream[at] = telling[below(random, std::size(telling))];
                break;
            case 1:
                // One flipped bit is sure to change the byte, while the case above may write the
                // value that was there.
                stream[at] ^= static_cast<std::uint8_t>(1 << below(random, 8));
                break;
            case 2:
                stream.resize(at + 1);
                break;
            case 3:
                // Takes out up to nine bytes but never the last one: with 10 bytes and `at` 7 the
                // end is 8 or 9, and with `at` 9 nothing is erased.
                stream.erase(stream.begin() + static_cast<std::ptrdiff_t>(at),
                             stream.begin() + static_cast<std::ptrdiff_t>(
                                                  std::min(at + 1 + below(random, 9), stream.size() - 1)));
                break;
            default:  // any kind of block where another one was
                stream[1] = static_cast<std::uint8_t>(sdbVector[below(random, std::size(sdbVector))].type);
        }
    }
}

TEST_F(StreamTest, damagedStreamsDoNoHarm) {
    // Hard and symbolic links lead to the same file outside the target, so a restore that writes
    // through a link shows up in the comparison at the end.
    run("mkdir target outside && printf 'some data' > outside/file && ln outside/file outside/second &&"
        "ln -s ../outside/file outside/link && mkdir outside/directory");
    attribute("outside/file", "user.one", "1");
    attribute("outside/file", "user.two", "22");
    attribute("outside/directory", "user.three", "333");

    struct Sample {
        attrib_t attrib;
        Stream stream;
    };
    std::vector<Sample> samples;
    for (const char* object : {"outside/file", "outside/link", "outside/directory"}) {
        fileSpec_t spec = specOf(name(object));
        if (object == std::string_view("outside/file"))
            spec.extras.edit().hardLinkNames = {name(object), u"\\outside\\second"};
        attrib_t attrib = attribOf(name(object));
        // Stored before `attrib` is changed below, so each object gives two samples, one as it was
        // read and one with a sparse block in front: six in all.
        samples.push_back({attrib, streamOf(spec, attrib)});
        attrib.flags |= attribFlag::sparseRanges;
        attrib.dep.dwFileAttributes |= FILE_ATTRIBUTE_REPARSE_POINT;
        Stream sparse = {5, 29, 0, 0, 0, 0, 0, 0, 0, 21, 3, 0, 0, 0, 1};
        for (const int byte : {2, 0, 0, 0, 0, 0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0})
            sparse.push_back(static_cast<std::uint8_t>(byte));
        const Stream& whole = samples.back().stream;
        // The sample's own version byte is dropped, because the block in front already brings one
        // and a part has a single one.
        sparse.insert(sparse.end(), whole.begin() + 1, whole.end());
        samples.push_back({attrib, sparse});
    }

    const auto before = describeTree(linux("outside"));
    rusage memory;
    getrusage(RUSAGE_SELF, &memory);
    // ru_maxrss is a peak that doesn't fall, so the difference at the end is the growth during the
    // rounds. It stays unused where a sanitizer switches that check off.
    [[maybe_unused]] const long usedBefore = memory.ru_maxrss;
    // A fixed seed repeats the same damage in each run, so a failure can be found again.
    Random random(20);
    testing::internal::CaptureStdout();
    for (int round = 0; round < 2000; ++round) {
        const Sample& sample = samples[below(random, samples.size())];
        Stream stream = sample.stream;
        damage(stream, random);
        RestoreRun restore(name("target"));
        // Any return code is a good answer to a damaged stream, so it is dropped; what must hold
        // is checked after the loop.
        static_cast<void>(writeStream(name("target") + u"\\object", sample.attrib, stream,
                                      1 + below(random, 200), &restore));
        // Removed only in every third round, so the others leave their object for the next restore
        // to meet.
        if (round % 3 == 0) fs::remove_all(linux("target/object"));
    }
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(describeTree(linux("outside")), before);
    for (const auto& entry : fs::directory_iterator(linux("target")))
        EXPECT_EQ(entry.path().filename(), "object");
    getrusage(RUSAGE_SELF, &memory);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // Linux counts ru_maxrss in KiB, so the limit is 64 MiB. Sanitizers need much memory of their
    // own, which would spoil the number.
    EXPECT_LT(memory.ru_maxrss - usedBefore, 64 * 1024);
#endif
}

}  // namespace
}  // namespace zar
