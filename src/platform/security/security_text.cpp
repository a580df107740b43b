/*
 * Turns the access list of a binary security descriptor into the SDDL text of Windows.
 * accessListText fetches the list, writes the prefix and the control words, then one bracketed
 * group of six fields for each entry. Tables map bits, entry types and common SIDs to their words;
 * a mask or SID without words is written out in numbers instead. An entry that can't be read turns
 * the whole answer into "?", so a caller gets no half list.
 */
#include "platform/security/security_text.h"

#include <algorithm>

#include "platform/security/access_list.h"
#include "platform/text/text.h"

namespace zar {
namespace {

struct Word {
    DWORD bit;
    std::string_view text;
};
constexpr Word controls[] = {{SE_DACL_PROTECTED, "P"}, {0x100, "AR"}, {0x400, "AI"}};
constexpr Word entryFlags[] = {{0x01, "OI"}, {0x02, "CI"}, {0x04, "NP"}, {0x08, "IO"},
                               {0x10, "ID"}, {0x40, "SA"}, {0x80, "FA"}};
constexpr Word rights[] = {{0x1, "CC"},       {0x2, "DC"},        {0x4, "LC"},        {0x8, "SW"},
                           {0x10, "RP"},      {0x20, "WP"},       {0x40, "DT"},       {0x80, "LO"},
                           {0x100, "CR"},     {0x10000, "SD"},    {0x20000, "RC"},    {0x40000, "WD"},
                           {0x80000, "WO"},   {0x10000000, "GA"}, {0x20000000, "GX"}, {0x40000000, "GW"},
                           {0x80000000, "GR"}};
constexpr Word kinds[] = {{0, "A"}, {1, "D"}, {2, "AU"}, {5, "OA"}, {6, "OD"}, {7, "OU"}};

// Those that are the same everywhere.
struct KnownSid {
    std::u16string_view sid;
    std::string_view text;
};
constexpr KnownSid knownSids[] = {{u"S-1-1-0", "WD"},      {u"S-1-3-0", "CO"},      {u"S-1-3-1", "CG"},
                                  {u"S-1-5-2", "NU"},      {u"S-1-5-4", "IU"},      {u"S-1-5-6", "SU"},
                                  {u"S-1-5-7", "AN"},      {u"S-1-5-9", "ED"},      {u"S-1-5-10", "PS"},
                                  {u"S-1-5-11", "AU"},     {u"S-1-5-18", "SY"},     {u"S-1-5-19", "LS"},
                                  {u"S-1-5-20", "NS"},     {u"S-1-5-32-544", "BA"}, {u"S-1-5-32-545", "BU"},
                                  {u"S-1-5-32-546", "BG"}, {u"S-1-5-32-548", "AO"}, {u"S-1-5-32-549", "SO"},
                                  {u"S-1-5-32-550", "PO"}, {u"S-1-5-32-551", "BO"}, {u"S-1-5-32-554", "RU"}};

// Nothing when a bit has no word.
template <std::size_t count>
std::string wordsOf(DWORD bits, const Word (&words)[count]) {
    // Each bit is taken off once its word is written, so what is left over had none. 0x20094 gives
    // "LCRPLORC", in the order of the table; 0x1f01ff gives nothing, because 0x100000 is not in
    // it.
    std::string text;
    for (const Word& word : words) {
        if (!(bits & word.bit)) continue;
        text += word.text;
        bits &= ~word.bit;
    }
    return bits == 0 ? text : std::string();
}

std::string digitsOf(std::uint64_t value, int count) {
    std::string text;
    while (count-- > 0) text += "0123456789abcdef"[value >> (4 * count) & 15];
    return text;
}

std::string textOf(const Sid& sid) {
    const std::u16string text = sid.text();
    // The whole text must match: S-1-5-32-544 becomes "BA", while a SID of some domain stays in
    // numbers.
    const auto known = std::ranges::find(knownSids, text, &KnownSid::sid);
    return known == std::end(knownSids) ? toUtf8(text) : std::string(known->text);
}

constexpr std::size_t guidSize = 16;

std::string guidText(SecurityBytes guid) {
    std::string text;
    // The first three groups of a GUID are stored lowest byte first, the rest in reading order.
    // Bytes 00 to 0f give 03020100-0504-0706-0809-0a0b0c0d0e0f.
    for (const std::size_t i : {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15}) {
        if (i == 5 || i == 7 || i == 8 || i == 10) text += '-';
        text += digitsOf(guid[i], 2);
    }
    return text;
}

// Of one attribute, or of objects of one class: what it is for stands before whom it is for.
bool readObjectEntry(const AccessEntry& entry, std::string (&guids)[2], Sid& sid) {
    SecurityBytes rest = entry.rest;
    constexpr std::size_t flagsSize = 4;
    if (rest.size() < flagsSize) return false;
    const unsigned present = rest[0];
    rest = rest.subspan(flagsSize);
    for (unsigned i = 0; i < std::size(guids); ++i) {
        // Bit 0 announces the first GUID, bit 1 the second. An absent one takes no room: with only
        // bit 1 set, the second GUID starts at byte 4 and the SID at byte 20. Its text stays
        // empty, which leaves the field between the semicolons empty too.
        if (!(present & (1U << i))) continue;
        if (rest.size() < guidSize) return false;
        guids[i] = guidText(rest.first(guidSize));
        rest = rest.subspan(guidSize);
    }
    const std::optional<Sid> found = Sid::parse(rest);
    if (found) sid = *found;
    return found.has_value();
}

}  // namespace

std::string accessListText(SecurityBytes descriptor) {
    BOOL isPresent = 0;
    SecurityBytes list;
    if (!GetSecurityDescriptorDacl(descriptor, &isPresent, &list)) return "?";
    if (!isPresent) return {};
    std::string text = "D:";
    for (const Word& word : controls)
        if (GetSecurityDescriptorControl(descriptor) & word.bit) text += word.text;
    // Present but without bytes is a null list, which grants everything to everybody. A list that
    // can be read but has no entries ends as the bare prefix, which grants nothing, so the two
    // must stay apart.
    if (list.empty()) return text + "NO_ACCESS_CONTROL";
    const auto entries = readAccessList(list);
    if (!entries) return "?";
    for (const AccessEntry& entry : *entries) {
        const auto kind = std::ranges::find(kinds, entry.type, &Word::bit);
        if (kind == std::end(kinds)) return "?";
        std::string guids[2];
        Sid sid = entry.sid;
        if (!entry.rest.empty() && !readObjectEntry(entry, guids, sid)) return "?";
        std::string allowed = wordsOf(entry.mask, rights);
        // Also reached by a mask of 0, which is written as 0x00000000.
        if (allowed.empty()) allowed = "0x" + digitsOf(entry.mask, 8);
        text.append("(").append(kind->text).append(";").append(wordsOf(entry.flags, entryFlags));
        text.append(";").append(allowed).append(";").append(guids[0]).append(";").append(guids[1]);
        text.append(";").append(textOf(sid)).append(")");
    }
    return text;
}

}  // namespace zar
