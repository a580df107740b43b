/*
 * Turns a typed key into UTF-8 in which a letter and the mark behind it become one character, and
 * counts the characters of such a key.
 */
#include "reduction/key_text.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

#include "platform/text/unicode.h"

namespace zar {
namespace {

// What stands upon letters, and each letter with what it becomes.
struct Mark {
    char16_t mark;
    // Pairs: the plain letter at an even index, its marked form right behind it, so the length
    // must stay even.
    std::u16string_view letters;
};
constexpr Mark marks[] = {
    {0x300, u"AÀEÈIÌOÒUÙaàeèiìoòuù"},
    {0x301, u"AÁEÉIÍOÓUÚYÝaáeéiíoóuúyýCĆcćLĹlĺNŃnńRŔrŕSŚsśZŹzź"},
    {0x302, u"AÂEÊIÎOÔUÛaâeêiîoôuûCĈcĉGĜgĝHĤhĥJĴjĵSŜsŝWŴwŵYŶyŷ"},
    {0x303, u"AÃNÑOÕaãnñoõIĨiĩUŨuũ"},
    {0x304, u"AĀaāEĒeēIĪiīOŌoōUŪuū"},
    {0x306, u"AĂaăEĔeĕGĞgğIĬiĭOŎoŏUŬuŭ"},
    {0x307, u"CĊcċEĖeėGĠgġIİZŻzż"},
    {0x308, u"AÄEËIÏOÖUÜaäeëiïoöuüyÿYŸ"},
    {0x30A, u"AÅaåUŮuů"},
    {0x30B, u"OŐoőUŰuű"},
    {0x30C, u"CČcčDĎdďEĚeěLĽlľNŇnňRŘrřSŠsšTŤtťZŽzž"},
    {0x327, u"CÇcçGĢgģKĶkķLĻlļNŅnņRŖrŗSŞsşTŢtţ"},
    {0x328, u"AĄaąEĘeęIĮiįUŲuų"},
};

// Returns 0 when the table has no such pair; the caller then keeps both characters as they are.
char16_t composed(char16_t letter, char16_t mark) {
    const auto row = std::ranges::find(marks, mark, &Mark::mark);
    if (row == std::end(marks)) return 0;
    for (std::size_t i = 0; i < row->letters.size(); i += 2)
        if (row->letters[i] == letter) return row->letters[i + 1];
    return 0;
}

}  // namespace

Secret composedKey(const Secret& typed) {
    std::u16string text;
    // A lone Latin-1 "ü" (FC) is not valid UTF-8 and becomes U+00FC, but C3 BC is taken as UTF-8.
    if (isValidUtf8(typed.reveal()))
        text = toUtf16(typed.reveal());
    else  // Latin-1 has the numbers of Unicode
        for (const std::uint8_t byte : typed.revealBytes()) text += byte;
    std::u16string whole;
    for (const char16_t next : text)
        if (const char16_t letter = whole.empty() ? u'\0' : composed(whole.back(), next))
            whole.back() = letter;
        else
            whole += next;
    std::string key = toUtf8(whole);
    const Secret made(key);
    wipe(key.data(), key.size());
    wipe(text.data(), text.size() * sizeof(char16_t));
    wipe(whole.data(), whole.size() * sizeof(char16_t));
    return made;
}

std::size_t lettersOf(const Secret& key) {
    // Bytes of the form 10xxxxxx continue a character: "ü", C3 BC, counts once, for C3.
    return static_cast<std::size_t>(
        std::ranges::count_if(key.revealBytes(), [](std::uint8_t byte) { return (byte & 0xC0) != 0x80; }));
}

}  // namespace zar
