// A million records of the inventory cache's size, inserted and looked up in
// random order, against SQLite on the same disk. Neither syncs for each record.
// ZAR_BENCH_DIR names the directory (default: the current one), ZAR_BENCH_RECORDS
// the number of records.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "base/text/format.h"
#include "localdb/cache_object.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

namespace {

using namespace zar;

// Both stores get records of this one length, filled with the same byte, so they differ only in
// how they keep them.
constexpr std::uint16_t recordSize = 344;
// 33,554,432 bytes. SQLite gets the same amount, as 32,768 KiB.
constexpr std::size_t cacheSize = 32u << 20;

std::string place(const char* file) {
    const char* directory = std::getenv("ZAR_BENCH_DIR");
    return std::filesystem::absolute(directory ? directory : ".") / file;
}

// The environment is asked on each call, for the orders and again for the items processed. Text
// without leading digits becomes 0, and then the loops run over nothing.
std::uint32_t records() {
    const char* number = std::getenv("ZAR_BENCH_RECORDS");
    return number ? static_cast<std::uint32_t>(std::atol(number)) : 1'000'000;
}

// Number 1234567 gives user123, dir12345 and file01234567: a hundred files to a directory, a
// hundred directories to a user. The whole number stands in the file's name, so no two numbers
// share a path.
std::string path(std::uint32_t i) {
    return formatNarrow("\\home\\user%03u\\documents\\dir%05u\\file%08u.txt", i / 10'000, i / 100, i);
}

// Each number below records() comes once. The seed is fixed, so both stores see the same sequence:
// seed 1 for inserting, seed 2 for looking up.
std::vector<std::uint32_t> randomOrder(unsigned seed) {
    std::vector<std::uint32_t> order(records());
    for (std::uint32_t i = 0; i < order.size(); ++i) order[i] = i;
    std::shuffle(order.begin(), order.end(), std::mt19937(seed));
    return order;
}

// statm counts in pages, and its second number is the resident part. Pages are taken as 4096
// bytes, so 1000 pages give 4.096. If the file can't be read, the result is 0.
double megabytesInMemory() {
    std::ifstream status("/proc/self/statm");
    double all = 0, resident = 0;
    status >> all >> resident;
    return resident * 4096 / 1e6;
}

// With argument 0 the clock covers creating, inserting and closing; with 1 it covers only opening
// again and looking up.
void insertAndFind(benchmark::State& state, std::uint8_t id) {
    const std::u16string file = windowsPathOf(place("localdb_bench.db"));
    const std::vector<std::uint8_t> record(recordSize, 7);
    std::vector<std::uint8_t> found(recordSize);
    const bool find = state.range(0) != 0;
    // Both orders exist before the memory is first measured, so their 4 MB each for a million
    // records don't show up in the counter.
    const auto order = randomOrder(1), other = randomOrder(2);
    const double before = megabytesInMemory();
    for (auto _ : state) {
        // To look records up, the database must first be filled, and that isn't to be counted. The
        // clock goes on at the second open.
        if (find) state.PauseTiming();
        cacheObject db(recordSize, 1000, id);
        db.dbSetCacheSize(cacheSize);
        if (db.dbOpen(file, {.createNew = true}).failed()) return state.SkipWithError("not opened");
        for (const std::uint32_t i : order)
            if (db.dbUpdEntry(toUtf16(path(i)), record).failed()) return state.SkipWithError("not inserted");
        // The close is inside the time for inserting, as the COMMIT is for SQLite.
        if (db.dbClose().failed()) return state.SkipWithError("not closed");
        if (find) {
            state.ResumeTiming();
            if (db.dbOpen(file).failed()) return state.SkipWithError("not opened again");
            for (const std::uint32_t i : other)
                if (db.dbQueryEntry(toUtf16(path(i)), found).failed())
                    return state.SkipWithError("not found");
        }
        // Neither the measuring of memory nor the deleting belongs to the time.
        state.PauseTiming();
        state.counters["MB"] = megabytesInMemory() - before;
        if (db.dbDelete().failed()) return state.SkipWithError("not deleted");
        // The loop stops the clock itself when it ends, and for that it must be running.
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * records());
}

void cache(benchmark::State& state) {
    insertAndFind(state, dbid::inventoryCache);
}
void repository(benchmark::State& state) {
    insertAndFind(state, dbid::objects);
}

// Takes the same steps as insertAndFind, with the same paths, records and orders, so that the
// figures can be set side by side.
void sqlite(benchmark::State& state) {
    const std::string file = place("localdb_bench.sqlite");
    const std::vector<std::uint8_t> record(recordSize, 7);
    const bool find = state.range(0) != 0;
    const auto order = randomOrder(1), other = randomOrder(2);
    const double before = megabytesInMemory();
    for (auto _ : state) {
        if (find) state.PauseTiming();
        // A file left by a run that broke off would make CREATE TABLE fail. A missing file is no
        // error here.
        std::filesystem::remove(file);
        sqlite3* db = nullptr;
        sqlite3_stmt* statement = nullptr;
        // A negative cache_size is in KiB, a positive one in pages. BEGIN opens one transaction
        // for all inserts; without it each insert would be committed by itself. WITHOUT ROWID
        // keeps the record in the tree of the names, so a lookup goes down one tree and not two.
        const std::string setUp = formatNarrow(
            "PRAGMA synchronous=OFF; PRAGMA cache_size=-%u;"
            "CREATE TABLE t(name TEXT PRIMARY KEY, record BLOB) WITHOUT ROWID; BEGIN",
            static_cast<unsigned>(cacheSize >> 10));
        if (sqlite3_open(file.c_str(), &db) != SQLITE_OK ||
            sqlite3_exec(db, setUp.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK ||
            sqlite3_prepare_v2(db, "INSERT OR REPLACE INTO t VALUES(?,?)", -1, &statement, nullptr) !=
                SQLITE_OK)
            return state.SkipWithError("not opened");
        for (const std::uint32_t i : order) {
            const std::string name = path(i);
            // SQLITE_STATIC makes no copy, so name must live until the step is done.
            sqlite3_bind_text(statement, 1, name.data(), static_cast<int>(name.size()), SQLITE_STATIC);
            sqlite3_bind_blob(statement, 2, record.data(), recordSize, SQLITE_STATIC);
            if (sqlite3_step(statement) != SQLITE_DONE) return state.SkipWithError("not inserted");
            // A statement that was stepped takes no new values until it is reset.
            sqlite3_reset(statement);
        }
        sqlite3_finalize(statement);
        sqlite3_exec(db, "COMMIT", nullptr, nullptr, nullptr);
        if (find) {
            state.ResumeTiming();
            sqlite3_prepare_v2(db, "SELECT record FROM t WHERE name=?", -1, &statement, nullptr);
            for (const std::uint32_t i : other) {
                const std::string name = path(i);
                sqlite3_bind_text(statement, 1, name.data(), static_cast<int>(name.size()), SQLITE_STATIC);
                if (sqlite3_step(statement) != SQLITE_ROW) return state.SkipWithError("not found");
                benchmark::DoNotOptimize(sqlite3_column_blob(statement, 0));
                sqlite3_reset(statement);
            }
            // sqlite3_close refuses while a statement is still open, so each of the two is
            // finalized.
            sqlite3_finalize(statement);
        }
        state.PauseTiming();
        // Measured before the close, while SQLite still holds its page cache.
        state.counters["MB"] = megabytesInMemory() - before;
        sqlite3_close(db);
        std::filesystem::remove(file);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * records());
}

// One iteration, since each round builds a whole database; otherwise the library would repeat it
// until enough time had passed.
BENCHMARK(cache)->ArgName("find")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(repository)->ArgName("find")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(sqlite)->ArgName("find")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
