/*
 * Holds the parts of VerbReader that need no template: reporting a failed read, adapting to a
 * sender with a shorter fixed part, and reading the two names of a qualifier.
 */
#include "wire/verb_reader.h"

#include "base/trace/trace_diagnostics.h"
#include "options/codes.h"

namespace zar {

Rc VerbReader::refuse(std::uint32_t code) const {
    traceErrorMsg(TR_VERBINFO, "readVerb: verb id 0x%04x invalid field %s\n", code,
                  badField_ ? badField_ : "behind its end");
    return rc::outOfSequence;
}

std::size_t VerbReader::dataOffset(const char*, std::size_t) {
    const std::size_t offset = fixed_.u16(), start = offset + shift_;
    const std::size_t at = fixed_.position();
    // Some senders leave the field zero; the usual place holds then.
    if (!fixed_.ok() || start < at) return offset;
    area_ = start;
    if (start <= verb_.size()) {
        // The reader now ends where the variable area begins, so fields this sender lacks cannot
        // pick up bytes of its names.
        fixed_ = ByteReader(verb_.first(start));
        fixed_.moveTo(at);
        olderSender_ = true;
    }
    return offset;
}

void VerbReader::readQualifier(const char* name, std::uint16_t count, std::size_t start, TextValue& hl,
                               TextValue& ll) {
    hl.setWire({});
    ll.setWire({});
    if (count == 0) return;
    ByteReader names(verb_);
    names.moveTo(area_ + start);
    // Each name follows its own two-byte length, so hl must be taken before ll.
    hl.setWire(names.take(names.u16()));
    ll.setWire(names.take(names.u16()));
    if (!names.ok()) badField_ = name;
}

}  // namespace zar
