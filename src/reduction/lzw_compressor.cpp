#include <algorithm>

#include "base/trace/trace.h"
#include "reduction/lzw.h"
#include "reduction/lzw_format.h"

namespace zar {
namespace {

// Codes on their way out. They leave in groups, straight into the output; only what the
// last group of an output has no room for waits for the next one.
class CodeWriter {
public:
    void clear() { count_ = waiting_ = 0; }

    void begin(std::span<std::uint8_t> output) {
        output_ = output;
        drain();
    }
    std::span<std::uint8_t> output() const { return output_; }
    bool isFull() const { return waiting_ != 0; }

    // Where the next codes go, and how many of them there is room for.
    std::uint16_t* place() { return codes_.data() + count_; }
    std::size_t room(unsigned width) const { return 8 * (output_.size() / width + 1) - count_; }
    void taken(std::size_t codes) { count_ += codes; }

    void put(std::uint32_t code) { codes_[count_++] = static_cast<std::uint16_t>(code); }
    void putBytes(ByteView bytes) {
        std::copy(bytes.begin(), bytes.end(), wait_.begin() + static_cast<std::ptrdiff_t>(waiting_));
        waiting_ += bytes.size();
        drain();
    }

    void writeFullGroups(unsigned width) {
        std::size_t at = 0;
        for (; count_ - at >= 8; at += 8) writeGroup(at, width, width);
        std::copy(codes_.begin() + static_cast<std::ptrdiff_t>(at),
                  codes_.begin() + static_cast<std::ptrdiff_t>(count_), codes_.begin());
        count_ -= at;
    }
    // The last group too: filled up for a change of the width, cut at the end of the stream.
    enum class LastGroup { filled, cut };
    void writeAll(unsigned width, LastGroup last) {
        writeFullGroups(width);
        if (count_ == 0) return;
        std::fill_n(place(), 8 - count_, std::uint16_t{0});
        writeGroup(0, width, last == LastGroup::filled ? width : (count_ * width + 7) / 8);
        count_ = 0;
    }

private:
    void writeGroup(std::size_t at, unsigned width, std::size_t size) {
        std::uint64_t halves[2] = {0, 0};
        for (unsigned i = 0; i < 4; ++i) {
            halves[0] |= std::uint64_t{codes_[at + i]} << (i * width);
            halves[1] |= std::uint64_t{codes_[at + i + 4]} << (i * width);
        }
        std::uint8_t group[16];
        storeLittle(group, halves[0] | halves[1] << (4 * width));
        storeLittle(group + 8, halves[1] >> (64 - 4 * width));
        if (waiting_ == 0 && output_.size() >= sizeof group) {
            std::copy_n(group, sizeof group, output_.begin());  // the next group covers the rest
            output_ = output_.subspan(size);
        } else {
            putBytes({group, size});
        }
    }
    void drain() {
        const std::size_t size = std::min(output_.size(), waiting_);
        std::copy_n(wait_.begin(), size, output_.begin());
        output_ = output_.subspan(size);
        std::copy(wait_.begin() + static_cast<std::ptrdiff_t>(size),
                  wait_.begin() + static_cast<std::ptrdiff_t>(waiting_), wait_.begin());
        waiting_ -= size;
    }

    std::span<std::uint8_t> output_;
    std::array<std::uint16_t, codeLimit / 2 + 16> codes_;  // as many as there are of one width
    std::size_t count_ = 0;
    std::array<std::uint8_t, 64> wait_;  // the header, a group, a clear code, the last group
    std::size_t waiting_ = 0;
};

// Finds the code of a string by its prefix's code and its last byte. Two strings have room
// at a place; a third one replaces the second, so that a string is now and then forgotten and
// later gets another code. That costs a hundredth of the size, and saves every search.
class StringTable {
public:
    void clear() { places_.fill({none, none}); }

    // An entry: prefix code (12 bits), last byte (8), own code (12).
    static std::uint32_t key(std::uint32_t prefix, std::uint32_t byte) { return prefix << 20 | byte << 12; }

