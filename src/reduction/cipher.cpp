/*
 * Holds what the ciphers share: checks of key length and room, key handling, the state of a stream
 * and its traces; the derived class does the enciphering through cipherWhole, deriveKey,
 * startStream and cipherPiece. encDataInit() turns the key text into a key and check value unless
 * it already has them, encData() moves pieces through while counting bytes in and out, and
 * encDataTerm() confirms that the last piece was seen. Whole-buffer calls never touch the stream's
 * state or counters.
 */
#include "reduction/cipher.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"
#include "platform/text/text_bytes.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"

namespace zar {
namespace {

// Every data header depends on these.
constexpr std::string_view encVerify = "zar key check.";
constexpr std::uint64_t keyHashModulus = 93'512'249;
// No byte has the value 257, and a factor of 0 would hold the product at 0 for good.
constexpr std::uint64_t keyHashOfZero = 257;

// Only what is enciphered: plain data never goes to a trace.
void traceCiphertext(CipherMode mode, ByteView in, ByteView out) {
    constexpr std::size_t line = 16, ends = 32;
    const bool encrypt = mode == CipherMode::encrypt;
    const ByteView bytes = encrypt ? out : in;
    std::string text = formatNarrow("Buffer (%u bytes) %s, %u bytes before", bytes.size(),
                                    encrypt ? "after encrypt" : "before decrypt", in.size());
    for (std::size_t at = 0; at < bytes.size(); at += line) {
        // Long data shows only its first and last 32 bytes: with 100 bytes the lines begin at 0,
        // 16, 68 and 84. Since 32 is a multiple of 16, at meets ends exactly.
        if (bytes.size() > 2 * ends && at == ends) {
            text += "\n...";
            at = bytes.size() - ends;
        }
        text += "\n" + pkHexFormat(bytes.subspan(at, std::min(line, bytes.size() - at)), HexMode::digits);
    }
    traceLine(text);
}

}  // namespace

Crypto::Crypto(std::uint8_t type, std::size_t blockSize, Padding padding)
    : type_(type), blockSize_(blockSize), padding_(padding) {}

Crypto::~Crypto() = default;

std::size_t Crypto::getKeyLength() const {
    return cryptoKeySize(type_);
}

// --- Whole buffers ---

Rc Crypto::cipherData(CipherMode mode, ByteView key, ByteView in, std::span<std::uint8_t> out,
                      std::size_t& written) {
    written = 0;
    // Nothing comes out for empty input, not even padding, whereas a stream with no data still
    // ends in a full block under AES.
    if (in.empty()) return {};
    if (key.size() < getKeyLength() || out.size() < outputOf(mode, Piece::last, in.size()))
        return rc::invalidParameter;
    return cipherWhole(mode, key.first(getKeyLength()), in, out.data(), written);
}

Rc Crypto::cipherData(CipherMode mode, ByteView key, ByteView in, Secret& out) {
    std::vector<std::uint8_t> buffer(in.size() + blockSize_);
    std::size_t written = 0;
    const Rc rc = cipherData(mode, key, in, buffer, written);
    // On failure out is emptied, not left as it was.
    out = rc.ok() ? Secret(ByteView(buffer).first(written)) : Secret();
    wipe(buffer.data(), buffer.size());
    return rc;
}

Rc Crypto::utEncKey(const Secret& text, Secret& key) {
    if (text.empty()) return rc::invalidParameter;
    std::array<std::uint8_t, largestCipherKey> bytes;
    const std::span<std::uint8_t> derived = std::span(bytes).first(getKeyLength());
    const Rc rc = deriveKey(text.revealBytes(), derived);
    if (rc.ok()) key = Secret(derived);
    wipe(bytes.data(), bytes.size());
    return rc;
}

Rc Crypto::utRandKey(Secret& key) {
    std::array<std::uint8_t, largestCipherKey> bytes;
    const std::span<std::uint8_t> random = std::span(bytes).first(getKeyLength());
    const Rc rc = utRand(random);
    if (rc.ok()) key = Secret(random);
    wipe(bytes.data(), bytes.size());
    return rc;
}

// --- A stream ---

Rc Crypto::encDataInit(CipherMode mode, const Secret& keyText) {
    if (keyText.empty()) return rc::invalidParameter;
    if (!(keyText == keyText_))
        if (const Rc rc = useKeyText(keyText); rc.failed()) return rc;
    if (const Rc rc = startStream(mode, key_.revealBytes()); rc.failed()) return rc;
    mode_ = mode;
    streamIn_ = streamOut_ = 0;
    state_ = EncState::encReady;
    return {};
}

// The key of the text, and its check value: the beginning of a known text under that key.
Rc Crypto::useKeyText(const Secret& keyText) {
    Secret key;
    if (const Rc rc = utEncKey(keyText, key); rc.failed()) {
        ZAR_TRACE(TR_ENCRYPT, "encDataInit(): utEncKey() failed. rc = %d", rc);
        return rc;
    }
    // The known text has 14 bytes, which AES pads to 16, so 32 are enough.
    std::array<std::uint8_t, 32> check;
    std::size_t written = 0;
    if (const Rc rc = cipherData(CipherMode::encrypt, key.revealBytes(), bytesOf(encVerify), check, written);
        rc.failed()) {
        ZAR_TRACE(TR_ENCRYPT, "encDataInit(): could not encrypt encVerify");
        return rc;
    }
    verifyValue_ = ByteReader(check).u32();
    // The key and its text change only after both steps have succeeded, so a failure leaves the
    // earlier pair matching.
    key_ = std::move(key);
    keyText_ = keyText;
    return {};
}

Rc Crypto::encData(Piece piece, ByteView in, std::span<std::uint8_t> out, std::size_t& written) {
    written = 0;
    if (state_ != EncState::encReady && state_ != EncState::encActive) {
        ZAR_TRACE(TR_ENCRYPT, "encData(): unexpected encState <%d>. Exiting...", static_cast<int>(state_));
        return rc::systemError;
    }
    // Room is the total due after this piece less what is already out. With AES enciphering, 15
    // bytes taken and 1 more coming need 16 - 0 = 16. A refusal changes neither state nor
    // counters, so the call can be repeated with a larger area.
    if (out.size() < outputOf(mode_, piece, streamIn_ + in.size()) - streamOut_) return rc::invalidParameter;
    const Rc rc = cipherPiece(piece, in, out.data(), written);
    if (rc.failed()) {
        state_ = EncState::encFailed;
        return rc;
    }
    streamIn_ += in.size();
    streamOut_ += written;
    state_ = piece == Piece::last ? EncState::encDone : EncState::encActive;
    if (traceOn(TR_ENCRYPTDETAIL)) traceCiphertext(mode_, in, out.first(written));
    return {};
}

Rc Crypto::encDataTerm() {
    // A second call finds encTerminated, fails and leaves encFailed.
    if (state_ == EncState::encDone) {
        state_ = EncState::encTerminated;
        return {};
    }
    ZAR_TRACE(TR_ENCRYPT, "encDataTerm(): encrypt state is not yet encDone");
    state_ = EncState::encFailed;
    return rc::systemError;
}

// At most so many bytes are out when a stream has taken `in` bytes.
std::size_t Crypto::outputOf(CipherMode mode, Piece piece, std::uint64_t in) const {
    // With blocks of 16 and 32 bytes taken, AES enciphering gives 32 for a middle piece and 48 for
    // the last; deciphering gives 31 - 15 = 16 for a middle piece and at most 32 for the last.
    const bool pads = padding_ == Padding::yes;
    if (piece == Piece::last)
        return pads && mode == CipherMode::encrypt ? in - in % blockSize_ + blockSize_ : in;
    // A deciphered block that may be the last one waits: it may be padding.
    if (pads && mode == CipherMode::decrypt && in > 0) --in;
    return in - in % blockSize_;
}

std::uint32_t Crypto::keyHash(ByteView bytes) {
    std::uint64_t hash = 1;
    // The product before the remainder can pass 32 bits, hence the 64-bit hash. Bytes 0, 1, 2 give
    // 257, 257, 514.
    for (const std::uint8_t byte : bytes) hash = hash * (byte ? byte : keyHashOfZero) % keyHashModulus;
    return static_cast<std::uint32_t>(hash);
}

std::uint32_t cryptoSupportedTypes() {
    return testFlag(TEST_NOAES) ? cipher::des56 : cipher::des56 | cipher::aes128 | cipher::aes256;
}

std::size_t cryptoKeySize(std::uint8_t type) {
    // Only the bare bit matches; the header form 0x82 gives 0.
    switch (type) {
        case cipher::des56:
            return 8;
        case cipher::aes128:
            return 16;
        case cipher::aes256:
            return 32;
    }
    return 0;
}

Rc utRand(std::span<std::uint8_t> bytes) {
    if (cryptoLibrary().randomBytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
        return mapOSSLError("RAND_bytes", rc::cryptoFailed);
    return {};
}

}  // namespace zar
