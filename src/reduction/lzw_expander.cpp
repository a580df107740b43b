#include <algorithm>
#include <cstring>

#include "base/trace/trace.h"
#include "reduction/codes.h"
#include "reduction/lzw.h"
#include "reduction/lzw_format.h"

namespace zar {
namespace {

// Takes codes out of groups whose bytes arrive in pieces of any size.
class CodeReader {
public:
    void begin(unsigned limitBits, bool olderPacking) {
        width_ = CodeWidth(limitBits);
        olderPacking_ = olderPacking;
        againSize_ = 0;
        dropGroup();
    }

    enum class Result { code, needInput, end };
    // The width follows the number of the next string.
    Result take(std::uint32_t nextString, ByteView& input, bool inputEnded, std::uint32_t& code) {
        if (nextString > width_.largest()) {
            width_.grow();
            dropGroup();
        }
        if (!complete_ || bit_ + width_.bits() > 8 * size_) {
            if (!readGroup(input, inputEnded)) return Result::needInput;
            if (width_.bits() > 8 * size_) return Result::end;
        }
        const std::uint64_t bits = loadLittle(group_.data() + bit_ / 8) >> bit_ % 8;
        code = static_cast<std::uint32_t>(bits) & ((1u << width_.bits()) - 1);
        bit_ += width_.bits();
        return Result::code;
    }

    // After a clear code, which begins its group. What follows there only fills the group up.
    // In the older packing it is data, unless it repeats the last group of the full table.
    void clear() {
        constexpr std::size_t codeSize = 2;
        const auto rest = std::span(group_).first(size_).subspan(std::min(size_, codeSize));
        if (olderPacking_ && !std::equal(rest.begin(), rest.end(), lastFull_.begin() + codeSize)) {
            std::copy(rest.begin(), rest.end(), again_.begin());
            againSize_ = rest.size();
        }
        width_.reset();
        dropGroup();
    }

private:
    void dropGroup() {
        size_ = bit_ = 0;
        complete_ = true;
        groups_ = 0;
    }

    // False when the input ends first; the next call goes on.
    bool readGroup(ByteView& input, bool inputEnded) {
        if (complete_) size_ = bit_ = 0;
        if (againSize_ > 0) {
            const std::size_t size = std::min(width_.bits() - size_, againSize_);
            std::copy_n(again_.begin(), size, group_.begin() + static_cast<std::ptrdiff_t>(size_));
            std::copy(again_.begin() + static_cast<std::ptrdiff_t>(size), again_.end(), again_.begin());
            againSize_ -= size;
            size_ += size;
        }
        const std::size_t size = std::min(width_.bits() - size_, input.size());
        std::copy_n(input.begin(), size, group_.begin() + static_cast<std::ptrdiff_t>(size_));
        input = input.subspan(size);
        size_ += size;
        complete_ = size_ == width_.bits() || inputEnded;
        if (complete_ && olderPacking_ && ++groups_ == 32u << (width_.limitBits() - smallestCodeWidth))
            lastFull_ = group_;
        return complete_;
    }

    using Group = std::array<std::uint8_t, 24>;  // a code is read as eight bytes

    CodeWidth width_;
    Group group_{};
    std::size_t size_ = 0, bit_ = 0;
    bool complete_ = true;

    bool olderPacking_ = false;
    Group lastFull_{}, again_{};
    std::size_t againSize_ = 0;
    std::uint32_t groups_ = 0;  // since the width changed
};

// Strings in pieces of eight bytes: a string keeps its last piece and the code of the string
// that ends before it, so that most are written with one step.
class Strings {
public:
    Strings() {
        for (std::uint32_t byte = 0; byte < 256; ++byte)
            strings_[byte] = {byte, 0, 1, static_cast<std::uint8_t>(byte)};
    }

    std::uint8_t first(std::uint32_t code) const { return strings_[code].first; }
    std::size_t length(std::uint32_t code) const { return strings_[code].length; }

    // "code" becomes the string "prefix" and one byte more.
    void add(std::uint32_t code, std::uint32_t prefix, std::uint8_t byte) {
        String string = strings_[prefix];
        const unsigned inPiece = string.length % 8;
        if (inPiece == 0) {
            string.lastPiece = 0;
            string.before = static_cast<std::uint16_t>(prefix);
        }
        string.lastPiece |= std::uint64_t{byte} << (8 * inPiece);
        ++string.length;
        strings_[code] = string;
    }

    // Writes up to `slack` bytes behind the string too.
    static constexpr std::size_t slack = 7;
    void write(std::uint32_t code, std::uint8_t* place) const {
        const String* string = &strings_[code];
        for (std::size_t at = (string->length - 1u) / 8 * 8;; at -= 8) {
            storeLittle(place + at, string->lastPiece);
            if (at == 0) return;
            string = &strings_[string->before];
        }
    }

private:
    struct String {
        std::uint64_t lastPiece;
        std::uint16_t before;
        std::uint16_t length;
        std::uint8_t first;
    };
    std::array<String, codeLimit> strings_{};
};

}  // namespace

struct cmExpandObj::State {
    void begin(unsigned maxBits) {
        limitBits = CodeWidth(maxBits).limitBits();
        headerSize = 0;
        askedForInput = inputEnded = false;
        failure = {};
        clearStrings();
        restAt = restSize = 0;
    }
    void clearStrings() {
        nextString = firstString;
        previous = noCode;
    }

