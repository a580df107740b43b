// Words, quotes and comments of typed commands. A quote is ' or " and lasts to the next one of
// its kind.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zar {

// The n-th word, from 1, cut to `most` characters; empty when there are fewer. A quoted word keeps
// its quotes, and is empty when it has only one.
std::string admGetWord(std::string_view text, int n, std::size_t most);

enum class Comments : bool { keep, strip };  // only macros have comments: /* ... */
enum class Unclosed { nothing, quote, comment };
// A comment ends where it began: on its line.
Unclosed admStripComments(std::string_view text, Comments comments, std::string& stripped);

// The text between the quotes around all of it.
std::string_view admStripQuotes(std::string_view text, char quote);

// One word, whatever it is made of, in quotes that it does not hold itself.
std::string admQuoted(std::string_view word);

// a-z outside quotes become capitals.
std::string admUpperOutsideQuotes(std::string_view text);

// Whether a word is the keyword's beginning, in any case, and at least `least` long.
bool isKeyword(std::string_view word, std::string_view keyword, std::size_t least);

// How a command may be shown: without the values of options that begin with P. Among them is the
// password, whatever it was misspelt as.
std::string withoutPasswords(std::string_view command);

}  // namespace zar
