// Files that people hand to a command as a list, one a line: absolute names, or names from the
// current directory. QUOTESARELITERAL says what lists mean by quotes; WILDCARDSARELITERAL takes each line as
// it is, with blanks at its ends, as other programs write them. So is each name of a list in which they end
// with zeros, as `find -print0` has it.
//
//     FileList list(enginePath);
//     if (Rc rc = list.open(u"C:\\files.txt"); rc.failed()) return rc;
//     while (const auto entry = list.next()) use(entry->path);
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/config_lines.h"
#include "base/rc.h"

namespace zar {

class FileList {
public:
    struct Entry {
        std::u16string text;  // as it stands in the list
        std::u16string path;
        // rc::unmatchedQuote, rc::pathTooLong, or rc::notFound for a pattern or an empty name: lists name
        // objects.
        Rc rc;
    };

    // How people of this program write a path, which knows about WILDCARDSARELITERAL.
    using ToPath = std::u16string (*)(std::u16string_view typed);
    explicit FileList(ToPath toPath);
    // Of paths that are known already.
    explicit FileList(std::vector<std::u16string> paths);

    Rc open(std::u16string_view path);
    std::optional<Entry> next();
    // For who reads it once more.
    void rewind();
    // How many entries came so far.
    std::uint32_t count() const { return count_; }
    // Whether a line was refused as a pattern.
    bool hasPatterns() const { return hasPatterns_; }
    // Whether one ended in a slash: it means all that is in a folder.
    bool hasWholeFolders() const { return hasWholeFolders_; }
    // A file or folder that is here, and whose line was taken for a comment. Empty: there was none.
    const std::u16string& leftOut() const { return leftOut_; }
    // Others of such lines, as paths: the first ones. What they name may be elsewhere.
    const std::vector<std::u16string>& comments() const { return comments_; }
    // At its end: there are lines, and none of them names anything.
    bool hasOnlyComments() const { return count_ == 0 && file_.lineNumber() > 0; }

private:
    Rc read(std::u16string_view line, Entry& entry);
    std::optional<std::u16string_view> nextName();
    bool takesAll() const { return allIsLiteral_ || file_.hasZeros(); }

    const ToPath toPath_;
    const std::vector<std::u16string> paths_;  // in place of the file
    const bool quotesAreLiteral_, allIsLiteral_;
    ConfigFile file_;
    std::uint32_t count_ = 0;
    bool hasPatterns_ = false, hasWholeFolders_ = false;
    std::u16string leftOut_;
    std::vector<std::u16string> comments_;
};

}  // namespace zar
