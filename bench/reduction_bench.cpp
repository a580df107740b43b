// Throughput of the objects that a file's bytes pass: compression, ciphers, digests.
// ZAR_BENCH_FILE names the data to compress (default: text made of random words).
// To compare: compress -b 12, openssl speed -evp aes-256-cbc, openssl speed -evp sha1.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <vector>

#include "reduction/cipher.h"
#include "reduction/digest.h"
#include "reduction/lzw.h"

namespace {

using namespace zar;
using Bytes = std::vector<std::uint8_t>;

constexpr std::size_t bufferSize = 256 << 10;

// Made at the first call and then kept, so that all benchmarks work on the same bytes. The first
// call in each benchmark lies in or before its loop.
const Bytes& sample() {
    static const Bytes bytes = [] {
        if (const char* name = std::getenv("ZAR_BENCH_FILE")) {
            std::ifstream file(name, std::ios::binary);
            return Bytes(std::istreambuf_iterator<char>(file), {});
        }
        Bytes text;
        std::mt19937 source(2);
        while (text.size() < 8'000'000) {
            // The seed is the word's number: the same number from 1 to 3000 always spells the same
            // word. So the text repeats itself, as real text does, and there is something to
            // compress.
            std::minstd_rand word(1 + source() % 3000);
            // One to nine letters and a space, so the text ends at most nine bytes past 8,000,000.
            for (unsigned letters = 1 + word() % 9; letters > 0; --letters)
                text.push_back(static_cast<std::uint8_t>('a' + word() % 26));
            text.push_back(' ');
        }
        return text;
    }();
    return bytes;
}

void compress(benchmark::State& state) {
    cmCompressObj compressor;
    Bytes area(bufferSize);
    std::size_t size = 0;
    for (auto _ : state) {
        compressor.init();
        // input starts empty, so the first piece is handed over by the same branch as the later
        // ones.
        ByteView left = sample(), input;
        std::span<std::uint8_t> room = area;
        size = 0;
        for (CmStatus status{}; status != CmStatus::finished;) {
            status = compressor.process(input, room);
            if (status == CmStatus::needInput) {
                // process() moves input and room forward as it uses them. When left has run out,
                // the piece is empty, and that is the only sign of the end which the compressor
                // gets.
                input = left.first(std::min(left.size(), bufferSize));
                left = left.subspan(input.size());
            } else {
                // Reached when the output must be taken away or the stream is finished. The used
                // part is the area less what remains of room; then the area is free again. While
                // only input is wanted, room stays partly filled.
                size += area.size() - room.size();
                room = area;
            }
        }
    }
    state.counters["ratio"] = static_cast<double>(size) / static_cast<double>(sample().size());
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(sample().size()));
}

void expand(benchmark::State& state) {
    // Twice the sample, because LZW can make data longer that doesn't repeat. The loop below gives
    // the compressor no further room.
    Bytes stream(sample().size() * 2);
    cmCompressObj compressor;
    ByteView all = sample();
    std::span<std::uint8_t> end = stream;
    while (compressor.process(all, end) != CmStatus::finished) continue;
    // end is the part that wasn't written, so this cuts the stream to its true length.
    stream.resize(stream.size() - end.size());

    cmExpandObj expander;
    Bytes area(bufferSize);
    for (auto _ : state) {
        expander.init();
        ByteView input = stream;
        for (CmStatus status{}; status != CmStatus::finished;) {
            // Every call gets the whole area and overwrites what the last one wrote, since only
            // the speed matters.
            std::span<std::uint8_t> room = area;
            if (expander.process(input, room, status).failed()) return state.SkipWithError("damaged");
        }
    }
    // Counted in expanded bytes, not in those of the stream, so the rate can be compared with that
    // of compress.
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(sample().size()));
}

void encipher(benchmark::State& state, std::uint8_t type) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(type, rc);
    const Bytes in(bufferSize, 1);
    // Larger than the input by two blocks, as a call may write more bytes than it was given.
    Bytes out(bufferSize + 2 * largestCipherBlock);
    std::size_t written = 0;
    // Started once for all rounds, and no last piece is ever sent: the rate is that of a long
    // stream, without the cost of setting up the key, which startCipher measures.
    if (!crypto || crypto->encDataInit(CipherMode::encrypt, Secret("key")).failed())
        return state.SkipWithError("no cipher");
    for (auto _ : state)
        if (crypto->encData(Piece::more, in, out, written).failed()) return state.SkipWithError("failed");
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(in.size()));
}

// What an enciphered object costs before its first byte: with an object of its own, and with one
// that is started again.
void startCipher(benchmark::State& state, bool again) {
    Rc rc;
    std::unique_ptr<Crypto> crypto = new_Crypto(cipher::aes256, rc);
    for (auto _ : state) {
        // The old object is destroyed within the time too. Both variants call encDataInit, so the
        // difference between them is making and destroying the object.
        if (!again) crypto = new_Crypto(cipher::aes256, rc);
        if (crypto->encDataInit(CipherMode::encrypt, Secret("key")).failed())
            return state.SkipWithError("failed");
    }
}

void digest(benchmark::State& state, DigestType type) {
    Digest digest(type);
    const Bytes in(bufferSize, 1);
    // The longest of the three digests, 32 bytes; MD5 needs 16 and SHA-1 20.
    Sha256Value value;
    for (auto _ : state)
        if (digest.DigestInit().failed() || digest.DigestData(in).failed() ||
            digest.DigestFinal(value).failed())
            return state.SkipWithError("failed");
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(in.size()));
}

BENCHMARK(compress)->Unit(benchmark::kMillisecond);
BENCHMARK(expand)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(encipher, des56, cipher::des56);
BENCHMARK_CAPTURE(encipher, aes128, cipher::aes128);
BENCHMARK_CAPTURE(encipher, aes256, cipher::aes256);
BENCHMARK_CAPTURE(startCipher, newObject, false);
BENCHMARK_CAPTURE(startCipher, sameObject, true);
BENCHMARK_CAPTURE(digest, md5, DigestType::md5);
BENCHMARK_CAPTURE(digest, sha1, DigestType::sha1);
BENCHMARK_CAPTURE(digest, sha256, DigestType::sha256);

}  // namespace