    Rc expand(ByteView& input, std::span<std::uint8_t>& output, CmStatus& status);
    Rc readHeader(ByteView& input);
    Rc put(std::uint32_t code, std::span<std::uint8_t>& output);
    void putRest(std::span<std::uint8_t>& output);

    unsigned limitBits;
    std::array<std::uint8_t, 3> header;
    std::size_t headerSize;
    bool askedForInput, inputEnded;
    Rc failure;

    CodeReader reader;
    Strings strings;
    std::uint32_t nextString;
    static constexpr std::uint32_t noCode = clearCode;
    std::uint32_t previous;
    const std::uint8_t* written;  // behind the previous string, if this call's output has it whole

    // The string that the output had no room for.
    std::array<std::uint8_t, codeLimit + Strings::slack> rest;
    std::size_t restAt, restSize;
};

cmExpandObj::cmExpandObj(unsigned maxBits) : state_(std::make_unique<State>()) {
    init(maxBits);
}
cmExpandObj::~cmExpandObj() = default;

void cmExpandObj::init(unsigned maxBits) {
    state_->begin(maxBits);
}

Rc cmExpandObj::process(ByteView& input, std::span<std::uint8_t>& output, CmStatus& status) {
    State& s = *state_;
    status = CmStatus::finished;
    if (s.failure.failed()) return s.failure;
    s.inputEnded = s.inputEnded || (input.empty() && s.askedForInput);
    s.failure = s.expand(input, output, status);
    s.askedForInput = status == CmStatus::needInput;
    return s.failure;
}

Rc cmExpandObj::State::expand(ByteView& input, std::span<std::uint8_t>& output, CmStatus& status) {
    written = nullptr;
    if (headerSize < header.size()) {
        if (Rc rc = readHeader(input); rc.failed()) return rc;
        if (headerSize < header.size()) {
            status = inputEnded ? CmStatus::finished : CmStatus::needInput;
            return {};
        }
    }
    for (;;) {
        if (restAt < restSize) {
            putRest(output);
            if (restAt < restSize) {
                status = CmStatus::outputFull;
                return {};
            }
        }
        std::uint32_t code = 0;
        const CodeReader::Result result = reader.take(nextString, input, inputEnded, code);
        if (result != CodeReader::Result::code) {
            status = result == CodeReader::Result::end ? CmStatus::finished : CmStatus::needInput;
            return {};
        }
        if (Rc rc = put(code, output); rc.failed()) return rc;
    }
}

// Returns with a part of the header when the input has no more. No data at all is a stream too.
Rc cmExpandObj::State::readHeader(ByteView& input) {
    if (inputEnded) return headerSize == 0 ? Rc{} : rc::notCompressed;
    const std::size_t size = std::min(header.size() - headerSize, input.size());
    std::copy_n(input.begin(), size, header.begin() + static_cast<std::ptrdiff_t>(headerSize));
    input = input.subspan(size);
    headerSize += size;
    if (headerSize < header.size()) return {};

    const unsigned streamBits = header[2] & widthBits;
    if (!std::equal(std::begin(headerStart), std::end(headerStart), header.begin()) ||
        streamBits < smallestCodeWidth)
        return rc::notCompressed;
    if (streamBits > limitBits) {
        ZAR_TRACE(TR_COMPRESS, "cmExpandData: ERROR: %u bit expander unable to expand %u bit data.\n",
                  limitBits, streamBits);
        return rc::compressedTooWide;
    }
    limitBits = streamBits;
    reader.begin(streamBits, !(header[2] & filledGroups));
    return {};
}

Rc cmExpandObj::State::put(std::uint32_t code, std::span<std::uint8_t>& output) {
    if (code == clearCode && previous != noCode) {
        reader.clear();
        clearStrings();
        return {};
    }
    // Each code after the first makes a string, which the code itself may name already.
    const bool makes = previous != noCode && nextString < 1u << limitBits;
    const std::uint32_t known = previous == noCode ? clearCode : nextString + makes;
    if (code >= known) {
        ZAR_TRACE(TR_COMPRESS,
                  "cmExpandData: the code (%u) was greater than the next available slot in the string "
                  "table (%u).\n",
                  code, nextString);
        return rc::compressedDamaged;
    }
    const bool isPreviousAndOne = makes && code == nextString, isPrevious = code == previous;
    if (makes) {
        strings.add(nextString, previous, strings.first(code == nextString ? previous : code));
        ++nextString;
    }
    previous = code;

    const std::size_t length = strings.length(code);
    if (output.size() >= length + Strings::slack) {
        if (isPreviousAndOne && written == output.data()) {  // a hole has nothing else
            std::memcpy(output.data(), written - (length - 1), length - 1);
            output[length - 1] = output.front();
        } else if (isPrevious && written == output.data()) {
            std::memcpy(output.data(), written - length, length);
        } else {
            strings.write(code, output.data());
        }
        output = output.subspan(length);
        written = output.data();
    } else {
        strings.write(code, rest.data());
        restAt = 0;
        restSize = length;
    }
    return {};
}

void cmExpandObj::State::putRest(std::span<std::uint8_t>& output) {
    const std::size_t size = std::min(output.size(), restSize - restAt);
    std::copy_n(rest.begin() + static_cast<std::ptrdiff_t>(restAt), size, output.begin());
    output = output.subspan(size);
    restAt += size;
}

}  // namespace zar
