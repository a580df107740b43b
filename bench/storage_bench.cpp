// The storage server against what it stands on: SQLite alone for many small
// objects, a copy with sync for large ones. Each counter "..._per_s" or "MB/s"
// has its partner in the benchmark beside it.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "session/test_server.h"
#include "storage/catalogue/catalogue.h"
#include "storage/test_client.h"
#include "storage/test_server.h"

namespace zar {
namespace {

// Times many small inserts, one large object and a query over a million rows through a client
// session with a test server. The fixture Pair opens the session and adds one file space, whose
// number the inserts and the query then carry. Inserts stand between begin() and end(), and a
// result of end() other than 0 marks the run as failed. Some benchmarks also open the catalogue
// directly with SQLite, to measure it, to write the same number of rows without the server, or to
// fill it before a query. With 4096 objects to a transaction, 100,000 take 25 of them, the last
// with 1696.
constexpr int objects = 100'000, perTransaction = 4096;

struct Pair {
    // Built in this order and destroyed in reverse: the client goes before the server it talks to,
    // and both before the process.
    TestProcess process;
    TestStorageServer server;
    StorageTestClient client;
    // Stays 0 when the session cannot be opened.
    std::uint32_t fs = 0;

    Pair() {
        if (client.open(server.commInfo()).ok()) fs = client.addFileSpace(u"\\\\pc\\c$");
    }
    // Gives the Linux path of what SQLite opens below as C:\storage\..., for calls of the standard
    // library that know no drive letters.
    std::string file(std::string_view name) const {
        return process.machine.linuxPath("storage/" + std::string(name));
    }
};

// Fifty objects share a directory: numbers 0 to 49 go to ...\0\, and 99,999 goes to ...\1999\, so
// there are 2000 directories.
std::u16string directoryOf(int number) {
    return formatText(u"\\home\\somebody\\documents\\%d\\", number / 50);
}
std::u16string nameOf(int number) {
    return formatText(u"letter %d.txt", number);
}

void insertSmallObjects(benchmark::State& state) {
    Pair pair;
    const std::string content(200, 'x');
    for (auto _ : state) {
        // Only the inner loop advances the number; this one opens a new transaction until all
        // objects are sent.
        for (int number = 0; number < objects;) {
            (void)pair.client.begin();
            for (int i = 0; i < perTransaction && number < objects; ++i, ++number)
                (void)pair.client.insert(pair.fs, directoryOf(number), nameOf(number), content);
            if (pair.client.end() != 0) state.SkipWithError("aborted");
        }
    }
    // Not multiplied by the iterations, since the registration fixes them at one.
    state.SetItemsProcessed(objects);
    SqlDatabase sql;
    Rc rc = sql.open(u"C:\\storage\\catalogue.db");
    // New rows may still be in the write-ahead log. The checkpoint moves them into the database
    // file, without which file_size below would miss them.
    rc = sql.run("PRAGMA wal_checkpoint(TRUNCATE)");
    // These 65 bytes are taken off the average: a file of 20,000,000 bytes would give 200 - 65 =
    // 135 for each object.
    const double names = 2 * 8 + 19 + 30;  // with the markers of Unicode; attributes
    state.counters["bytes_each"] =
        static_cast<double>(std::filesystem::file_size(pair.file("catalogue.db"))) / objects - names;
}
BENCHMARK(insertSmallObjects)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void sqliteAlone(benchmark::State& state) {
    // The server is not asked here, but its catalogue holds the table that the insert below needs.
    Pair pair;
    SqlDatabase sql;
    Rc rc = sql.open(u"C:\\storage\\catalogue.db");
    // FULL makes a commit wait until the log is synced. A negative cache size counts KiB, so this
    // is 8 MiB.
    rc = sql.execute("PRAGMA synchronous = FULL; PRAGMA cache_size = -8192");
    // C++ has no arrays of length zero, so the empty value is one byte cut to none by first(0).
    const std::uint8_t info[30] = {}, nothing[1] = {};
    for (auto _ : state) {
        for (int number = 0; number < objects;) {
            // Without a transaction around them SQLite would commit, and sync, after each row.
            SqlTransaction transaction(sql);
            for (int i = 0; i < perTransaction && number < objects; ++i, ++number) {
                const std::string name = toUtf8(nameOf(number)) + "12345678";
                rc = sql.run(
                    "INSERT INTO versions VALUES(NULL, ?, ?, 1, 1, 1, 1, NULL, 1, ?, 200, 1, 0, ?, ?)",
                    number / 50, ByteView(reinterpret_cast<const std::uint8_t*>(name.data()), name.size()),
                    number * 212, ByteView(nothing).first(0), ByteView(info));
            }
            rc = transaction.commit();
        }
    }
    state.SetItemsProcessed(objects);
}
BENCHMARK(sqliteAlone)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

constexpr std::int64_t largeSize = std::int64_t{1} << 30;

void largeObject(benchmark::State& state) {
    Pair pair;
    const std::string piece(1'000'000, 'x');
    for (auto _ : state) {
        (void)pair.client.begin();
        (void)pair.client.insert(pair.fs, u"\\", u"large", "");
        // Takes 1074 pieces, 1,074,000,000 bytes in all, as the last one passes the limit of
        // 1,073,741,824.
        for (std::int64_t sent = 0; sent < largeSize; sent += 1'000'000) (void)pair.client.data(piece);
        if (pair.client.end() != 0) state.SkipWithError("aborted");
    }
    state.SetBytesProcessed(largeSize);
}
BENCHMARK(largeObject)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void copyWithSync(benchmark::State& state) {
    TestProcess process;
    const std::string from = process.machine.linuxPath("from"), to = process.machine.linuxPath("to");
    {
        // The block closes the stream, so the whole file is written out before the copy starts to
        // read it.
        std::ofstream out(from, std::ios::binary);
        const std::string piece(1 << 20, 'x');
        for (std::int64_t written = 0; written < largeSize; written += 1 << 20) out << piece;
    }
    for (auto _ : state) {
        std::vector<char> buffer(1 << 18);  // as cp has it
        const int in = open(from.c_str(), O_RDONLY), out = open(to.c_str(), O_WRONLY | O_CREAT, 0600);
        for (ssize_t size; (size = read(in, buffer.data(), buffer.size())) > 0;)
            if (write(out, buffer.data(), static_cast<std::size_t>(size)) != size)
                state.SkipWithError("disk");
        // Belongs to the measured time: without it the copy could end with its data only in the
        // page cache.
        fsync(out);
        close(in);
        close(out);
    }
    state.SetBytesProcessed(largeSize);
}
BENCHMARK(copyWithSync)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

void listMillion(benchmark::State& state) {
    Pair pair;
    SqlDatabase sql;
    Rc rc = sql.open(u"C:\\storage\\catalogue.db");
    // x'5c' is a single backslash, the root. The rows below carry its number, 1, as their second
    // value.
    rc = sql.run("INSERT INTO directories VALUES(1, ?, x'5c')", pair.fs);
    // Counts inside SQLite, in one statement and so one transaction. The condition looks at the
    // row before, so the last i is 1,000,000.
    rc = sql.execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000) INSERT INTO "
        "versions "
        "SELECT i, 1, CAST(printf('name %08d', i) AS BLOB), 1, 1, 1, 1, NULL, NULL, 0, 0, 0, 0, x'', "
        "zeroblob(190) "
        "FROM n");
    // ru_maxrss is a peak in KiB and never falls, so MB_grown tells how far the query lifts it
    // above the peak reached before.
    const auto memory = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return static_cast<double>(usage.ru_maxrss) / 1024;
    };
    // Taken after the rows are in, so that filling the table is not counted as growth.
    const double before = memory();
    std::int64_t found = 0;
    for (auto _ : state) {
        verb::BackQryEnhanced3 question;
        question.fsID = pair.fs;
        question.objType = ObjType::filesAndDirs;
        question.hl.setWire(anyName);
        question.ll.setWire(anyName);
        question.objState = ObjState::active;
        (void)pair.client.begin();
        (void)send(pair.client.line, question);
        (void)pair.client.answers([&](const ReceivedVerb&) { ++found; });
    }
    // Counts the verbs that arrived, not the rows put in.
    state.SetItemsProcessed(found);
    state.counters["MB_grown"] = memory() - before;
}
BENCHMARK(listMillion)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace zar
