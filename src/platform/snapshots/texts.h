// Small texts that describe what is outside: providers, writers, and what a snapshot consists of.
//
//     provider  Array
//     disk      /srv/lun0.img
//     take      fsfreeze -f "$ROOT" &&
//               cp --reflink=always "$DISK" "$DISK.$ID"
//
// A line is a word and its value, which goes on in lines that begin with a blank. Some words begin
// a part; a part has the values of the text's head besides its own.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

struct NamedText {
    std::string word;
    std::string value;
};

class TextPart {
public:
    const std::string& get(std::string_view word) const;  // empty when it is not there
    std::vector<std::string> all(std::string_view word) const;
    const std::vector<NamedText>& values() const { return values_; }

    void set(std::string_view word, std::string_view value);
    std::string text() const;  // reads back as it is

private:
    std::vector<NamedText> values_;
};

// First the head, then each part, which begins with the word that made it one.
std::vector<TextPart> readText(std::string_view text, std::initializer_list<std::string_view> partWords);

// What a program prints of what it has found: parts that begin with this word. Each word with its value ends
// with a zero byte, so that a value may hold whatever names do; a part with a new line in one is left out,
// for commands get lists in lines. Without such a byte it is read as a text.
std::vector<TextPart> readList(std::string_view printed, std::string_view partWord);

// Built-in texts of a kind ("provider"), and those of the directory `outside` in the machine's,
// which replace ours of the same name; there only those that nobody else can write. The first word of a text
// is its kind, with its name. Of two there with one name the last counts, but for writers, who may share one.
std::vector<std::string> textsOf(std::string_view kind);

}  // namespace zar
