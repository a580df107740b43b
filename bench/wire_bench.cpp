// Verbs per second on the paths that every object takes: the server's answer to
// a query written and read, the insert of an object written, a data verb read.
#include <benchmark/benchmark.h>

#include <vector>

#include "wire/backup_verbs.h"
#include "wire/data_verbs.h"
#include "wire/query_verbs.h"
#include "wire/verb_reader.h"
#include "wire/verb_writer.h"

namespace {

using namespace zar;

// Writes and reads single verbs in a buffer in memory, with no connection and no disk. The answer
// to a query is built by one function for both directions, so writing and reading are measured on
// the same verb. These rules serve for both as well, since text must be read back by the rules it
// was written with. Buffers are allocated before the loops and used again, which keeps their cost
// out of the figures.
const TextRules rules = TextRules().with(Unicode::yes);
const std::u16string directory = u"\\home\\someone\\projects\\engine\\";
const std::u16string file = u"description.txt";
const std::vector<std::uint8_t> attributes(191, 7);

verb::BackQryRespEnhanced3 answer() {
    verb::BackQryRespEnhanced3 object;
    object.fsID = 3;
    object.objType = ObjType::file;
    object.hl = directory;
    object.ll = file;
    object.versId = 123456;
    object.objState = ObjState::active;
    object.objInfo = attributes;
    return object;
}

void writeAnswer(benchmark::State& state) {
    std::vector<std::uint8_t> buffer(1 << 20);
    const auto object = answer();
    // Each iteration writes over the verb of the one before, from the start of the buffer.
    for (auto _ : state)
        if (writeVerb(object, buffer, rules).failed()) state.SkipWithError("not written");
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(writeAnswer);

void readAnswer(benchmark::State& state) {
    std::vector<std::uint8_t> buffer(1 << 20);
    // Written once; the loop then reads the same bytes again and again.
    if (writeVerb(answer(), buffer, rules).failed()) state.SkipWithError("not written");
    // Kept outside the loop, so the strings can use their memory again.
    std::u16string hl, ll;
    for (auto _ : state) {
        // May be empty, so it is tested first in the condition below; the texts are read only
        // after the verb itself was.
        const auto view = VerbView::of(buffer);
        verb::BackQryRespEnhanced3 object;
        if (!view || readVerb(*view, object).failed() || object.hl.read(hl, rules).failed() ||
            object.ll.read(ll, rules).failed())
            state.SkipWithError("not read");
        benchmark::DoNotOptimize(object);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(readAnswer);

void writeInsert(benchmark::State& state) {
    std::vector<std::uint8_t> buffer(1 << 20);
    verb::BackInsNormEnhanced insert;
    insert.nodeName = u"NODE";
    insert.platform = u"LINUX";
    insert.domainName = insert.mgmtClassName = insert.copyGroupName = u"STANDARD";
    insert.fsName = u"\\\\node\\c$";
    insert.hl = directory;
    insert.ll = file;
    insert.objInfo = attributes;
    for (auto _ : state)
        if (writeVerb(insert, buffer, rules).failed()) state.SkipWithError("not written");
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(writeInsert);

void readData(benchmark::State& state) {
    std::vector<std::uint8_t> buffer(1 << 20);
    verb::ExtData data;
    // The rest of the buffer is the data, so the verb fills it to the last of its 1,048,576 bytes.
    data.data = ByteView(buffer).subspan(data.fixedPart);  // read into place: nothing is copied
    for (auto _ : state) {
        // Stands inside the loop, so the figure covers writing the verb as well as reading it.
        if (writeVerb(data, buffer).failed()) state.SkipWithError("not written");
        verb::ExtData received;
        if (readVerb(*VerbView::of(buffer), received).failed()) state.SkipWithError("not read");
        // Keeps the compiler from dropping a read whose result nobody uses.
        benchmark::DoNotOptimize(received);
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(readData);

}  // namespace
