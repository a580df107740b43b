/*
 * Converts the options between their struct and a little-endian block of fixed layout. One
 * function, visit, lists the fields in order; Writer and Reader offer it the same three
 * operations, so both directions share each offset. Fields carry no tags or lengths, which means
 * that a changed order or width shifts what follows. The steps add up to 9,336 bytes.
 */
#include "wire/lan_free_options.h"

#include "base/codes.h"
#include "options/codes.h"

namespace zar {
namespace {

// The layout, for both directions. Sizes of texts are in bytes and include the zero.
template <class Options, class Visitor>
void visit(Options& options, Visitor&& field) {
    field.number(options.noPasswordStore);
    field.text(options.passwordDir, 2048);
    field.text(options.clientDir, 2052);
    field.gap(8);
    field.text(options.serverName, 130);
    field.text(options.language, 2050);
    field.text(options.errorLogName, 2560);
    field.number(options.applType);
    field.gap(16);
    field.number(options.tcpPort);
    field.number(options.tcpClientPort);
    field.number(options.tcpWindowSize);
    field.number(options.tcpSendBuffSize);
    field.number(options.tcpDebug);
    field.number(options.tcpNodelay);
    field.number(options.tcpBuffSize);
    // With no zero required, all 8 characters of the 16 bytes can be used.
    field.text(options.icsSName, 16, 0);  // may fill its place
    field.text(options.tcpServerAddress, 130);
    field.text(options.tcpClientAddress, 130);
    field.number(options.commMethod);
    field.number(options.lanFreeSsl);
    field.number(options.enableLanFree);
    field.number(options.lanFreeCommMethod);
    field.number(options.lanFreeTcpPort);
    field.text(options.lanFreeTcpServerAddress, 132);
    field.number(options.lanFreeShmPort);
    field.gap(4);
}

struct Writer {
    ByteWriter out;
    Rc rc;

    void number(std::uint32_t value) { out.u32(value); }
    void gap(std::size_t bytes) { out.zeros(bytes); }
    void text(const std::u16string& text, std::size_t bytes, std::size_t zero = 1) {
        // Of 130 bytes, 65 units, a text may use 64, because one is kept for the zero.
        if (text.size() + zero > bytes / 2) {
            rc = rc::nameTooLong;
            // The place is still filled with zeros, so later fields keep their offsets. The error
            // stays in rc while the rest is written.
            return gap(bytes);
        }
        for (const char16_t unit : text) out.u16(unit);
        gap(bytes - 2 * text.size());
    }
};

struct Reader {
    ByteReader in;

    void number(std::uint32_t& value) { value = in.u32(); }
    void gap(std::size_t bytes) { in.skip(bytes); }
    void text(std::u16string& text, std::size_t bytes, std::size_t = 1) {
        // Takes the whole place first, so the next field is found even when the text ends early. A
        // text without a zero ends with its place.
        ByteReader place(in.take(bytes), ByteOrder::little);
        text.clear();
        while (place.left() >= 2)
            if (const char16_t unit = place.u16())
                text += unit;
            else
                break;
    }
};

}  // namespace

Rc LanFreeOptions::write(Block& block) const {
    Writer writer{ByteWriter(block, ByteOrder::little), {}};
    // Passed as an lvalue, so that the rc set during the visit can be read afterwards.
    visit(*this, writer);
    return writer.rc;
}

Rc LanFreeOptions::read(ByteView block) {
    // Checked before anything is read, so a block of another size leaves the options unchanged.
    if (block.size() != size) return rc::outOfSequence;
    visit(*this, Reader{ByteReader(block, ByteOrder::little)});
    return rc::success;
}

}  // namespace zar