    using Place = std::array<std::uint32_t, 2>;
    Place& place(std::uint32_t prefix, std::uint32_t byte) {
        return places_[prefix ^ byte * 0xB2D % codeLimit];
    }
    // Any number from codeLimit on stands for an unknown string.
    static std::uint32_t find(const Place& place, std::uint32_t key) {
        return std::min(place[0] ^ key, place[1] ^ key);
    }
    static void add(Place& place, std::uint32_t key, std::uint32_t code) {
        place[place[0] != none] = key | code;
    }

private:
    static constexpr std::uint32_t none = clearCode << 20;  // no string begins with that code
    std::array<Place, codeLimit> places_;
};

}  // namespace

struct cmCompressObj::State {
    void begin(unsigned maxBits) {
        width = CodeWidth(maxBits);
        writer.clear();
        phase = start;
        askedForInput = false;
        clearStrings();
    }
    void clearStrings() {
        table.clear();
        nextCode = firstString;
    }

    void addStrings(ByteView& input);
    void endOfWidth();

    CodeWidth width;
    CodeWriter writer;
    enum { start, running, ended } phase;
    bool askedForInput;
    StringTable table;
    std::uint32_t nextCode;
    std::uint32_t string;  // the code of what was met since the last code went out
};

cmCompressObj::cmCompressObj(unsigned maxBits) : state_(std::make_unique_for_overwrite<State>()) {
    init(maxBits);
}
cmCompressObj::~cmCompressObj() = default;

void cmCompressObj::init(unsigned maxBits) {
    state_->begin(maxBits);
}

CmStatus cmCompressObj::process(ByteView& input, std::span<std::uint8_t>& output) {
    State& s = *state_;
    s.writer.begin(output);
    if (!input.empty() && s.phase == State::start) {
        s.writer.putBytes(streamHeader(s.width.limitBits()));
        s.string = input.front();
        input = input.subspan(1);
        s.phase = State::running;
    } else if (input.empty() && s.askedForInput) {
        if (s.phase == State::running) {
            s.writer.put(s.string);
            s.writer.writeAll(s.width.bits(), CodeWriter::LastGroup::cut);
        }
        s.phase = State::ended;
    }
    if (s.phase == State::running)
        while (!input.empty() && !s.writer.isFull()) s.addStrings(input);
    output = s.writer.output();
    s.askedForInput = !s.writer.isFull();
    if (s.writer.isFull()) return CmStatus::outputFull;
    return s.phase == State::ended ? CmStatus::finished : CmStatus::needInput;
}

// Until the input is used up, the output is full or the width of the codes ends.
void cmCompressObj::State::addStrings(ByteView& input) {
    const std::uint32_t last = std::min(width.largest() + 1, width.codeLimit());
    const std::size_t most = std::min<std::size_t>(last - nextCode + 1, writer.room(width.bits()));
    std::uint16_t* const codes = writer.place();
    const std::uint8_t* in = input.data();
    const std::uint8_t* const end = in + input.size();
    std::uint32_t current = string;
    std::size_t count = 0;
    while (in != end) {
        const std::uint32_t byte = *in++;
        const std::uint32_t key = StringTable::key(current, byte);
        StringTable::Place& place = table.place(current, byte);
        const std::uint32_t known = StringTable::find(place, key);
        if (known < codeLimit) {
            current = known;
            continue;
        }
        StringTable::add(place, key, nextCode + static_cast<std::uint32_t>(count));
        codes[count] = static_cast<std::uint16_t>(current);
        current = byte;
        if (++count == most) break;
    }
    string = current;
    input = {in, end};
    nextCode += static_cast<std::uint32_t>(count);
    writer.taken(count);
    if (nextCode > last)
        endOfWidth();
    else
        writer.writeFullGroups(width.bits());
}

void cmCompressObj::State::endOfWidth() {
    if (nextCode > width.largest() + 1) {
        writer.writeAll(width.bits(), CodeWriter::LastGroup::filled);
        width.grow();
    }
    if (nextCode > width.codeLimit()) {
        writer.put(clearCode);
        writer.writeAll(width.bits(), CodeWriter::LastGroup::filled);
        width.reset();
        clearStrings();
        ZAR_TRACE(TR_COMPRESS_DETAIL, "cmCompressData: the table is full and begins anew.\n");
    }
}

}  // namespace zar
